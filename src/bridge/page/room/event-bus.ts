/** The page's end of the event bus that joins the pages of a classroom window and the main process. */

import type { PagePort } from '../../../shell/page';
import type { Unsubscribe } from '../../../shell/types';
import type {
  EmitExtInfo,
  EmitTarget,
  RoomEmitEnvelope,
} from '../../../vocabulary/contracts/second-generation';
import { subscribeToEvent } from '../emit-on';

/** Identifies the sender of an event. Read whenever an event is sent. */
export interface BusMember {
  readonly __container__: string;
  readonly __containerId__: number;
}
type Callback = (data: unknown) => void;
type Target = string | EmitTarget;
/** If the sender of an event has asked for a reply, the data has a function that sends the reply. */
type ReceivedData = { __callback__?: Callback };
// biome-ignore lint/suspicious/noExplicitAny: every event has its own data
export type BusListener = (data: any, extInfo: Partial<EmitExtInfo>) => void;

export const TO_MAIN_PROCESS: EmitTarget = { targetType: 'mainProcess' };

/** How long after the first reply the sender still gets further ones. */
const REPLY_WINDOW_MS = 100;
/** A reply is sent a little later, so that the receiver's other work goes first. */
const REPLY_DELAY_MS = 10;

export class IpcFunc {
  private replyChannelCount = 0;

  constructor(
    private readonly port: Pick<PagePort, 'send' | 'on'>,
    private readonly member: BusMember,
  ) {}

  /** `emit(name, data)`, `(name, data, onReply or target)` or `(name, data, onReply, target)`; a text names a view. */
  emit(eventName: string, data?: unknown, ...replyAndTarget: unknown[]): void {
    const { onReply, target } = parseReplyAndTarget(replyAndTarget);
    const { __container__, __containerId__ } = this.member;
    const options: RoomEmitEnvelope['options'] = {
      ...(typeof target === 'string' ? { targetName: target } : target),
      _sourceID: __containerId__,
      _sourceContainer: __container__,
    };
    if (onReply) {
      const channel = `EV2EmitReturnData_${eventName}_${__containerId__}_${this.replyChannelCount++}`;
      this.listenForReplies(channel, onReply);
      options._callback = { channel };
    }
    try {
      this.port.send('EV2Emit', { eventName, data, options } satisfies RoomEmitEnvelope);
    } catch (error) {
      console.error((error as Error).message, data);
    }
  }

  on(eventName: string, listener: BusListener): Unsubscribe {
    return subscribeToEvent(channel => this.onClient(channel, listener), eventName);
  }

  /** Hears only what the client itself announces: the signals of the class, and answers to what the page has asked. */
  onClient(eventName: string, listener: BusListener): Unsubscribe {
    return this.port.on(eventName, (data: unknown, extInfo?: EmitExtInfo) => {
      if (extInfo?._callback && typeof data === 'object' && data !== null) {
        (data as ReceivedData).__callback__ = reply => this.sendReply(extInfo, reply);
      }
      listener(data, { ...extInfo });
    });
  }

  private listenForReplies(channel: string, onReply: Callback): void {
    let isFirst = true;
    const unsubscribe = this.on(channel, data => {
      if (isFirst) setTimeout(unsubscribe, REPLY_WINDOW_MS);
      isFirst = false;
      onReply(data);
    });
  }

  private sendReply(extInfo: EmitExtInfo, data: unknown): void {
    const { sourceID: targetId, sourceContainer: targetType, _callback } = extInfo;
    const channel = _callback?.channel;
    if (channel) setTimeout(() => this.emit(channel, data, { targetId, targetType }), REPLY_DELAY_MS);
    else console.log('emiton 兼容 callback 异常', extInfo);
  }
}

function parseReplyAndTarget(args: unknown[]): { onReply?: Callback; target?: Target } {
  const [first, second] = args as [Callback & Target, Target];
  const onReply = typeof first === 'function' && args.length <= 2 ? first : undefined;
  if (args.length === 2) return { onReply, target: second };
  return onReply ? { onReply } : { target: first };
}
