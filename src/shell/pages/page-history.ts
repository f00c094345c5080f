/** The engine keeps one history for all frames of a window, so each page keeps its own. */
export class PageHistory {
  private readonly addresses: string[] = [];
  private replacesCurrent = false;

  get canGoBack(): boolean {
    return this.addresses.length > 1;
  }

  /** The address to load now. */
  back(steps: number): string | undefined {
    if (this.addresses.length <= steps) return undefined;
    this.addresses.length -= steps;
    this.replacesCurrent = true;
    return this.addresses.at(-1);
  }

  /** The next address takes the place of the current one. */
  replaceCurrent(): void {
    this.replacesCurrent = true;
  }

  /** By default a document has arrived: one with the same address is the old one, loaded again. */
  arrived(url: string, replaces = this.replacesCurrent || url === this.addresses.at(-1)): void {
    if (replaces) this.addresses.pop();
    this.replacesCurrent = false;
    this.addresses.push(url);
  }
}
