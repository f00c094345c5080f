import { processSiteOf } from '../network/process-site';
import type { ShellPage } from '../pages/page';
import { within } from '../tools/time-limit';

/** How long the end of a closed page is awaited. The page may be busy or hang. */
export const LEAVING_LIMIT_MS = 500;

/** Closed pages that may still be saving what the student has done. */
export class LeavingPages {
  /** `whenRemoved` settles when the page's frame is removed, `whenGone` when its last document has gone, too. */
  private readonly pages = new Map<ShellPage, { whenRemoved: Promise<void>; whenGone: Promise<unknown> }>();

  constructor(private readonly removeFrame: (page: ShellPage) => void) {}

  /** A page that doesn't respond for `busyLimitMs` hangs. */
  add(page: ShellPage, busyLimitMs: number): void {
    const whenUnloaded = page.whenUnloaded();
    const whenRemoved = this.removeOnceResponsive(page, busyLimitMs);
    const whenGone = whenRemoved
      .then(() => within(whenUnloaded, LEAVING_LIMIT_MS))
      .finally(() => this.pages.delete(page));
    this.pages.set(page, { whenRemoved, whenGone });
  }

  /**
   * Removes the frame of a closed page once the page has responded. A page that hangs blocks all pages that share its
   * process or join it later, and without the frame that process could no longer be ended.
   */
  private async removeOnceResponsive(page: ShellPage, busyLimitMs: number): Promise<void> {
    page.endDialogs();
    page.forbidDialogs();
    if (await page.hangs(busyLimitMs)) await page.endProcess();
    this.removeFrame(page);
  }

  /** Settles when the pages that are closed by now have gone. */
  async whenGone(): Promise<void> {
    await Promise.all([...this.pages.values()].map(({ whenGone }) => whenGone));
  }

  /** Settles when no closed page that may hang is left in the process that will show this address. */
  async whenProcessFree(url: string): Promise<void> {
    const site = processSiteOf(url);
    const neighbours = [...this.pages].filter(([page]) => processSiteOf(page.url) === site);
    await Promise.all(neighbours.map(([, { whenRemoved }]) => whenRemoved));
  }
}
