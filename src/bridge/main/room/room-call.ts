/** One call of a classroom's page, and the record that answers most of them. */
import type { MainWindow } from '../../../classroom';
import { mayReach } from '../../../network/rights';
import type { MessageEvent, Page, Window } from '../../../shell/types';
import type { AnswerOf, ArgumentsOf, Channel, Channels } from '../../../vocabulary/contracts/channel';
import type { V2HandleResult, ViewIdentifier } from '../../../vocabulary/contracts/second-generation';
import type { BrowserViewManager } from '../../../windows/room/browser-view-manager';

export class RoomCall {
  constructor(
    readonly channel: string,
    readonly event: MessageEvent,
    /** The window of the open class. Null if a page on the way to class asks before the window is made. */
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

  /** Throws if the asking page may not change the given one. */
  assertMayReach(page: Page | undefined): void {
    if (page && !mayReach(this.event, page, this.channel))
      throw new Error('this page is not for the asking one');
  }

  assertMayReachView(view: ViewIdentifier): void {
    this.assertMayReach(this.views.getBrowserViewPageContents(view));
  }
}

/**
 * The functions that serve a table's channels. A request is answered by the returned value, a message by `event.reply`.
 */
export type RoomHandlers<Table extends Channels> = {
  readonly [Name in keyof Table]: (
    call: RoomCall,
    ...args: ArgumentsOf<Table[Name]>
  ) => Table[Name] extends Channel<'message'>
    ? unknown
    : AnswerOf<Table[Name]> | Promise<Awaited<AnswerOf<Table[Name]>>>;
};

interface EnvelopeOptions {
  /** What the answer repeats of the request. */
  arg?: 'request' | 'empty' | 'none';
  /** The answer's data if the work fails. */
  fallback?: unknown;
  /** Whether the page's request rejects when the work fails, instead of getting an answer with the error. */
  rejectsOnFailure?: boolean;
}

/** A result whose members are copied into the answer itself. */
export class AnswerMembers {
  constructor(readonly members: Partial<V2HandleResult> & Record<string, unknown>) {}
}

// biome-ignore lint/suspicious/noConfusingVoidType: much work has nothing to answer
type DataOf<Result> = Exclude<Result, AnswerMembers | undefined | void>;

/** Wraps what the work returns, or how it has failed, in the record that pages expect. */
export function enveloped<Args extends unknown[], Result>(
  work: (call: RoomCall, ...args: Args) => Result | Promise<Result>,
  { arg = 'request', rejectsOnFailure = false, ...options }: EnvelopeOptions = {},
) {
  return async (call: RoomCall, ...args: Args): Promise<V2HandleResult<DataOf<Result>>> => {
    // One object that is filled, not copied, because pages make such calls many times a second.
    const answer: Record<string, unknown> = { funcName: call.channel };
    if (arg !== 'none') answer.arg = arg === 'request' ? args[0] : {};
    try {
      const result = await work(call, ...args);
      answer.errNo = 0;
      answer.errMsg = 'success';
      if (result instanceof AnswerMembers) Object.assign(answer, result.members);
      else if (result !== undefined) answer.data = result;
    } catch (error) {
      if (rejectsOnFailure) throw error;
      answer.errNo = 1;
      answer.errMsg = error instanceof Error ? error.message : error;
      if ('fallback' in options) answer.data = options.fallback;
    }
    return answer as unknown as V2HandleResult<DataOf<Result>>;
  };
}
