import type { ShellPage } from '../pages/page';
import { inBackground } from '../tools/in-background';
import type { Rectangle } from '../types';
import type { Placement } from './host-page';
import type { ShellView } from './view';
import type { ShellWindow, WindowOwner } from './window';

/** The pages in a window: its own one, the views over it from the lowest to the highest, and where each of them lies. */
export class WindowViews {
  private stack: ShellView[] = [];
  /** The views below a page that fills the screen. Dialogs lie above it, and all that comes or is raised later. */
  private covered = new Set<ShellView>();
  /** What the host page was told last of each page, as text. */
  private placed = new WeakMap<ShellPage, string>();
  /** Pages that have had the keyboard, the latest last. */
  private typedIn: ShellPage[] = [];
  private lastPicture: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly window: ShellWindow,
    private readonly owner: Pick<WindowOwner, 'seat' | 'seatView' | 'parkView'>,
  ) {}

  get views(): readonly ShellView[] {
    return this.stack;
  }

  /** Puts the view above the others, but for those that stay on top. */
  add(view: ShellView): void {
    view.page.checkAlive();
    this.covered.delete(view);
    const stack = [...this.stack.filter(other => other !== view), view];
    this.stack = [...stack.filter(({ isOnTop }) => !isOnTop), ...stack.filter(({ isOnTop }) => isOnTop)];
    view.returns(this.window);
    this.owner.seatView(view, this.window);
    this.arrange();
  }

  /** False when the view isn't here. */
  remove(view: ShellView): boolean {
    if (!this.stack.includes(view)) return false;
    this.stack = this.stack.filter(other => other !== view);
    view.leaves(this.window);
    this.owner.parkView(view);
    return true;
  }

  removeAll(): void {
    for (const view of this.stack) this.remove(view);
  }

  /** Whether a page fills the screen. */
  get isFilled(): boolean {
    return [this.window, ...this.stack].some(({ page }) => page.isFullScreen);
  }

  /** Called when a page has begun to fill the screen, or is done with that. */
  pageFills({ isFullScreen }: ShellPage): void {
    const others = this.stack.filter(({ page, isOnTop }) => !page.isFullScreen && !isOnTop);
    if (isFullScreen) this.covered = new Set(others);
    this.arrange();
  }

  /**
   * Tells the host page what has changed about where the pages lie, the highest first: a new view that belongs below
   * another is at no moment above it, where it would be seen and catch a click.
   */
  arrange(): void {
    const own = { bounds: null, visible: true, clickThrough: false, background: 'transparent' };
    const { page } = this.window;
    this.place(page, { ...own, level: 0, zoom: page.zoomFactor });
    for (const view of this.stack.toReversed()) this.place(view.page, this.placementOf(view));
    const unseen = this.stack.filter(view => !isSeen(view));
    // A page that fills the screen would stay in sight.
    for (const { page } of unseen) page.leaveFullScreen();
    if (unseen.some(({ page }) => page.isFocused())) this.passKeyboardOn();
  }

  /** Places all pages again after the window's host page has started anew and forgotten them. */
  placeAnew(): void {
    this.placed = new WeakMap();
    this.arrange();
  }

  noteKeyboard(page: ShellPage): void {
    this.typedIn = [...this.typedIn.filter(other => other !== page && !other.isDestroyed), page];
  }

  /** Gives the keyboard to the page that had it before. Otherwise keys would go nowhere until the next click. */
  passKeyboardOn(): void {
    const own = this.window.page;
    const seen = [own, ...this.stack.filter(isSeen).map(({ page }) => page)];
    const next = this.typedIn.findLast(page => !page.isFocused() && seen.includes(page)) ?? own;
    next.focus();
  }

  private placementOf(view: ShellView): Placement {
    const { isFullScreen } = view.page;
    const isAbove = this.isFilled && !this.covered.has(view);
    return {
      bounds: isFullScreen || view.fillsWindow ? null : view.getBounds(),
      level: this.stack.indexOf(view) + 1 + (isAbove ? this.stack.length : 0),
      visible: view.isVisible(),
      clickThrough: view.clickThrough || !view.isVisible(),
      background: view.background,
      zoom: view.page.zoomFactor,
    };
  }

  private place(page: ShellPage, placement: Placement): void {
    const text = JSON.stringify(placement);
    if (this.placed.get(page) === text) return;
    this.placed.set(page, text);
    const isOutdated = () => (this.placed.get(page) ?? text) !== text;
    inBackground(this.placeNow(page, placement, isOutdated));
  }

  private async placeNow(page: ShellPage, placement: Placement, isOutdated = () => false): Promise<void> {
    page.checkAlive();
    const { host } = await this.owner.seat(page);
    if (!isOutdated()) await host.call('place', page.id, placement);
  }

  /** A page whose frame is a new one, or lies elsewhere, has to be placed again. */
  forgetPlace(page: ShellPage): void {
    this.placed.delete(page);
  }

  /** Takes one picture after the other: some hide views for a moment. */
  inTurn<T>(take: () => Promise<T>): Promise<T> {
    const picture = this.lastPicture.catch(() => {}).then(take);
    this.lastPicture = picture;
    return picture;
  }

  /** Runs `work` with the page's area while the views above are transparent. They still get their clicks. */
  withoutViewsAbove<T>(page: ShellPage, work: (area: Rectangle) => Promise<T>): Promise<T> {
    return this.inTurn(async () => {
      const own = this.stack.findIndex(view => view.page === page);
      const area = this.stack[own]?.getBounds() ?? { x: 0, y: 0, ...this.window.getContentSize() };
      const above = this.stack.slice(own + 1).filter(view => view.isVisible());
      const place = (changes: Partial<Placement>) => {
        // Views that have left meanwhile stay away.
        const views = above.filter(view => this.stack.includes(view));
        return Promise.all(
          views.map(view => this.placeNow(view.page, { ...this.placementOf(view), ...changes })),
        );
      };
      try {
        await place({ visible: false });
        return await work(area);
      } finally {
        await place({});
      }
    });
  }
}

function isSeen(view: ShellView): boolean {
  const { width, height } = view.getBounds();
  return view.isVisible() && width > 0 && height > 0;
}
