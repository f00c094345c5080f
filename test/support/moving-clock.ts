import type { Clock } from '../../src/signalling/clock';

interface DueRun {
  dueTime: number;
  run: () => void;
}

/** A clock that a test moves. It learns the service's time as the client does: from the service's answers. */
export class MovingClock implements Clock {
  /** The true time, which the service has. Milliseconds since the epoch. */
  trueTime = Date.UTC(2027, 0, 4, 10);
  /** How far the computer's clock is ahead of the true time, and how far the client thinks that it is. Milliseconds. */
  private errorMs = 0;
  private knownErrorMs = 0;
  private readonly dueRuns = new Set<DueRun>();

  now(): number {
    return this.trueTime + this.errorMs;
  }

  serverNow(): number {
    return this.now() - this.knownErrorMs;
  }

  after(ms: number, run: () => void): () => void {
    const entry = { dueTime: this.trueTime + ms, run };
    this.dueRuns.add(entry);
    return () => this.dueRuns.delete(entry);
  }

  get waitingCount(): number {
    return this.dueRuns.size;
  }

  /** Sets the computer's clock ahead by `ms`, or back if it is negative. */
  jump(ms: number): void {
    this.errorMs += ms;
  }

  /** The client learns the service's time from an answer. */
  learnServiceTime(): void {
    this.knownErrorMs = this.errorMs;
  }

  /** The computer sleeps: nothing runs until it wakes, and then all that is late runs at once. */
  sleep(ms: number): void {
    this.trueTime += ms;
    this.pass(0);
  }

  pass(ms: number): void {
    const endTime = this.trueTime + ms;
    for (let next = this.findNextDue(endTime); next; next = this.findNextDue(endTime)) {
      this.dueRuns.delete(next);
      this.trueTime = Math.max(this.trueTime, next.dueTime);
      next.run();
    }
    this.trueTime = endTime;
  }

  private findNextDue(endTime: number): DueRun | undefined {
    return [...this.dueRuns]
      .filter(({ dueTime }) => dueTime <= endTime)
      .sort((a, b) => a.dueTime - b.dueTime)[0];
  }
}
