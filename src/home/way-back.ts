import { inBackground } from '../base/log/background';

const ASK_EVERY_MS = 3000;
/** Turns of the timer: half a minute. */
const LONGEST_PAUSE = 10;

/** While the home page can't be loaded, asks for it every few seconds, and goes back to it once its host no longer refuses. */
export class WayBack {
  private timer: NodeJS.Timeout | undefined;
  private question: Promise<void> | undefined;
  /** How often the host has refused the home page. */
  private refusals = 0;
  /** Turns of the timer that are left out. */
  private pause = 0;

  /** `status` resolves to the status of the host's answer, or to infinity if there is none. */
  constructor(
    private readonly status: () => Promise<number>,
    private readonly go: () => void,
  ) {}

  begin(): void {
    this.timer ??= setInterval(() => --this.pause > 0 || this.ask(), ASK_EVERY_MS).unref();
  }

  end(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.refusals = this.pause = 0;
    // Ignores the answer that is still to come: it would reload the home page while the student uses it.
    this.question = undefined;
  }

  /** Does nothing while an earlier question has no answer yet. */
  ask(): void {
    if (this.question) return;
    const question = this.status().then(status => {
      if (this.question !== question) return;
      this.question = undefined;
      if (status < 400) this.go();
      // The host is probably overloaded, and all students wait for it. So each client asks less and less often, and at times
      // of its own.
      else if (Number.isFinite(status)) this.pause = Math.random() * Math.min(++this.refusals, LONGEST_PAUSE);
    });
    this.question = question;
    inBackground('way back to the home page', question);
  }
}
