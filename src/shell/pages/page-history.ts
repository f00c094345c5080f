import type { HistoryStep } from '../in-page/own-history';
import { addressMap } from '../network/address-map';
import { inBackground } from '../tools/in-background';
import type { ShellPage } from './page';

/** As many as a browser keeps. A page can add more without end. */
const MAX_ADDRESSES = 50;

/** The engine keeps one history for all frames of a window, so each page keeps its own, and goes back in it by itself. */
export class PageHistory {
  private readonly addresses: string[] = [];
  /** Whether the next document takes the place of this one. */
  shouldReplace = false;
  /** Whether the page is on its way back to an earlier document. */
  private isGoingBack = false;

  constructor(private readonly page: ShellPage) {}

  get canGoBack(): boolean {
    return this.addresses.length > 1;
  }

  goBack(steps = 1): void {
    const url = this.stepBack(steps);
    if (url === undefined) return;
    const isSameDocument = url.includes('#') && url.split('#', 1)[0] === this.page.url.split('#', 1)[0];
    if (isSameDocument) {
      // A load would add a step to the document's own history, and the next step back would lead to where this one began.
      const code = `location.replace(${JSON.stringify(addressMap.toEngine(url))})`;
      inBackground(this.page.executeJavaScript(code));
      return;
    }
    const finish = () => {
      this.isGoingBack = false;
    };
    this.isGoingBack = true;
    this.page.loadURL(url).then(finish, finish);
  }

  /** Takes steps back in this record only. Returns the address to which they lead. */
  private stepBack(steps: number): string | undefined {
    if (this.addresses.length <= steps) return undefined;
    this.addresses.length -= steps;
    this.shouldReplace = true;
    return this.addresses.at(-1);
  }

  /** What the page's scripts did to its history. */
  handleStep(step: HistoryStep): void {
    if (step.is === 'leaving') this.shouldReplace = step.replaces;
    // A double-click on "back" leads one page back. What a page adds to its history as it leaves doesn't count.
    else if (this.isGoingBack) return;
    else if (step.is !== 'back') this.add(addressMap.fromEngine(step.url), step.is === 'replaced');
    else if (step.leaves) this.goBack(step.steps);
    else this.stepBack(step.steps);
  }

  /** If the last address is the same, the document was only loaded again. */
  handleDocument(url: string): void {
    this.isGoingBack = false;
    this.add(url, this.shouldReplace || url === this.addresses.at(-1));
  }

  private add(url: string, isReplacement: boolean): void {
    if (isReplacement) this.addresses.pop();
    this.shouldReplace = false;
    this.addresses.push(url);
    if (this.addresses.length > MAX_ADDRESSES) this.addresses.shift();
    this.sendLength();
  }

  /**
   * The engine counts the steps of all pages in the window, and a page may close itself if it has none behind it. Scripts
   * that the document loads see the right number, because their requests pass the shell. An inline script may run before the
   * number arrives.
   */
  private sendLength(): void {
    const { length } = this.addresses;
    const expression = `Reflect.defineProperty(History.prototype, 'length', { get: () => ${length} })`;
    this.page.session?.send('Runtime.evaluate', { expression }).catch(() => {});
  }
}
