import type { ShellPage } from '../pages/page';
import { inBackground } from '../tools/in-background';
import type { Rectangle } from '../types';
import type { Placement } from './host-page';
import type { ShellView } from './view';
import type { ShellWindow, WindowOwner } from './window';

/** The pages in a window: its own one, the views over it from the lowest to the highest, and where each of them lies. */
export class WindowViews {
  private stackedViews: ShellView[] = [];
  /** The views below a page that fills the screen. Dialogs lie above it, and all that comes or is raised later. */
  private coveredViews = new Set<ShellView>();
  /** What the host page was told last of each page, as text. */
  private lastPlacements = new WeakMap<ShellPage, string>();
  /** Pages that have had the keyboard, the latest last. */
  private keyboardHistory: ShellPage[] = [];
  private whenLastTaken: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly window: ShellWindow,
    private readonly owner: Pick<WindowOwner, 'findSeat' | 'seatView' | 'parkView'>,
  ) {}

  get views(): readonly ShellView[] {
    return this.stackedViews;
  }

  /** Puts the view above the others, but for those that stay on top. */
  add(view: ShellView): void {
    view.page.checkAlive();
    this.coveredViews.delete(view);
    const stack = [...this.stackedViews.filter(other => other !== view), view];
    this.stackedViews = [
      ...stack.filter(({ isOnTop }) => !isOnTop),
      ...stack.filter(({ isOnTop }) => isOnTop),
    ];
    view.onAddedTo(this.window);
    this.owner.seatView(view, this.window);
    this.arrange();
  }

  /** False when the view isn't here. */
  remove(view: ShellView): boolean {
    if (!this.stackedViews.includes(view)) return false;
    this.stackedViews = this.stackedViews.filter(other => other !== view);
    view.onRemovedFrom(this.window);
    this.owner.parkView(view);
    return true;
  }

  removeAll(): void {
    for (const view of this.stackedViews) this.remove(view);
  }

  /** Whether a page fills the screen. */
  get hasFullScreenPage(): boolean {
    return [this.window, ...this.stackedViews].some(({ page }) => page.isFullScreen);
  }

  /** Called when a page has begun to fill the screen, or is done with that. */
  onFullScreenChanged({ isFullScreen }: ShellPage): void {
    const others = this.stackedViews.filter(({ page, isOnTop }) => !page.isFullScreen && !isOnTop);
    if (isFullScreen) this.coveredViews = new Set(others);
    this.arrange();
  }

  /**
   * Tells the host page what has changed about where the pages lie, the highest first: a new view that belongs below
   * another is at no moment above it, where it would be seen and catch a click.
   */
  arrange(): void {
    const ownPlacement = {
      bounds: null,
      isVisible: true,
      isClickThrough: false,
      backgroundColor: 'transparent',
    };
    const { page } = this.window;
    this.place(page, { ...ownPlacement, level: 0, zoomFactor: page.zoomFactor });
    for (const view of this.stackedViews.toReversed()) this.place(view.page, this.placementOf(view));
    const unseenViews = this.stackedViews.filter(view => !isSeen(view));
    // A page that fills the screen would stay in sight.
    for (const { page } of unseenViews) page.leaveFullScreen();
    if (unseenViews.some(({ page }) => page.isFocused())) this.passKeyboardOn();
  }

  /** Places all pages again after the window's host page has started anew and forgotten them. */
  placeAnew(): void {
    this.lastPlacements = new WeakMap();
    this.arrange();
  }

  noteKeyboard(page: ShellPage): void {
    this.keyboardHistory = [
      ...this.keyboardHistory.filter(other => other !== page && !other.isDestroyed),
      page,
    ];
  }

  /** Gives the keyboard to the page that had it before. Otherwise keys would go nowhere until the next click. */
  passKeyboardOn(): void {
    const ownPage = this.window.page;
    const seenPages = [ownPage, ...this.stackedViews.filter(isSeen).map(({ page }) => page)];
    const nextPage =
      this.keyboardHistory.findLast(page => !page.isFocused() && seenPages.includes(page)) ?? ownPage;
    nextPage.focus();
  }

  private placementOf(view: ShellView): Placement {
    const { isFullScreen } = view.page;
    const isAbove = this.hasFullScreenPage && !this.coveredViews.has(view);
    return {
      bounds: isFullScreen || view.fillsWindow ? null : view.getBounds(),
      level: this.stackedViews.indexOf(view) + 1 + (isAbove ? this.stackedViews.length : 0),
      isVisible: view.isVisible(),
      isClickThrough: view.isClickThrough || !view.isVisible(),
      backgroundColor: view.backgroundColor,
      zoomFactor: view.page.zoomFactor,
    };
  }

  private place(page: ShellPage, placement: Placement): void {
    const placementText = JSON.stringify(placement);
    if (this.lastPlacements.get(page) === placementText) return;
    this.lastPlacements.set(page, placementText);
    const isOutdated = () => (this.lastPlacements.get(page) ?? placementText) !== placementText;
    inBackground(this.placeNow(page, placement, isOutdated));
  }

  private async placeNow(page: ShellPage, placement: Placement, isOutdated = () => false): Promise<void> {
    page.checkAlive();
    const { host } = await this.owner.findSeat(page);
    if (!isOutdated()) await host.call('place', page.id, placement);
  }

  /** A page whose frame is a new one, or lies elsewhere, has to be placed again. */
  forgetPlace(page: ShellPage): void {
    this.lastPlacements.delete(page);
  }

  /** Takes one picture after the other: some hide views for a moment. */
  takePictureInTurn<T>(take: () => Promise<T>): Promise<T> {
    const whenTaken = this.whenLastTaken.catch(() => {}).then(take);
    this.whenLastTaken = whenTaken;
    return whenTaken;
  }

  /** Runs `work` with the page's area while the views above are transparent. They still get their clicks. */
  withoutViewsAbove<T>(page: ShellPage, work: (area: Rectangle) => Promise<T>): Promise<T> {
    return this.takePictureInTurn(async () => {
      const index = this.stackedViews.findIndex(view => view.page === page);
      const area = this.stackedViews[index]?.getBounds() ?? { x: 0, y: 0, ...this.window.getContentSize() };
      const viewsAbove = this.stackedViews.slice(index + 1).filter(view => view.isVisible());
      const placeViewsAbove = (changes: Partial<Placement>) => {
        // Views that have left meanwhile stay away.
        const views = viewsAbove.filter(view => this.stackedViews.includes(view));
        return Promise.all(
          views.map(view => this.placeNow(view.page, { ...this.placementOf(view), ...changes })),
        );
      };
      try {
        await placeViewsAbove({ isVisible: false });
        return await work(area);
      } finally {
        await placeViewsAbove({});
      }
    });
  }
}

function isSeen(view: ShellView): boolean {
  const { width, height } = view.getBounds();
  return view.isVisible() && width > 0 && height > 0;
}
