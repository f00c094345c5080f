import { inBackground } from '../base/log/background';

const ASK_EVERY_MS = 3000;

/** While the home page can't be had, asks for it again and again, and goes back to it on the first answer. */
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
    // Its answer would load the home page once more, under the student's hands.
    this.question = undefined;
  }

  /** One question at a time: whoever asks meanwhile gets the same answer. */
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
