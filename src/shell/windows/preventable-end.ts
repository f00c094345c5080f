import { within } from '../tools/time-limit';
import type { CloseEvent, QuitEvent } from '../types';

/** The event that listeners get before something ends: they can refuse it, or have it wait for their last work. */
export class PreventableEnd implements CloseEvent, QuitEvent {
  isPrevented = false;
  private readonly work: Promise<unknown>[] = [];

  get hasWork(): boolean {
    return this.work.length > 0;
  }

  readonly prevent = (): void => {
    this.isPrevented = true;
  };

  readonly waitFor = (work: Promise<unknown>): void => {
    this.work.push(work);
  };

  async whenWorkDone(limitMs: number): Promise<void> {
    await within(Promise.allSettled(this.work), limitMs);
  }
}
