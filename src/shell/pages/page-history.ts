/** As many as a browser keeps. A page can add more without end. */
const MAX_ADDRESSES = 50;

/** The engine keeps one history for all frames of a window, so each page keeps its own. */
export class PageHistory {
  private readonly addresses: string[] = [];
  /** Whether the next document takes the place of this one. */
  shouldReplace = false;

  get length(): number {
    return this.addresses.length;
  }

  /** Takes steps back in this record only. Returns the address that is left, which the caller has to load. */
  stepBack(steps: number): string | undefined {
    if (this.addresses.length <= steps) return undefined;
    this.addresses.length -= steps;
    this.shouldReplace = true;
    return this.addresses.at(-1);
  }

  /**
   * Adds an address, or replaces the last one. Without `isReplacement`, it is the address of a new document. If the last
   * address is the same, that document was only loaded again.
   */
  add(url: string, isReplacement = this.shouldReplace || url === this.addresses.at(-1)): void {
    if (isReplacement) this.addresses.pop();
    this.shouldReplace = false;
    this.addresses.push(url);
    if (this.addresses.length > MAX_ADDRESSES) this.addresses.shift();
  }
}
