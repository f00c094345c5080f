import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Events, type Unsubscribe } from '../../vocabulary/emitter';
import { PRODUCT_NAME } from '../engine/product';
import type { ShellPage } from '../pages/page';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type { Picture, Point, Rectangle, Size, View, Window, WindowEvents, WindowOptions } from '../types';
import { clampPixels, clampSize, isInReach, isSameRectangle, type SizeLimits, smallerOf } from './geometry';
import type { Host, WindowMode } from './host';
import type { HostCalls, HostNews } from './host-page';
import type { NativeWindow } from './native-window';
import { PreventableEnd } from './preventable-end';
import type { Seat } from './seating';
import type { ShellView } from './view';
import { WindowModes } from './window-modes';
import { type ObservedWindow, WindowPlacer } from './window-placer';
import { WindowViews } from './window-views';

export interface WindowOwner {
  findSeat(page: ShellPage): Promise<Seat>;
  /** The page moves into this window's frame; nothing happens when it is there already. */
  seatView(view: ShellView, window: ShellWindow): void;
  parkView(view: ShellView): void;
  capture(window: ShellWindow): Promise<Picture>;
  focused(): Window | null;
  setFocused(window: ShellWindow, isFocused: boolean): void;
  onWindowEnded(window: ShellWindow): void;
  readonly isHeadless: boolean;
}

/** How long a closing window waits for work that listeners of `close` have asked it to wait for. */
const CLOSE_LIMIT_MS = 1000;
/** How long a window that is to be shown waits for its page's first picture. */
const PICTURE_LIMIT_MS = 2000;
/** The engine itself holds a picture no longer than this. */
const HOLD_LIMIT_MS = 4000;
/** The next page waits no longer than this for the picture to be held, because the window may be busy. */
const HOLD_START_LIMIT_MS = 200;
const NEXT_PICTURE_SCRIPT = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))';
const DEFAULT_SIZE = { width: 800, height: 600 };
/** Where a window is placed before its screen is known. */
const FIRST_SCREEN = { x: 0, y: 0, width: 1280, height: 800 };

export class ShellWindow extends Events<WindowEvents> implements Window {
  isDestroyed = false;
  private title: string;
  private backgroundColor: string;
  /** Path of a picture. */
  private readonly iconPath: string;
  /** What the client has asked for last. The pages of a new window count as visible, so that they get ready. */
  private visibility: 'new' | 'shown' | 'hidden';
  /** Set from the first `show` until the page has drawn something. Meanwhile the window stays out of sight. */
  private whenRevealed: Promise<void> | null = null;
  /** Settled when the window has the place that was asked for, or the middle of its screen. */
  private readonly whenSettled: Promise<void>;
  private readonly modes: WindowModes;
  private whenShowable: (() => Promise<unknown>) | undefined;
  private bounds: Rectangle;
  /** Bounds outside full screen: where the window goes back to. */
  private normalBounds: Rectangle;
  private limits: SizeLimits;
  /** The part of its screen that panels leave free. */
  screen: Rectangle | undefined;
  /** The window's screen when it last was neither maximised nor full screen. */
  private lastScreen: Rectangle | undefined;
  private contentSize: Size;
  private isClosing = false;
  private isResizable: boolean;
  private isMovable: boolean;
  /** The point of the window that the user is dragging it by. */
  private grip: Point = { x: 0, y: 0 };
  private readonly subscriptions: Unsubscribe[] = [];
  private readonly followedPages = new WeakSet<ShellPage>();
  private readonly placer: WindowPlacer;
  readonly stack: WindowViews;
  private native: NativeWindow | null = null;

