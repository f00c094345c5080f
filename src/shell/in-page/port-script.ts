import { makeTextPieces, PIECE_TAKEN, PIECES_AT_ONCE } from '../messages/text-pieces';
import { makeValueCodec } from '../messages/value-codec';
import { type PagePort, PORT_GLOBAL } from '../page';
import type { Transferable } from '../types';
import { reportFocusAndTitle } from './focus-and-title';
import { KEYBOARD_MESSAGE } from './focus-return';
import { followFullScreen, LEAVE_FULL_SCREEN_MESSAGE } from './full-screen';
import { makeOutbox } from './outbox';
import { reportDragging } from './window-dragging';

/** What a page tells the shell itself; the client's own messages travel as "send", "ask" and "block". */
export type PageNews =
  | { is: 'unfocused' }
  | { is: 'focus'; on: boolean }
  | { is: 'full-screen'; on: boolean }
  | { is: 'title'; title: string }
  | { is: 'bridge-error'; script: string; error: string }
  | { is: 'drag'; phase: 'start' | 'move' | 'end' | 'double-click'; x: number; y: number };

/** The prefix of the keys of messages that a document sends while it is being left. */
export const LAST_WORD_PREFIX = 'last-word-';
/** Such a message when it comes through the page of its window. */
export interface LastWord {
  secret: string;
  text: string;
  isRootFrame: boolean;
}

export interface PortConfig {
  /** The engine's function that carries texts to the shell. */
  bindingName: string;
  /** Known to the shell and its script only. */
  secret: string;
  blockingAddress: string;
  globalName: string;
  lastWordPrefix: string;
  keyboardMessage: string;
  leaveFullScreenMessage: string;
  pageId: number;
  windowId: number;
  /** Name of the bridge script; "" for a page without one. */
  bridgeName: string;
  runsInNestedFrames: boolean;
  asksForStartValues: boolean;
  piecesAtOnce: number;
  pieceTaken: string;
}

/** The functions that `runInPage` gets as text. Each of them uses nothing from its own module but types. */
const PARTS = {
  followFullScreen,
  makeOutbox,
  makeTextPieces,
  makeValueCodec,
  reportDragging,
  reportFocusAndTitle,
};

/** The whole text that runs in a page before its own first script. */
export function makePageScript(config: PortConfig, bridgeSource: string): string {
  const parts = Object.entries(PARTS).map(([name, part]) => `${name}: ${part}`);
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  return `(() => { 'use strict'; const __name = f => f;
(${runInPage})(${JSON.stringify(config)}, { ${parts} }, function () {
${bridgeSource}
}); })();`;
}

type PageConfig = Omit<
  PortConfig,
  | 'globalName'
  | 'lastWordPrefix'
  | 'keyboardMessage'
  | 'leaveFullScreenMessage'
  | 'piecesAtOnce'
  | 'pieceTaken'
>;

export const makePortConfig = (config: PageConfig): PortConfig => ({
  ...config,
  piecesAtOnce: PIECES_AT_ONCE,
  pieceTaken: PIECE_TAKEN,
  globalName: PORT_GLOBAL,
  lastWordPrefix: LAST_WORD_PREFIX,
  keyboardMessage: KEYBOARD_MESSAGE,
  leaveFullScreenMessage: LEAVE_FULL_SCREEN_MESSAGE,
});

/**
 * Runs in the page and therefore uses nothing from this module but types. It shares the page's globals: whatever is
 * needed later is taken before the page can change it.
 */
