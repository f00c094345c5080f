/** Follows one event through this package: seen, composed, matched, sent. Testers see where it has stopped. */
export class Trail {
  private step = 1;

  /** Without a `gid` only the first step is reported, because the event happened before the tester's run. */
  constructor(
    readonly gid: string,
    private readonly reportStep: (step: number) => void,
  ) {
    reportStep(this.step);
  }

  next(): void {
    if (this.gid) this.reportStep(++this.step);
  }
}
