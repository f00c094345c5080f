import { inBackground } from '../base/log/background';

const ASK_EVERY_MS = 3000;

/** While the home page can't be loaded, asks for it every few seconds, and goes back to it on the first answer. */
export class WayBack {
  private timer: NodeJS.Timeout | undefined;
  private question: Promise<void> | undefined;

  constructor(
    private readonly isOpen: () => Promise<boolean>,
    private readonly go: () => void,
  ) {}

  begin(): void {
    this.timer ??= setInterval(() => this.ask(), ASK_EVERY_MS).unref();
  }

  end(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    // Ignores the answer that is still to come: it would reload the home page while the student uses it.
    this.question = undefined;
  }

  /** Does nothing while an earlier question has no answer yet. */
  ask(): void {
    if (this.question) return;
    const question = this.isOpen().then(isOpen => {
      if (this.question !== question) return;
      this.question = undefined;
      if (isOpen) this.go();
    });
    this.question = question;
    inBackground('way back to the home page', question);
  }
}
