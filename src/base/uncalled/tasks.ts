export interface SeriesTask {
  name: string;
  work: () => unknown;
}

/** Tasks one after the other; one that fails does not stop the next. */
export class AsyncSeriesTask {
  isRunning = false;
  currTask: SeriesTask | undefined;
  private readonly queue: SeriesTask[] = [];

  add(name: string, work: () => unknown): void {
    this.queue.push({ name, work });
  }

  /** Returns false at once if a run is under way already: that run also does the tasks that were added since. */
  async run(): Promise<boolean> {
    if (this.isRunning) return false;
    this.isRunning = true;
    for (;;) {
      this.currTask = this.queue.shift();
      if (!this.currTask) break;
      try {
        await this.currTask.work();
      } catch (error) {
        console.error(`task "${this.currTask.name}" failed:`, error);
      }
    }
    this.isRunning = false;
    return true;
  }
}

/** Calls again and again, first after one interval, until cancelled. */
export function intervalCustom(run: () => void, ms: number): { cancel(): void } {
  const timer = setInterval(run, ms);
  return { cancel: () => clearInterval(timer) };
}