  constructor(
    readonly page: ShellPage,
    readonly host: Promise<Host>,
    options: WindowOptions,
    /** The screen at which the student is looking. */
    screen: Rectangle | undefined,
    private readonly owner: WindowOwner,
  ) {
    super();
    this.stack = new WindowViews(this, owner);
    const { minWidth = 0, minHeight = 0 } = options;
    this.limits = { min: { width: minWidth, height: minHeight }, max: { width: 0, height: 0 } };
    const size = clampSize({ ...DEFAULT_SIZE, ...pickDefined(options, ['width', 'height']) }, this.limits);
    this.screen = screen;
    this.normalBounds = clampPlace({
      ...centeredPlace(screen ?? FIRST_SCREEN, size),
      ...pickDefined(options, ['x', 'y']),
      ...size,
    });
    this.bounds = this.normalBounds;
    this.contentSize = size;
    this.visibility = (options.show ?? true) ? 'shown' : 'new';
    this.isResizable = options.resizable ?? true;
    this.isMovable = options.movable ?? true;
    this.title = options.title ?? PRODUCT_NAME;
    this.backgroundColor = options.backgroundColor ?? (options.transparent ? 'transparent' : 'white');
    this.iconPath = options.icon ?? '';
    this.modes = new WindowModes(options.fullscreen ? 'fullscreen' : 'normal');
    const hasPlace = options.x !== undefined || options.y !== undefined;
    const initialScreen = hasPlace ? undefined : screen;
    this.placer = new WindowPlacer(host, options.frame === false, owner.isHeadless, initialScreen);
    inBackground(host.then(openedHost => this.enterHost(openedHost, options)));
    if (this.visibility === 'shown') this.beginReveal();
    // A visible window without a given place is placed later, when its screen is known, so that it doesn't jump.
    if (hasPlace || this.visibility === 'new') this.place();
    this.whenSettled = this.settleOnScreen(hasPlace);
    inBackground(this.whenSettled);
    this.forwardPageEvents();
    this.followFocus(this.page);
  }

  get id(): number {
    return this.page.id;
  }

  private enterHost(host: Host, options: WindowOptions): void {
    if (this.isDestroyed) return;
    this.subscriptions.push(
      host.on('news', news => this.onNews(news)),
      host.dialogs.on('close-wanted', () => this.closeForUser()),
      host.on('crashed', () => this.sendAppearance()),
      host.on('closed', () => this.onClosedByBrowser(host)),
    );
    this.sendAppearance();
    inBackground(host.native.setFrame(options.frame ?? true));
    inBackground(host.native.removeBackground());
    this.native = host.native;
    // The engine's window may have served another one before.
    this.setSkipTaskbar(options.skipTaskbar ?? false);
  }

  /** Tells the host page the window's title, icon and background. A host page that starts again has forgotten them. */
  private sendAppearance(): void {
    this.call('setTitle', this.title);
    if (this.iconPath) this.sendIcon(this.iconPath);
    this.call('setBackground', this.backgroundColor);
    this.sendVisibility();
  }

  private sendVisibility(): void {
    inBackground(this.host.then(host => host.dialogs.setOnScreen(this.visibility === 'shown')));
    this.call('setSeen', this.visibility !== 'hidden');
  }

  private forwardPageEvents(): void {
    const events = [
      'unresponsive',
      'responsive',
      'enter-html-full-screen',
      'leave-html-full-screen',
    ] as const;
    for (const event of events) this.page.on(event, () => this.emit(event));
  }

  /**
   * Listens to the focus events of a page in the window. While that page has the focus, the engine tells only the
   * page that the whole window loses it.
   */
  private followFocus(page: ShellPage): void {
    if (this.followedPages.has(page)) return;
    this.followedPages.add(page);
    page.on('focus', () => {
      // The page's own event counts. The host page may report the window's focus later.
      this.updateFocus(true);
      this.stack.noteKeyboard(page);
    });
    page.on('blur', () => inBackground(this.readFocus()));
  }

  /** Asks the engine whether the window has the focus. */
  async readFocus(): Promise<void> {
    if (this.isDestroyed) return;
    const { session } = await this.host;
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.hasFocus()' });
    // For a moment, the engine still says so of the window that has just lost the focus to another one.
    if (result.value && this.owner.focused()) return;
    this.updateFocus(result.value);
  }

  /** A window that isn't visible yet doesn't count as focused, whatever the engine says. */
  private updateFocus(hasFocus: boolean): void {
    this.owner.setFocused(this, hasFocus && this.isVisible());
  }