function runInPage(config: PortConfig, parts: typeof PARTS, runBridge: () => void): void {
  const scope = globalThis as unknown as Record<string, Transferable>;
  const sendToShell: ((text: string) => void) | undefined = scope[config.bindingName];
  delete scope[config.bindingName];
  const host = window.parent;
  const isRootFrame = host === window.top && host !== window;
  if (!sendToShell || !(isRootFrame || config.runsInNestedFrames)) return;

  const { XMLHttpRequest, reportError } = window;
  const encodeBase64 = (bytes: Uint8Array): string => {
    let text = '';
    for (let i = 0; i < bytes.length; i += 8192) {
      text += String.fromCharCode(...bytes.subarray(i, i + 8192));
    }
    return btoa(text);
  };
  const codec = parts.makeValueCodec(
    bytes => ('toBase64' in bytes ? (bytes as { toBase64(): string }).toBase64() : encodeBase64(bytes)),
    text => Uint8Array.from(atob(text), letter => letter.charCodeAt(0)),
  );
  const { cut, makeJoiner } = parts.makeTextPieces();
  const outbox = parts.makeOutbox(config, isRootFrame, sendToShell, codec.encode, cut);
  const { post } = outbox;
  const report = (news: PageNews) => post('news', '', '', news);

  type Request = { resolve: (answer: Transferable) => void; reject: (error: Error) => void };
  const openRequests: Record<string, Request> = { __proto__: null } as never;
  const listeners: Record<string, ((...args: Transferable[]) => void)[]> = { __proto__: null } as never;
  let lastKey = 0;

  const callListeners = (channel: string, values: Transferable[]) => {
    for (const listener of listeners[channel] ?? []) {
      try {
        listener(...values);
      } catch (error) {
        reportError(error);
      }
    }
  };

  type Message = [number: number, kind: string, name: string, value: Transferable];
  const earlyMessages: Record<number, Message> = { __proto__: null } as never;
  let lastMessageNumber = 0;
  /**
   * Takes messages in the order of their numbers, and each only once. While the page is being replaced they come from
   * the engine and through the window's page, and some come twice.
   */
  const receive = (text: string) => {
    const message: Message = codec.decode(text);
    if (message[0] <= lastMessageNumber) return;
    earlyMessages[message[0]] = message;
    for (let next = earlyMessages[lastMessageNumber + 1]; next; next = earlyMessages[lastMessageNumber + 1]) {
      lastMessageNumber += 1;
      delete earlyMessages[lastMessageNumber];
      handle(next);
    }
  };
  /** `name` is the channel of a push, or the key of an answered request. */
  const handle = ([, kind, name, value]: Message) => {
    if (kind === 'push') return callListeners(name, value);
    const request = openRequests[name];
    delete openRequests[name];
    if (kind === 'answer') request?.resolve(value);
    else request?.reject(new Error(value));
  };

  const requestSync = (kind: string, channel: string, values: Transferable[]): Transferable => {
    lastKey += 1;
    const key = `${config.secret}-${lastKey}-${Math.random()}`;
    post(kind, key, channel, values);
    // The page is blocked from here on and could send no further pieces.
    outbox.flush();
    // A page that is being left has no use for the answer, and the engine refuses its blocking requests.
    if (outbox.isPageLeaving()) return undefined;
    const request = new XMLHttpRequest();
    request.open('GET', config.blockingAddress + key, false);
    request.send();
    if (request.status !== 200) throw new Error(request.responseText);
    return codec.decode(request.responseText);
  };

  const join = makeJoiner();
  const receivePiece = (piece: string) => {
    if (piece === config.pieceTaken) return outbox.onPieceTaken();
    const text = join(piece);
    if (text !== null) receive(text);
  };
  // The engine hands the function over to the shell; the page never gets hold of it.
  console.debug(config.secret, receivePiece);
  console.clear = () => {};
  const onHostMessage = (event: MessageEvent) => {
    if (event.source !== host || event.data?.secret !== config.secret) return;
    event.stopImmediatePropagation();
    receive(event.data.text);
  };
  addEventListener('message', onHostMessage as EventListener, true);

  if (isRootFrame) {
    hideParent();
    parts.reportFocusAndTitle(config.keyboardMessage, report);
    parts.followFullScreen(config.leaveFullScreenMessage, on => report({ is: 'full-screen', on }));
    parts.reportDragging(report);
  }
  if (config.bridgeName) startBridge();

  /** Makes a view look like a top-level page to its own scripts. */
  function hideParent(): void {
    const attributes = { configurable: true, enumerable: true };
    Object.defineProperty(window, 'parent', { ...attributes, value: window, writable: true });
    Object.defineProperty(window, 'frameElement', { ...attributes, value: null });
  }

  function startBridge(): void {
    try {
      const port: PagePort = {
        pageId: config.pageId,
        windowId: config.windowId,
        isRootFrame,
        startValues: config.asksForStartValues ? requestSync('start', '', []) : {},
        send: (channel, ...args) => post('send', '', channel, args),
        request: (channel, ...args) =>
          new Promise((resolve, reject) => {
            lastKey += 1;
            const key = `${lastKey}`;
            post('ask', key, channel, args);
            openRequests[key] = { resolve, reject };
          }),
        requestSync: (channel, ...args) => requestSync('block', channel, args),
        on: (channel, listener) => {
          listeners[channel] = [...(listeners[channel] ?? []), listener];
          return () => {
            listeners[channel] = (listeners[channel] ?? []).filter(other => other !== listener);
          };
        },
      };
      scope[config.globalName] = port;
      runBridge();
    } catch (error) {
      report({
        is: 'bridge-error',
        script: config.bridgeName,
        error: error instanceof Error ? `${error.stack}` : `${error}`,
      });
    } finally {
      delete scope[config.globalName];
    }
  }
}
