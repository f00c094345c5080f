import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';

/** How much a page or nested frame may tell the shell at once. With more, all windows would wait for long. */
export const MOST_NEWS = 50_000;
/** How much of that is forgotten in a millisecond. From a page without end even a weak computer hears more. */
const FORGOTTEN = 2;
/** Milliseconds. What was on its way when a page was ended may still come for so long, and doesn't count. */
const REST_COMES = 20_000;

/** Counts what a page and the frames in it tell the shell: their calls, console lines and errors. */
export class NewsLimit {
  /** `at`: when the last of it came, or when counting begins again. */
  private readonly told = new WeakMap<EngineSession, { at: number; count: number }>();

  constructor(private readonly exceeded: (session: EngineSession) => void) {}

  follow(session: EngineSession): void {
    session.on('Runtime.bindingCalled', () => this.note(session));
    session.on('Runtime.consoleAPICalled', ({ args }) => this.note(session, weightOf(args)));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception } }) =>
      this.note(session, weightOf([exception])),
    );
  }

  note(session: EngineSession, weight = 1): void {
    const now = performance.now();
    const last = this.told.get(session) ?? { at: now, count: 0 };
    if (now < last.at) return;
    const count = Math.max(0, last.count - (now - last.at) * FORGOTTEN) + weight;
    const isTooMuch = count >= MOST_NEWS;
    this.told.set(session, isTooMuch ? { at: now + REST_COMES, count: 0 } : { at: now, count });
    if (isTooMuch) this.exceeded(session);
  }
}

/** A line of 20 million letters keeps the windows waiting for as long as thousands of short ones. */
const weightOf = (values: (Protocol.Runtime.RemoteObject | undefined)[]): number =>
  values.reduce((sum, value) => sum + String(value?.value ?? value?.description ?? '').length / 1000, 1);
