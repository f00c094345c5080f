import { SLEEP_GAP_MS, within } from '../tools/time-limit';
import type { ShellPage } from './page';

/** How long a page has for its answer once a browser that was busy has passed the question on. */
const ANSWER_AFTER_BUSY_MS = 500;

/** Notices when a page no longer answers, and when it does again. */
export class Pulse {
  isResponsive = true;
  private pendingAnswer: Promise<void> | null = null;
  private askedAt = 0;

  constructor(private readonly page: ShellPage) {}

  /** Milliseconds for which the page has owed an answer. */
  get silenceMs(): number {
    return this.pendingAnswer && !this.isUnableToAnswer ? performance.now() - this.askedAt : 0;
  }

  /**
   * Whether the page answers within `limitMs`. The time begins anew when the computer wakes up, and after the browser
   * was busy for long.
   */
  async answersWithin(limitMs: number): Promise<boolean> {
    const startTime = performance.now();
    const whenAnswered = this.ask().then(() => true);
    // Not `within`, which would begin anew by itself, and leave `askedAt` as it was.
    const whenTimedOut = new Promise<false>(resolve => void setTimeout(resolve, limitMs, false).unref());
    if (await Promise.race([whenAnswered, whenTimedOut])) return true;
    // Waits until the browser is no longer busy: until then, no page gets its question.
    await this.page.session?.send('Browser.getVersion').catch(() => {});
    if (performance.now() < startTime + limitMs + SLEEP_GAP_MS)
      return (await within(whenAnswered, ANSWER_AFTER_BUSY_MS)) ?? false;
    this.askedAt = performance.now();
    return this.answersWithin(limitMs);
  }

  /**
   * Whether the page leaves a question unanswered for `limitMs`. If one is still open, the time counts
   * from that one.
   */
  async hangsFor(limitMs: number): Promise<boolean> {
    if (this.isUnableToAnswer || (await this.answersWithin(Math.max(0, limitMs - this.silenceMs))))
      return false;
    return !this.isUnableToAnswer;
  }

  async check(limitMs: number): Promise<void> {
    if (this.pendingAnswer || !this.page.session || this.isUnableToAnswer) return;
    // The time begins anew when a dialog is closed.
    do if (await this.answersWithin(limitMs)) return;
    while (this.page.isHeldByDialog);
    if (this.isUnableToAnswer || !this.isResponsive) return;
    this.isResponsive = false;
    // Its listener for Esc no longer runs.
    this.page.leaveFullScreen();
    this.page.emit('unresponsive');
  }

  /** The engine keeps questions back while the next document is awaited. */
  private get isUnableToAnswer(): boolean {
    return this.page.hasCrashed || this.page.isWaitingForDocument || this.page.isHeldByDialog;
  }

  private ask(): Promise<void> {
    if (!this.pendingAnswer) {
      this.askedAt = performance.now();
      this.pendingAnswer = this.askOnce();
    }
    return this.pendingAnswer;
  }

  private async askOnce(): Promise<void> {
    // The call fails when the page was replaced or has gone. That counts as an answer, because nothing hangs any
    // more.
    await this.page.session?.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    this.pendingAnswer = null;
    if (this.isResponsive) return;
    this.isResponsive = true;
    if (!this.page.isDestroyed) this.page.emit('responsive');
  }
}
