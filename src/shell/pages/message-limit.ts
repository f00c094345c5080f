import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';

/** How much a page or nested frame may tell the shell at once. With more, all windows would wait for long. */
export const MAX_MESSAGES = 50_000;
/** How much of that is forgotten in each millisecond. A page that never stops sends more, even on a weak computer. */
const FORGOTTEN_PER_MS = 2;
/** How long the last messages of a page that has been ended may still arrive. They aren't counted. */
const IGNORED_AFTER_END_MS = 20_000;

/** Counts what a page and the frames in it tell the shell: their calls, console lines and errors. */
export class MessageLimit {
  /** `since`: when something was last counted, or when counting begins again. */
  private readonly counts = new WeakMap<EngineSession, { since: number; count: number }>();

  constructor(private readonly onExceeded: (session: EngineSession) => void) {}

  follow(session: EngineSession): void {
    session.on('Runtime.bindingCalled', () => this.note(session));
    session.on('Runtime.consoleAPICalled', ({ args }) => this.note(session, weightOf(args)));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception } }) =>
      this.note(session, weightOf([exception])),
    );
  }

  note(session: EngineSession, weight = 1): void {
    const now = performance.now();
    const lastEntry = this.counts.get(session) ?? { since: now, count: 0 };
    if (now < lastEntry.since) return;
    const count = Math.max(0, lastEntry.count - (now - lastEntry.since) * FORGOTTEN_PER_MS) + weight;
    const isTooMuch = count >= MAX_MESSAGES;
    this.counts.set(
      session,
      isTooMuch ? { since: now + IGNORED_AFTER_END_MS, count: 0 } : { since: now, count },
    );
    if (isTooMuch) this.onExceeded(session);
  }
}

/** A line of 20 million letters keeps the windows waiting for as long as thousands of short ones. */
const weightOf = (values: (Protocol.Runtime.RemoteObject | undefined)[]): number =>
  values.reduce((sum, value) => sum + String(value?.value ?? value?.description ?? '').length / 1000, 1);
