import { inBackground } from '../base/log/background';

const CHECK_INTERVAL_MS = 3000;
/** Half a minute, because there is a turn every three seconds. */
const MAX_SKIPPED_TURNS = 10;

/** While the home page can't be loaded, asks for it every few seconds, and goes back to it once its host no longer refuses. */
export class WayBack {
  private timer: NodeJS.Timeout | undefined;
  private currentCheck: Promise<void> | undefined;
  /** How often the host has refused the home page. */
  private refusalCount = 0;
  private turnsToSkip = 0;

  /** `getStatus` resolves to the status of the host's answer, or to infinity if there is none. */
  constructor(
    private readonly getStatus: () => Promise<number>,
    private readonly goHome: () => void,
  ) {}

  begin(): void {
    this.timer ??= setInterval(() => --this.turnsToSkip > 0 || this.checkNow(), CHECK_INTERVAL_MS).unref();
  }

  end(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.refusalCount = this.turnsToSkip = 0;
    // Ignores the answer that is still to come: it would reload the home page while the student uses it.
    this.currentCheck = undefined;
  }

  /** Does nothing while an earlier check is still under way. */
  checkNow(): void {
    if (this.currentCheck) return;
    const check = this.getStatus().then(status => {
      if (this.currentCheck !== check) return;
      this.currentCheck = undefined;
      if (status < 400) this.goHome();
      // The host is probably overloaded, and all students wait for it. So each client asks less and less often, and at times
      // of its own.
      else if (Number.isFinite(status))
        this.turnsToSkip = Math.random() * Math.min(++this.refusalCount, MAX_SKIPPED_TURNS);
    });
    this.currentCheck = check;
    inBackground('way back to the home page', check);
  }
}