  private call<K extends keyof HostCalls>(name: K, ...args: Parameters<HostCalls[K]>): void {
    inBackground(this.host.then(host => host.call(name, ...args)));
  }

  // --- state

  private place(): void {
    // The engine's window may serve another one by now.
    if (this.isDestroyed) return;
    const { normalBounds: bounds, isExpanded } = this;
    const hiddenMode = this.visibility === 'new' || this.whenRevealed ? 'unseen' : 'hidden';
    this.placer.setGoal({
      bounds,
      mode: this.isInSight ? this.modes.current : hiddenMode,
      isExpanded,
    });
  }

  private get isInSight(): boolean {
    return this.visibility === 'shown' && !this.whenRevealed;
  }

  /** An empty window would flash: it comes into sight with its page's first picture. */
  private beginReveal(): void {
    if (!this.owner.isHeadless) this.whenRevealed = this.reveal();
  }

  private async reveal(): Promise<void> {
    const { page } = this;
    // The code that opens a window loads its page in the same turn.
    await nextTurn();
    const whenDrawn = page.url ? page.whenFirstPictureDrawn.then(() => true) : undefined;
    // The time limit begins only now: on a weak computer the browser may need longer than that to open the window.
    await this.whenSettled.catch(() => {});
    const hasPicture = whenDrawn && (await within(whenDrawn, PICTURE_LIMIT_MS));
    if (!hasPicture) await within(this.whenBackgroundDrawn(), PICTURE_LIMIT_MS).catch(() => {});
    this.whenRevealed = null;
    this.place();
  }

  /**
   * Waits until the window's background is drawn. It is black or white until it has been drawn in the window's size.
   */
  private async whenBackgroundDrawn(): Promise<void> {
    await this.placer.whenDone();
    const { session } = await this.host;
    await session.send('Runtime.evaluate', { expression: NEXT_PICTURE_SCRIPT, awaitPromise: true });
  }

  private setShown(isShown: boolean): void {
    if (isShown === (this.visibility === 'shown') || this.isDestroyed) return;
    if (this.visibility === 'new') this.beginReveal();
    this.visibility = isShown ? 'shown' : 'hidden';
    this.sendVisibility();
    if (!this.whenRevealed) this.place();
    this.announce(isShown ? 'show' : 'hide');
  }

  /** Listeners run after the call that changed the window, as they do when its user changes it. */
  announce(event: Exclude<keyof WindowEvents, 'close' | 'close-wanted'>): void {
    queueMicrotask(() => this.emit(event));
  }

  private setMode(mode: WindowMode, requester: 'client' | 'page' = 'client'): void {
    if (mode === this.modes.current || this.isDestroyed) return;
    this.enterMode(mode, requester);
    this.place();
    if (mode === 'normal') this.applyBoundsAtOnce(this.normalBounds);
  }

  private enterMode(mode: WindowMode, requester: 'client' | 'page'): void {
    const wasMinimized = this.isMinimized();
    for (const event of this.modes.enter(mode, requester)) this.announce(event);
    // The film that has filled the screen may have ended meanwhile.
    if (wasMinimized) this.endPageFullScreen();
  }

  /** Maximised or full screen, also while it is minimised. */
  private get isExpanded(): boolean {
    return this.modes.unminimized !== 'normal';
  }

  /** What the window's user or its system has done. */
  private onNews(news: HostNews): void {
    if (news.is === 'focus') this.updateFocus(news.on);
    if (news.is !== 'changed') return;
    // Before the window is in sight, it may lie beyond all screens, and the engine reports the nearest one.
    if (this.isInSight) this.screen = news.screen;
    inBackground(this.placer.observe(news).then(observed => observed && this.applyObserved(observed)));
  }

  private applyObserved({ mode, contentSize, bounds }: ObservedWindow): void {
    if (this.isDestroyed || !this.isInSight) return;
    const mustFillScreen = this.isMinimized() && this.modes.unminimized === 'fullscreen';
    // The engine had to leave full screen to minimise the window, but the student gets it back as it was.
    if (mustFillScreen && (mode === 'normal' || mode === 'maximized')) {
      this.restore();
      return;
    }
    // Full screen that the client hasn't asked for comes from a page.
    this.enterMode(mode, 'page');
    this.setContentSize(contentSize);
    if (mode === 'normal') this.applyNormalBounds(bounds);
    else if (mode !== 'minimized') this.updateBounds(bounds);
  }

