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
export type FetchChat = (playTime: number) => Promise<ApiAnswer<{ dataList?: Minute[] } | undefined>>;

/** How many messages stay while the next minute is missing. */
const KEPT_MESSAGE_COUNT = 10;
const RETRY_DELAY_MS = 10_000;
/** Between two reports, a player that plays on advances no further, even at a higher speed. More is a jump. */
const MAX_STEP_SECONDS = 3;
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
  private readonly requestedMinutes = new Set<number>();
  /** The last second whose messages were known. */
  private lastSecond = -1;

  constructor(private readonly fetchChat: FetchChat) {
    void this.fetchMinute(0);
  }

  /** Returns whether there are new messages; undefined while the minute isn't fetched. */
  advanceTo(second: number): boolean | undefined {
    const { state } = this;
    if (!this.totalMsg.has(minuteOf(second))) {
      void this.fetchMinute(second);
      if (state.msgList.length > KEPT_MESSAGE_COUNT)
        state.msgList.splice(0, state.msgList.length - KEPT_MESSAGE_COUNT);
      return undefined;
    }
    // The minute that is missing may be another one.
    state.isMissing = false;
    const step = second - this.lastSecond;
    const firstSecond = step >= 0 && step <= MAX_STEP_SECONDS ? this.lastSecond + 1 : second;
    this.lastSecond = second;
    const previousLength = state.msgList.length;
    for (let current = firstSecond; current <= second; current++) {
      const messages = this.totalMsg.get(minuteOf(current)) ?? [];
      state.msgList.push(...messages.filter(({ videoTime }) => Number(videoTime) === current));
    }
    return state.msgList.length > previousLength;
  }

  private async fetchMinute(playTime: number): Promise<void> {
    const minute = minuteOf(playTime);
    if (this.requestedMinutes.has(minute)) return;
    this.requestedMinutes.add(minute);
    try {
      const { errNo, data } = await this.fetchChat(playTime);
      const [chatMinute] = data?.dataList ?? [];
      if (chatMinute) this.totalMsg.set(minuteOf(chatMinute.time), messagesOf(chatMinute));
      this.state.isMissing = !chatMinute && errNo !== 0;
    } catch (error) {
      console.warn('[playback]', 'no chat', error);
      this.state.isMissing = true;
    }
    if (this.totalMsg.has(minute)) this.requestedMinutes.delete(minute);
    else setTimeout(() => this.requestedMinutes.delete(minute), RETRY_DELAY_MS);
  }
}
