/** The time source of a class connection. Tests pass a clock that they advance themselves. */
export interface Clock {
  /** The computer's own clock, which may jump. */
  now(): number;
  /** The service's time, as the client estimates it. */
  serverNow(): number;
  /** Calls `run` once, `ms` from now. Returns a function that cancels the call. */
  after(ms: number, run: () => void): () => void;
}

/** A longer timer would run at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

export const computerTime = {
  now: () => Date.now(),
  after(ms: number, run: () => void): () => void {
    const timer = setTimeout(run, Math.min(ms, MAX_TIMER_MS));
    return () => clearTimeout(timer);
  },
};

/** One timer of an owner: starting it again replaces the run that is due. */
export class Timer {
  private cancel: (() => void) | undefined;

  constructor(private readonly clock: Pick<Clock, 'after'>) {}

  get isRunning(): boolean {
    return this.cancel !== undefined;
  }

  start(ms: number, run: () => void): void {
    this.stop();
    this.cancel = this.clock.after(ms, () => {
      this.cancel = undefined;
      run();
    });
  }

  stop(): void {
    this.cancel?.();
    this.cancel = undefined;
  }
}

/**
 * A time that never runs backwards, to measure durations with. If the computer's clock is set back, this time stands
 * still for that moment; otherwise waits would become endless. If the clock is set forward, or the computer wakes up,
 * waits end early, as they should.
 */
export function createSteadyClock(clock: Pick<Clock, 'now'>): () => number {
  let lastTime = clock.now();
  let correction = 0;
  return () => {
    const now = clock.now();
    correction = Math.max(correction, lastTime - now);
    lastTime = now + correction;
    return lastTime;
  };
}
