import { createUniqueId, isLocalOrigin, page } from './page';
import { type Handler, readArguments, type Transport } from './reply';

/** How long a hidden frame stays in the page; the app has seen its address by then. */
const FRAME_LIFETIME_MS = 3000;

export interface FrameSettings {
  /** The page global by which the app answers. */
  nameReply(action: string, id: string, count: number): string;
  /** Reads a development server's reply from the page in the frame. Without it the handler gets the load event. */
  readAnswer?(frame: HTMLIFrameElement): unknown;
}

const LOCAL_ACTIONS = '/hybridaction/';
/**
 * True in a copy of the page that a development server has sent in answer to an action: many do so for unknown
 * addresses. Such a copy must not send actions, otherwise it would load itself without end.
 */
const isAnswerPage = isLocalOrigin && location.pathname.startsWith(LOCAL_ACTIONS);

/** Sends actions as addresses that a hidden frame loads. No server has them: the app intercepts the request. */
export function createFrameTransport({ nameReply, readAnswer }: FrameSettings): Transport {
  const scheme = isLocalOrigin ? LOCAL_ACTIONS : 'pemrahybrid://';
  let replyCount = 0;
  return (action, ...args) => {
    if (isAnswerPage) return;
    const [data = {}, handler] = readArguments(...args);
    const frame = addHiddenFrame();
    let address = `${scheme}${action}?data=${encodeURIComponent(JSON.stringify(data))}`;
    if (handler) {
      const replyName = nameReply(action, createUniqueId(), replyCount++);
      const onReply = installReplyHandler(replyName, handler);
      address += `&__callback__=${replyName}`;
      if (isLocalOrigin) {
        frame.onload = event => {
          // Skipped if the page in the frame has played the app and already called this function.
          if (page[replyName] === onReply) onReply(readAnswer ? readAnswer(frame) : event);
        };
      }
    }
    frame.src = address;
    setTimeout(() => frame.remove(), FRAME_LIFETIME_MS);
  };
}

function installReplyHandler(name: string, handler: Handler): (reply: unknown) => void {
  const onReply = (reply: unknown = '', ...rest: unknown[]) => {
    handler(reply, ...rest, name);
    if (handler.remove) handler.remove(name);
    else delete page[name];
  };
  page[name] = onReply;
  return onReply;
}

function addHiddenFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  const attributes = { style: 'display:none;', height: '0px', width: '0px', frameborder: '0' };
  for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value);
  document.documentElement.appendChild(frame);
  return frame;
}
