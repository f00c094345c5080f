import { isLocalOrigin, page, uniqueId } from './page';
import { type Handler, readCall, type Transport } from './reply';

/** The app has seen the address by then. */
const FRAME_TIME = 3000;

export interface FrameSettings {
  /** The page global by which the app answers. */
  nameReply(action: string, id: string, count: number): string;
  /** What a development server has answered, whose page is in the frame; otherwise the handler gets the load event. */
  readAnswer?(frame: HTMLIFrameElement): unknown;
}

const LOCAL_ACTIONS = '/hybridaction/';
/** Many development servers answer an address that they don't know with the page itself, which must not ask again. */
const isAnswer = isLocalOrigin && location.pathname.startsWith(LOCAL_ACTIONS);

/** Tells the app by addresses that no server has: it sees a hidden frame ask for them. */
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
          // The page in the frame may have played the app, and answered by that name.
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
