/** One call of a classroom's page, and the record that answers most of them. */
import type { MainWindow } from '../../../classroom';
import { mayReach } from '../../../network/rights';
import type { MessageEvent, Page, Window } from '../../../shell/types';
import type { Channel, Channels, Given, Gotten } from '../../../vocabulary/contracts/channel';
import type { V2HandleResult, ViewIdentifier } from '../../../vocabulary/contracts/second-generation';
import type { BrowserViewManager } from '../../../windows/room/browser-view-manager';

export class RoomCall {
  constructor(
    readonly channel: string,
    readonly event: MessageEvent,
    /** Of the class that is open; the pages on the way there may ask before it is made. */
    readonly room: MainWindow | null,
  ) {}

  get window(): Window {
    if (!this.room?.currentWindow) throw new Error('no classroom window is open');
    return this.room.currentWindow;
  }

  get views(): BrowserViewManager {
    if (!this.room?.browserViewManager) throw new Error('no classroom window is open');
    return this.room.browserViewManager;
  }

  /** Fails for a page that isn't the asking one's to change. */
  reach(page: Page | undefined): void {
    if (page && !mayReach(this.event, page, this.channel))
      throw new Error('this page is not for the asking one');
  }

  reachView(view: ViewIdentifier): void {
    this.reach(this.views.getBrowserViewPageContents(view));
  }
}

/** Who serves a table's channels. What a message has for its page goes out with `event.reply`. */
export type RoomHandlers<Table extends Channels> = {
  readonly [Name in keyof Table]: (
    call: RoomCall,
    ...args: Given<Table[Name]>
  ) => Table[Name] extends Channel<'message'>
    ? unknown
    : Gotten<Table[Name]> | Promise<Awaited<Gotten<Table[Name]>>>;
};

interface Envelope {
  /** What the answer repeats of the request. */
  arg?: 'request' | 'empty' | 'none';
  /** What stands for the data when the work has failed. */
  otherwise?: unknown;
  /** The page's request fails with the work. */
  isUnguarded?: boolean;
}

/** An answer that says more than its data. */
export class Members {
  constructor(readonly members: Partial<V2HandleResult> & Record<string, unknown>) {}
}

// biome-ignore lint/suspicious/noConfusingVoidType: much work has nothing to answer
type DataOf<Result> = Exclude<Result, Members | undefined | void>;

/** Wraps what the work answers, or how it has failed, in the record that pages expect. */
export function enveloped<Args extends unknown[], Result>(
  work: (call: RoomCall, ...args: Args) => Result | Promise<Result>,
  { arg = 'request', isUnguarded = false, ...more }: Envelope = {},
) {
  return async (call: RoomCall, ...args: Args): Promise<V2HandleResult<DataOf<Result>>> => {
    // Made once and filled: pages read state by such calls many times a second.
    const answer: Record<string, unknown> = { funcName: call.channel };
    if (arg !== 'none') answer.arg = arg === 'request' ? args[0] : {};
    try {
      const result = await work(call, ...args);
      answer.errNo = 0;
      answer.errMsg = 'success';
      if (result instanceof Members) Object.assign(answer, result.members);
      else if (result !== undefined) answer.data = result;
    } catch (error) {
      if (isUnguarded) throw error;
      answer.errNo = 1;
      answer.errMsg = error instanceof Error ? error.message : error;
      if ('otherwise' in more) answer.data = more.otherwise;
    }
    return answer as unknown as V2HandleResult<DataOf<Result>>;
  };
}
