import { isLocalOrigin, page, uniqueId } from './page';
import { type Handler, readCall, type Transport } from './reply';

/** How long a hidden frame stays in the page; the app has seen its address by then. Milliseconds. */
const FRAME_TIME = 3000;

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
const isAnswer = isLocalOrigin && location.pathname.startsWith(LOCAL_ACTIONS);

/** Sends actions as addresses that a hidden frame loads. No server has them: the app intercepts the request. */
export function frameTransport({ nameReply, readAnswer }: FrameSettings): Transport {
  const scheme = isLocalOrigin ? LOCAL_ACTIONS : 'pemrahybrid://';
  let replies = 0;
  return (action, ...call) => {
    if (isAnswer) return;
    const [data = {}, handler] = readCall(...call);
    const frame = hiddenFrame();
    let address = `${scheme}${action}?data=${encodeURIComponent(JSON.stringify(data))}`;
    if (handler) {
      const name = nameReply(action, uniqueId(), replies++);
      const answer = awaitReply(name, handler);
      address += `&__callback__=${name}`;
      if (isLocalOrigin) {
        frame.onload = event => {
          // Skipped if the page in the frame has played the app and already called this function.
          if (page[name] === answer) answer(readAnswer ? readAnswer(frame) : event);
        };
      }
    }
    frame.src = address;
    setTimeout(() => frame.remove(), FRAME_TIME);
  };
}

function awaitReply(name: string, handler: Handler): (reply: unknown) => void {
  const answer = (reply: unknown = '', ...more: unknown[]) => {
    handler(reply, ...more, name);
    if (handler.remove) handler.remove(name);
    else delete page[name];
  };
  page[name] = answer;
  return answer;
}

function hiddenFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  const attributes = { style: 'display:none;', height: '0px', width: '0px', frameborder: '0' };
  for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value);
  document.documentElement.appendChild(frame);
  return frame;
}
