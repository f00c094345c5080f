/**
 * The older pages reach the client by plug-ins that they embed: elements that receive messages and send answers.
 * Browsers have no plug-ins any more, so each kind is a module of the page behind such an element.
 */
import { fileManager } from './file-manager';
import { logger } from './logger';
import { recordPlayer } from './record-player';

/** Sends an answer to the page. */
export type SendAnswer = (callback: string, parameters: object) => void;
/** Takes over the element; what it returns gets the page's messages. */
export type PlugIn = (element: HTMLElement, sendAnswer: SendAnswer) => (message: never) => void;

const KINDS = {
  download: { type: 'application/x-ppapi-morvask', open: fileManager },
  player: { type: 'application/x-ppapi-belquin', open: recordPlayer },
  log: { type: 'application/x-ppapi-quillarn', open: logger },
  check: { type: 'application/x-ppapi-sondrelle', open: () => () => {} },
  live: { type: 'application/x-ppapi-vestrino', open: () => () => {} },
} satisfies Record<string, { type: string; open: PlugIn }>;

export interface PlugInOptions {
  kind: keyof typeof KINDS;
  /** Where it is embedded. */
  el?: HTMLElement;
  width?: number | string;
  height?: number | string;
  mode?: string;
  handler?(event: MessageEvent<string>): void;
}
export type PlugInElement = HTMLElement & { postMessage(message: unknown): void };

export function createNaClModule(options: PlugInOptions): PlugInElement {
  const { kind, el = document.body, width = 0, height = 0, mode = 'stream', handler } = options;
  const { type, open } = KINDS[kind];
  const element = document.createElement('div');
  element.id = `nacl_module${Date.now()}`;
  const attributes = { name: 'nacl_module', width, height, mode, src: `win/${mode}.nmf`, type };
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  const toCssLength = (length: number | string) => (typeof length === 'number' ? `${length}px` : length);
  Object.assign(element.style, {
    width: toCssLength(width),
    height: toCssLength(height),
    overflow: 'hidden',
  });
  if (handler) element.addEventListener('message', event => handler(event as MessageEvent<string>), true);
  const sendAnswer: SendAnswer = (callback, parameters) => {
    const data = JSON.stringify({ callback, parameters });
    element.dispatchEvent(new MessageEvent('message', { data }));
  };
  const receive = (open as PlugIn)(element, sendAnswer);
  el.append(element);
  return Object.assign(element, { postMessage: (message: unknown) => receive(message as never) });
}