  /** The engine doesn't know the window's size limits, so a size beyond them is corrected afterwards. */
  private applyNormalBounds(bounds: Rectangle): void {
    const { width, height } = this.isResizable ? clampSize(bounds, this.limitsOnScreen) : this.normalBounds;
    this.normalBounds = { ...bounds, width, height };
    if (width !== bounds.width || height !== bounds.height) this.place();
    this.updateBounds(this.normalBounds);
    const { screen, lastScreen } = this;
    this.lastScreen = screen;
    // On the same screen it is the user who has pushed the window aside.
    if (!screen || (lastScreen && isSameRectangle(screen, lastScreen))) return;
    if (!isInReach(this.normalBounds, screen)) inBackground(this.bringBack());
  }

  /** Puts a window that is on no screen into the middle of the main one: its own may have been unplugged in class. */
  private async bringBack(): Promise<void> {
    const screens = await this.placer.readScreens();
    if (!screens.some(screen => isInReach(this.normalBounds, screen))) this.centerIn(screens[0]!);
  }

  /** Applies bounds that the client has set, and lays out the views, before the engine has answered. */
  private applyBoundsAtOnce(bounds: Rectangle): void {
    const { width, height } = this.contentSize;
    this.setContentSize({
      width: width + bounds.width - this.bounds.width,
      height: height + bounds.height - this.bounds.height,
    });
    this.updateBounds(bounds);
  }

  private updateBounds(bounds: Rectangle): void {
    const { x, y, width, height } = this.bounds;
    this.bounds = bounds;
    if (bounds.width !== width || bounds.height !== height) this.announce('resize');
    if (bounds.x !== x || bounds.y !== y) this.announce('move');
  }

  private setContentSize(size: Size): void {
    const previousSize = this.contentSize;
    if (previousSize.width === size.width && previousSize.height === size.height) return;
    this.contentSize = size;
    for (const view of this.stack.views) view.onWindowResized(previousSize, size);
  }

  // --- showing

  show(): void {
    this.setShown(true);
    if (this.isMinimized()) this.restore();
    this.focus();
  }

  async whenShown(): Promise<void> {
    await this.whenRevealed;
    await this.placer.whenDone();
  }

  hide(): void {
    this.setShown(false);
    this.owner.setFocused(this, false);
  }

  isVisible(): boolean {
    return this.visibility === 'shown' && !this.isDestroyed;
  }

  focus(): void {
    if (!this.isVisible()) return;
    this.owner.setFocused(this, true);
    inBackground(this.host.then(host => host.session.send('Page.bringToFront')));
  }

  isFocused(): boolean {
    return this.owner.focused() === this;
  }

  // --- closing

  /** Closes the window as the cross in its title bar does. */
  closeForUser(): void {
    // The client may ask the user first. A page that fills the screen would cover the question.
    for (const { page } of [this, ...this.stack.views]) page.leaveFullScreen();
    const event = new PreventableEnd();
    this.emit('close-wanted', event);
    if (!event.isPrevented) this.close();
  }

  close(): void {
    if (this.isClosing || this.isDestroyed) return;
    this.isClosing = true;
    const event = new PreventableEnd();
    this.emit('close', event);
    const finish = () => {
      this.isClosing = false;
      if (!event.isPrevented) this.destroy();
    };
    if (event.hasWork) inBackground(event.whenWorkDone(CLOSE_LIMIT_MS).then(finish));
    else finish();
  }

  destroy(): void {
    if (!this.isDestroyed) this.end();
  }

  /**
   * The user can close a window while a dialog is open, and then the browser asks nobody. If the browser itself has
   * gone, the user hasn't closed anything.
   */
  private onClosedByBrowser(host: Host): void {
    if (!this.isClosing && !host.isBrowserGone) this.emit('close', new PreventableEnd());
    this.end();
  }

