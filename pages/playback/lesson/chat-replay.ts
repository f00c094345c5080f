/**
 * What the class wrote, shown at the second of the lesson at which it was written. The service sends it minute by
 * minute.
 */
import { reactive } from 'vue';
import type { ApiAnswer } from '../service-request';

export interface ChatMessage {
  /** Second of the lesson. */
  videoTime: number;
  uname: string;
  /** An address, or the id of a picture. */
  avatar: string;
  content: string;
  /** Seconds since the epoch. */
  createTime: number;
}
interface Minute {
  /** Any second of it. */
  time: number;
  msgList?: ChatMessage[];
}
export type AskForChat = (playTime: number) => Promise<ApiAnswer<{ dataList?: Minute[] } | undefined>>;

/** How many messages stay while the next minute is missing. */
const KEPT = 10;
/** Milliseconds until a missing minute is requested again. */
const PAUSE = 10_000;
/** Seconds between two reports of a player that plays on, also at a higher speed. More than that is a jump. */
const LONGEST_STEP = 3;
const minuteOf = (second: number) => Math.floor(second / 60);

/** Only messages that can be shown, whatever the service has answered. */
function messagesOf({ msgList = [] }: Minute): ChatMessage[] {
  if (!Array.isArray(msgList)) throw new Error('no list of messages');
  return msgList.filter(message => typeof message?.content === 'string');
}

export class ChatReplay {
  readonly state = reactive({ msgList: [] as ChatMessage[], isMissing: false });
  private readonly totalMsg = new Map<number, ChatMessage[]>();
  /** Minutes that are being fetched, or weren't found a short while ago. */
  private readonly asked = new Set<number>();
  /** The last second whose messages were known. */
  private last = -1;

  constructor(private readonly ask: AskForChat) {
    void this.fetch(0);
  }

  /** Returns whether there are new messages; undefined while the minute isn't fetched. */
  follow(second: number): boolean | undefined {
    const { state } = this;
    if (!this.totalMsg.has(minuteOf(second))) {
      void this.fetch(second);
      if (state.msgList.length > KEPT) state.msgList.splice(0, state.msgList.length - KEPT);
      return undefined;
    }
    const step = second - this.last;
    const first = step >= 0 && step <= LONGEST_STEP ? this.last + 1 : second;
    this.last = second;
    const before = state.msgList.length;
    for (let at = first; at <= second; at++) {
      const minute = this.totalMsg.get(minuteOf(at)) ?? [];
      state.msgList.push(...minute.filter(({ videoTime }) => Number(videoTime) === at));
    }
    return state.msgList.length > before;
  }

  private async fetch(playTime: number): Promise<void> {
    const minute = minuteOf(playTime);
    if (this.asked.has(minute)) return;
    this.asked.add(minute);
    try {
      const { errNo, data } = await this.ask(playTime);
      const [found] = data?.dataList ?? [];
      if (found) this.totalMsg.set(minuteOf(found.time), messagesOf(found));
      this.state.isMissing = !found && errNo !== 0;
    } catch (error) {
      console.warn('[playback]', 'no chat', error);
      this.state.isMissing = true;
    }
    if (this.totalMsg.has(minute)) this.asked.delete(minute);
    else setTimeout(() => this.asked.delete(minute), PAUSE);
  }
}
