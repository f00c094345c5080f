import type { ShellPage } from '../pages/page';
import type { Rectangle, Size, View } from '../types';

type AutoResize = Parameters<View['setAutoResize']>[0];

interface SizedWindow {
  getContentSize(): Size;
}

export interface ViewOwner {
  onViewChanged(view: ShellView): void;
  destroyView(view: ShellView): void;
}

export class ShellView implements View {
  private bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  private autoResize: AutoResize = {};
  /**
   * Bounds of the view and size of the window from which all changes are calculated, so that rounding errors don't
   * add up.
   */
  private anchor: { bounds: Rectangle; windowSize: Size } | null = null;
  /** The window that the view was removed from, and that window's size when the view's bounds were last set. */
  private absence: { window: SizedWindow; size: Size } | null = null;
  private isShown = true;
  isClickThrough = false;
  isOnTop = false;
  fillsWindow = false;
  backgroundColor: string;

  constructor(
    readonly page: ShellPage,
    isTransparent: boolean,
    private readonly owner: ViewOwner,
  ) {
    this.backgroundColor = isTransparent ? 'transparent' : 'white';
  }

  get id(): number {
    return this.page.id;
  }

  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    this.anchor = null;
    if (this.absence) this.absence.size = this.absence.window.getContentSize();
    this.bounds = { x, y, width, height };
    this.owner.onViewChanged(this);
  }

  getBounds(): Rectangle {
    return { ...this.bounds };
  }

  setAutoResize(options: AutoResize): void {
    this.autoResize = { ...options };
  }

  fillWindow(): void {
    this.fillsWindow = true;
    this.setAutoResize({ width: true, height: true });
    this.owner.onViewChanged(this);
  }

  /** Called when its window's content has another size. */
  onWindowResized(before: Size, after: Size): void {
    this.anchor ??= { bounds: this.bounds, windowSize: before };
    const nextBounds = resizeBounds(this.anchor.bounds, this.autoResize, this.anchor.windowSize, after);
    if (JSON.stringify(nextBounds) === JSON.stringify(this.bounds)) return;
    this.bounds = nextBounds;
    this.owner.onViewChanged(this);
  }

  onRemovedFrom(window: SizedWindow): void {
    this.absence = { window, size: window.getContentSize() };
  }

  /** Catches up with the changes of the window's size since the view was removed from it. */
  onAddedTo(window: SizedWindow): void {
    const { absence } = this;
    this.absence = null;
    if (absence?.window === window) this.onWindowResized(absence.size, window.getContentSize());
  }

  setVisible(isVisible: boolean): void {
    this.isShown = isVisible;
    this.owner.onViewChanged(this);
  }

  isVisible(): boolean {
    return this.isShown;
  }

  setClickThrough(isClickThrough: boolean): void {
    this.isClickThrough = isClickThrough;
    this.owner.onViewChanged(this);
  }

  stayOnTop(): void {
    this.isOnTop = true;
  }

  setBackgroundColor(color: string): void {
    this.backgroundColor = color;
    this.owner.onViewChanged(this);
  }

  destroy(): void {
    if (!this.isDestroyed) this.owner.destroyView(this);
  }
}

/**
 * A view's new bounds: in proportion to the window where `autoResize` says so, otherwise changed by as much as the
 * window.
 */
export function resizeBounds(
  bounds: Rectangle,
  autoResize: AutoResize,
  before: Size,
  after: Size,
): Rectangle {
  let { x, y, width, height } = bounds;
  if (autoResize.horizontal && before.width > 0) {
    x = Math.round((x * after.width) / before.width);
    width = Math.round((width * after.width) / before.width);
  } else if (autoResize.width) width = Math.max(0, width + after.width - before.width);
  if (autoResize.vertical && before.height > 0) {
    y = Math.round((y * after.height) / before.height);
    height = Math.round((height * after.height) / before.height);
  } else if (autoResize.height) height = Math.max(0, height + after.height - before.height);
  return { x, y, width, height };
}