  /** Settles when the engine's window is free for another one. */
  releaseHost(): Promise<void> {
    return this.placer.end();
  }

  private end(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.stack.removeAll();
    this.owner.onWindowEnded(this);
    this.emit('closed');
    this.removeAll();
  }

  // --- mode

  minimize(): void {
    this.setMode('minimized');
  }

  isMinimized(): boolean {
    return this.modes.current === 'minimized';
  }

  /** Has no effect in full screen. */
  maximize(): void {
    if (!this.isFullScreen()) this.setMode('maximized');
  }

  unmaximize(): void {
    if (this.modes.current === 'maximized') this.setMode('normal');
  }

  isMaximized(): boolean {
    return this.modes.unminimized === 'maximized';
  }

  restore(): void {
    this.setMode(this.modes.restoredMode);
  }

  setFullScreen(isFullScreen: boolean): void {
    if (isFullScreen !== this.isFullScreen())
      this.setMode(isFullScreen ? 'fullscreen' : this.modes.restoredMode);
  }

  /**
   * Fills the screen with the window while a page asks for it. A window that the client itself has made full screen
   * stays so afterwards.
   */
  fillScreenFor(page: ShellPage): void {
    this.stack.onFullScreenChanged(page);
    this.endPageFullScreen();
    if (!page.isFullScreen) return;
    // The page needs the keyboard, so that it receives Esc.
    if (!page.isFocused()) page.focus();
    this.setMode('fullscreen', 'page');
  }

  /** Leaves the full screen that a page has asked for, unless a page still fills the screen. */
  private endPageFullScreen(): void {
    if (this.modes.fullScreenFor === 'page' && !this.stack.hasFullScreenPage) this.setFullScreen(false);
  }

  isFullScreen(): boolean {
    return this.modes.current === 'fullscreen';
  }

  // --- place and size

  /** Centres the window as soon as its screen is known, unless it was given a place or has been moved meanwhile. */
  private async settleOnScreen(hasPlace: boolean): Promise<void> {
    const { x, y } = this.normalBounds;
    try {
      const screen = await this.placer.readScreen();
      this.screen = screen;
      if (hasPlace || this.normalBounds.x !== x || this.normalBounds.y !== y) this.setBounds({});
      else this.centerIn(screen);
    } finally {
      if (!hasPlace) this.place();
    }
  }

  /** On a screen that is smaller than the window's minimum size, the window may be as small as the screen. */
  private get limitsOnScreen(): SizeLimits {
    return { ...this.limits, min: smallerOf(this.limits.min, this.screen ?? this.limits.min) };
  }

  /** Fits a size that the client sets into the window's screen. The user may make the window larger. */
  private fitToScreen(size: Size): Size {
    const clampedSize = clampSize(size, this.limitsOnScreen);
    return smallerOf(clampedSize, this.screen ?? clampedSize);
  }

  center(): void {
    inBackground(this.placer.readScreen().then(screen => this.centerIn(screen)));
  }

  private centerIn(screen: Rectangle): void {
    this.setBounds(centeredPlace(screen, this.fitToScreen(this.normalBounds)));
  }

  /** A maximised window takes these bounds when it is restored. */
  setBounds(change: Partial<Rectangle>): void {
    if (this.isDestroyed) return;
    const bounds = { ...this.normalBounds, ...change };
    const nextBounds = clampPlace({ ...bounds, ...this.fitToScreen(bounds) });
    if (isSameRectangle(nextBounds, this.normalBounds)) return;
    this.normalBounds = nextBounds;
    if (!this.isExpanded) this.applyBoundsAtOnce(this.normalBounds);
    this.place();
  }

