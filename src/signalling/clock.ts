/** Time as the class connection sees it; tests hand in one that they move themselves. */
export interface Clock {
  /** The computer's own clock, which may jump. */
  now(): number;
  /** Our idea of the service's clock. */
  serverNow(): number;
  /** Runs once, `ms` from now. Answers how to cancel it. */
  after(ms: number, run: () => void): () => void;
}

export const computerTime = {
  now: () => Date.now(),
  after(ms: number, run: () => void): () => void {
    const timer = setTimeout(run, ms);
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
 * Measures how long something has lasted. A clock that is set back would make every wait endless, so time stands
 * still for that moment; one that is set forward, or a computer that wakes up, ends the waits, as it should.
 */
export function steadyTime(clock: Pick<Clock, 'now'>): () => number {
  let last = clock.now();
  let setBack = 0;
  return () => {
    const now = clock.now();
    setBack = Math.max(setBack, last - now);
    last = now + setBack;
    return last;
  };
}
