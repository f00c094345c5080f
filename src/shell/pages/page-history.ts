/** The engine keeps one history for all frames of a window, so each page keeps its own. */
export class PageHistory {
  private readonly addresses: string[] = [];
  private isGoingBack = false;

  get canGoBack(): boolean {
    return this.addresses.length > 1;
  }

  /** The address to load now. */
  back(): string | undefined {
    if (!this.canGoBack) return undefined;
    this.addresses.pop();
    this.isGoingBack = true;
    return this.addresses.at(-1);
  }

  arrived(url: string): void {
    if (this.isGoingBack) this.addresses.pop();
    this.isGoingBack = false;
    if (this.addresses.at(-1) !== url) this.addresses.push(url);
  }
}