  getBounds(): Rectangle {
    return { ...this.bounds };
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  getSize(): Size {
    return { width: this.bounds.width, height: this.bounds.height };
  }

  getContentSize(): Size {
    return { ...this.contentSize };
  }

  getContentBounds(): Rectangle {
    return { ...this.bounds, ...this.contentSize };
  }

  setMinimumSize(width: number, height: number): void {
    this.limits = { ...this.limits, min: { width, height } };
    this.setBounds({});
  }

  setMaximumSize(width: number, height: number): void {
    this.limits = { ...this.limits, max: { width, height } };
    this.setBounds({});
  }

  // --- looks

  setTitle(title: string): void {
    this.title = title;
    this.call('setTitle', title);
  }

  private sendIcon(path: string): void {
    const type = ICON_TYPES[extname(path).toLowerCase()] ?? 'image/png';
    try {
      const url = `data:${type};base64,${readFileSync(path, 'base64')}`;
      this.call('setIcon', url);
      inBackground(this.host.then(host => host.showLargeIcon(url)));
    } catch (error) {
      console.warn(`the icon ${path} cannot be read:`, error);
    }
  }

  setBackgroundColor(color: string): void {
    this.backgroundColor = color;
    this.call('setBackground', color);
  }

  keepPicture(whenShowable: () => Promise<unknown>): void {
    this.whenShowable = whenShowable;
  }

  /** Called before the window's page is replaced. Resolves when the next page may come. */
  async holdPicture(): Promise<void> {
    // Until the picture is released, the engine doesn't report a page's first picture, for which `reveal` waits.
    if (!this.whenShowable || !this.isInSight) return;
    const host = await this.host;
    const whenHeld = host.call('holdPicture').catch(() => {});
    inBackground(within(this.whenShowable(), HOLD_LIMIT_MS).then(() => this.call('releasePicture')));
    await within(whenHeld, HOLD_START_LIMIT_MS);
  }

  setResizable(isResizable: boolean): void {
    this.isResizable = isResizable;
  }

  setMovable(isMovable: boolean): void {
    this.isMovable = isMovable;
  }

  /** The page's drag region is the window's title bar. */
  drag({ phase, x, y }: { phase: string; x: number; y: number }): void {
    if (phase === 'double-click' && this.isResizable)
      this.setMode(this.isMaximized() ? 'normal' : 'maximized');
    if (phase === 'start') this.grip = { x: x - this.bounds.x, y: y - this.bounds.y };
    if (phase !== 'move' || !this.isMovable || this.modes.current !== 'normal') return;
    this.setBounds({ x: x - this.grip.x, y: y - this.grip.y });
  }

  setSkipTaskbar(skipsTaskbar: boolean): void {
    inBackground(this.host.then(({ native }) => native.setSkipTaskbar(skipsTaskbar)));
  }

  getNativeHandle(): Uint8Array {
    return new Uint8Array(new Uint32Array([this.native?.handle ?? 0]).buffer);
  }

  // --- views

  get views(): readonly View[] {
    return this.stack.views;
  }

  addView(view: View): void {
    // While a picture is held, the engine doesn't show a new view.
    this.call('releasePicture');
    this.stack.add(view as ShellView);
    this.followFocus((view as ShellView).page);
  }

  raiseView(view: View): void {
    if (!this.views.includes(view)) throw new Error(`view ${view.id} is not in window ${this.id}`);
    this.addView(view);
  }

  removeView(view: View): void {
    // Else it would cover the whole window when it is shown again.
    (view as ShellView).page.leaveFullScreen();
    if (!this.stack.remove(view as ShellView)) return;
    if (view.page.isFocused()) this.stack.passKeyboardOn();
  }

  capture(): Promise<Picture> {
    return this.stack.takePictureInTurn(() => this.owner.capture(this));
  }
}

const ICON_TYPES: Record<string, string> = {
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
  '.jpg': 'image/jpeg',
};

const centeredPlace = (screen: Rectangle, { width, height }: Size): Point => ({
  x: screen.x + (screen.width - width) / 2,
  y: screen.y + (screen.height - height) / 2,
});

const clampPlace = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: clampPixels(x),
  y: clampPixels(y),
  width,
  height,
});

/** The named members that have a value. */
function pickDefined<T extends object, K extends keyof T>(
  record: T,
  names: K[],
): { [P in K]?: NonNullable<T[P]> } {
  const entries = names.filter(name => record[name] !== undefined).map(name => [name, record[name]]);
  return Object.fromEntries(entries);
}
