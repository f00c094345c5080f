import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { inBackground } from '../tools/in-background';
import type { Rectangle, Size } from '../types';
import type { Host, WindowMode } from './host';
import type { HostNews } from './host-page';

interface WindowGoal {
  bounds: Rectangle;
  /** "unseen": has not been on the screen yet, and its page has to be drawn before that. */
  mode: WindowMode | 'hidden' | 'unseen';
  /** Maximised or full screen, also while it is minimised or hidden. */
  isExpanded: boolean;
}

export interface ObservedWindow {
  mode: WindowMode;
  bounds: Rectangle;
  contentSize: Size;
}

/** Pixels. If the sizes that engine and page report for a window differ by more, one of the two is out of date. */
const WIDEST_FRAME = 40;
/**
 * Pixels. On a screen that is scaled to 125 % not every number is possible: the engine may report a value that
 * differs by this much from the one it was given.
 */
const ROUNDING_ERROR = 2;
/** A system that takes longer to change a window's state will not do it. */
const SETTLE_LIMIT_MS = 500;
/** A page takes the size of its window within this time. */
const PAGE_RESIZE_MS = 100;
const MAX_RESTORE_ATTEMPTS = 10;
const MAX_MISMATCHES = 10;
/** No screen reaches so far. */
const BEYOND_SCREENS = { x: -10_000, y: -10_000 };
/** After so many reports that don't match, the page isn't just slow, and the window is placed again. */
const MISMATCHES_OF_SLOW_PAGE = 4;

/** Brings the engine's window into the state that the client wants. Of many goals in a row, only the last is carried out. */
export class WindowPlacer {
  /** The latest goal; null before the first one, and after the end. */
  private goal: WindowGoal | null = null;
  private isWorking = false;
  private lastWork: Promise<void> = Promise.resolve();
  /** Whether it has to be checked that the window is back: it was minimised, or its page doesn't take its size. */
  private mustBeChecked = false;
  private fillsScreen = false;
  private hasAppeared = false;
  private lastWorkEndedAt = 0;
  /** How often in a row page and engine did not agree. */
  private mismatchCount = 0;
  /** The engine's own bar and border; a frameless window is reckoned without them. */
  private frame: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

  constructor(
    private readonly whenHostOpen: Promise<Host>,
    private readonly isFrameless: boolean,
    private readonly isHeadless: boolean,
    /**
     * The screen on which the window will appear, by default the main one. Until then the engine can't be asked: it would
     * report the screen on which it has opened the window, or the nearest one to a window beyond all screens.
     */
    private ownScreen?: Rectangle,
  ) {}

  setGoal(goal: WindowGoal): void {
    // A copy, so that `carryOutGoals` also notices the same goal when it is set again.
    this.goal = { ...goal };
    if (this.isWorking) return;
    this.isWorking = true;
    this.lastWork = this.carryOutGoals();
    inBackground(this.lastWork);
  }

  /** Settles when nothing is left to do, also when the engine has refused it. */
  async whenDone(): Promise<void> {
    await this.lastWork.catch(() => {});
  }

  /**
   * Settles when this object neither changes the engine's window any more nor reads its state, so that the next
   * window can use it. No goal may be set afterwards.
   */
  async end(): Promise<void> {
    this.goal = null;
    await this.whenDone();
  }

  private async carryOutGoals(): Promise<void> {
    const host = await this.whenHostOpen;
    let lastGoal: WindowGoal | null = null;
    while (this.goal && this.goal !== lastGoal) {
      lastGoal = this.goal;
      const whenCarriedOut = this.carryOut(host, lastGoal);
      inBackground(whenCarriedOut);
      // If the engine refuses this goal, the next one may still succeed.
      await whenCarriedOut.catch(() => {});
    }
    this.isWorking = false;
    this.lastWorkEndedAt = performance.now();
    inBackground(host.call('reportBounds'));
  }

  private async carryOut(host: Host, goal: WindowGoal): Promise<void> {
    const { bounds, mode, isExpanded } = goal;
    const isOutOfSight = mode === 'hidden' || mode === 'unseen';
    if (host.mode === 'normal' && isExpanded && !isOutOfSight) {
      const whenPrepared = this.prepareToExpand(host, bounds);
      inBackground(whenPrepared);
      // The window is shown even if the engine refuses this.
      await whenPrepared.catch(() => {});
    }
    const canBeHidden = (await host.native.setShown(!isOutOfSight)) || this.isHeadless;
    if (mode === 'unseen' && !canBeHidden) return this.keepBeyondScreens(host, bounds, isExpanded);
    // Where a window cannot be hidden it is minimised instead. One that is minimised already stays so: the engine would
    // put it back on the screen, over the window that takes its place.
    const staysMinimized = !canBeHidden || (mode === 'hidden' && host.mode === 'minimized');
    const nextMode = isOutOfSight ? (staysMinimized ? 'minimized' : 'normal') : mode;
    this.mustBeChecked ||= nextMode === 'minimized' || host.mode === 'minimized';
    await this.bringTo(host, nextMode, bounds);
    if (isOutOfSight && !canBeHidden) host.native.hideMinimized();
    this.hasAppeared ||= !isOutOfSight;
    if (isExpanded && nextMode === 'normal' && !host.native.isShown) await this.fillScreen(host);
    if (this.mustBeChecked && nextMode !== 'minimized') await this.ensureRestored(host, nextMode, goal);
  }

  /**
   * Keeps the window beyond all screens until its first picture is drawn, where windows cannot be hidden. In a
   * minimised window a page draws nothing.
   */
  private async keepBeyondScreens(host: Host, bounds: Rectangle, isExpanded: boolean): Promise<void> {
    const { width, height } = isExpanded ? await this.readScreen() : this.toOuterBounds(bounds);
    this.mustBeChecked ||= host.mode === 'minimized';
    // The window may still be hidden since its last use.
    await host.native.setShown(true);
    await this.setMode(host, 'normal');
    await this.setBounds(host, { ...BEYOND_SCREENS, width, height });
  }

  /**
   * Puts the window in its place first, because it fills the screen on which it lies when it is maximised or full
   * screen.
   */
  private async prepareToExpand(host: Host, bounds: Rectangle): Promise<void> {
    const isOutOfSight = !host.native.isShown;
    if (isOutOfSight && this.fillsScreen) return;
    // A frame may fill the screen already, by the browser's own full screen. A change of the window's place would end that.
    host.mode = (await this.readState(host)).windowState;
    if (host.mode !== 'normal') return;
    // The page has the size of the screen already.
    if (!this.hasAppeared) return this.fillScreen(host);
    await this.setBounds(host, this.toOuterBounds(bounds));
    if (isOutOfSight) await this.fillScreen(host);
  }

  /** Gives a hidden window the size of the screen, so that its page is drawn as large as it will be seen. */
  private async fillScreen(host: Host): Promise<void> {
    await this.setBounds(host, await this.readScreen());
    this.fillsScreen = true;
  }

  private async bringTo(host: Host, mode: WindowMode, bounds: Rectangle): Promise<void> {
    await this.setMode(host, mode);
    if (mode === 'normal') await this.setBounds(host, this.toOuterBounds(bounds));
  }

  /**
   * Checks that a minimised window has come back, and tries again if not. A slow system may minimise the window only
   * after it was told to bring it back. And the page may keep the small size it had while minimised, until the
   * window's size changes again.
   */
  private async ensureRestored(host: Host, mode: WindowMode, goal: WindowGoal): Promise<void> {
    const { bounds } = goal;
    for (let attempt = 0; attempt < MAX_RESTORE_ATTEMPTS; attempt++) {
      await delay(PAGE_RESIZE_MS);
      if (this.goal !== goal) return;
      host.mode = (await this.readState(host)).windowState;
      if (host.mode !== 'minimized') {
        this.mustBeChecked = !(await this.pageFits(host));
        if (!this.mustBeChecked) return;
        await this.bringTo(host, 'normal', { ...bounds, width: bounds.width + 1 });
      }
      await this.bringTo(host, mode, bounds);
    }
    console.warn('a window that was minimised did not come back as it should');
  }

  private async pageFits(host: Host): Promise<boolean> {
    const [{ width }, evaluation] = await Promise.all([
      this.readState(host),
      host.session.send('Runtime.evaluate', { expression: 'innerWidth' }),
    ]);
    return Math.abs(width - evaluation.result.value) <= WIDEST_FRAME;
  }

  private async setMode(host: Host, mode: WindowMode): Promise<void> {
    if (mode === host.mode) return;
    // From full screen and minimised, the engine can only return to the state before.
    const mustReturnFirst = host.mode === 'fullscreen' || host.mode === 'minimized';
    if (mustReturnFirst && mode !== 'normal') {
      const previousState = await this.readState(host);
      await this.changeMode(host, 'normal');
      if (previousState.windowState === 'fullscreen' && mode === 'maximized')
        await this.restoreUntilResized(host, previousState);
    }
    await this.changeMode(host, mode);
  }

  /**
   * Restores the window until its size has changed. A window that was maximised before full screen is maximised again
   * after it. Without panels on the screen both sizes are the same, and the page believes that it is still in full
   * screen until the size changes.
   */
  private async restoreUntilResized(host: Host, { width, height }: Size): Promise<void> {
    for (const end = performance.now() + SETTLE_LIMIT_MS; performance.now() < end; await delay(10)) {
      const state = await this.readState(host);
      if (state.width !== width || state.height !== height) return;
      await this.sendBounds(host, { windowState: 'normal' });
    }
  }

  /** Changes the window's state and waits until the system has done so. Until then the engine reports the old state. */
  private async changeMode(host: Host, mode: WindowMode): Promise<void> {
    await this.sendBounds(host, { windowState: mode });
    for (const end = performance.now() + SETTLE_LIMIT_MS; performance.now() < end; await delay(10)) {
      if ((await this.readState(host)).windowState !== host.mode) break;
    }
    host.mode = mode;
  }

  private async setBounds(host: Host, { x, y, width, height }: Rectangle): Promise<void> {
    this.fillsScreen = false;
    await this.sendBounds(host, { left: x, top: y, width, height });
  }

  private async sendBounds(host: Host, bounds: Protocol.Browser.Bounds): Promise<void> {
    await host.session.send('Browser.setWindowBounds', { windowId: await host.windowId, bounds });
  }

  /** The engine names all sides, and the state. */
  private async readState(host: Host): Promise<Required<Protocol.Browser.Bounds>> {
    const { bounds } = await host.session.send('Browser.getWindowBounds', { windowId: await host.windowId });
    return bounds as Required<Protocol.Browser.Bounds>;
  }

  /**
   * What the user or the system has done to the window. Null while a change by the client is being carried out, and
   * before the first one, since the engine's window may have served another window.
   */
  async observe(
    news: Pick<Extract<HostNews, { is: 'changed' }>, 'innerSize' | 'outerBounds'>,
  ): Promise<ObservedWindow | null> {
    const host = await this.whenHostOpen;
    if (this.isWorking || !this.goal) return null;
    const state = await this.readState(host);
    if (this.isWorking || !this.goal) return null;
    host.mode = state.windowState;
    // A slow system has yet to minimise the window. Taken for the student's wish, this would bring it back.
    const isLate = this.goal.mode === 'minimized' && host.mode !== 'minimized';
    if (isLate && this.isSettling(host)) return null;
    const [width, height] = news.innerSize;
    const { outerBounds } = news;
    const { left: x, top: y } = state;
    if (!isNear(outerBounds, { ...outerBounds, width }) || !isNear(outerBounds, { ...state, x, y })) {
      inBackground(this.requestReportLater(host));
      return null;
    }
    this.mismatchCount = 0;
    if (host.mode === 'normal' && this.learnFrame(outerBounds, { width, height })) return null;
    const bounds =
      host.mode === 'normal' ? this.chooseBounds(host, outerBounds) : this.fromOuterBounds(outerBounds);
    return { mode: host.mode, bounds, contentSize: { width, height } };
  }

  /**
   * The bounds that the client has set, unless the user has moved the window since. Systems bring a window back from
   * the task bar in small steps: if a step were taken for the window's place, the window would come back there the
   * next time.
   */
  private chooseBounds(host: Host, outerBounds: Rectangle): Rectangle {
    const observedBounds = this.fromOuterBounds(outerBounds);
    const { bounds } = this.goal!;
    if (isNear(observedBounds, bounds, ROUNDING_ERROR)) return bounds;
    return this.isSettling(host) ? bounds : observedBounds;
  }

  /** Whether the system may still be carrying out the last change. If so, the page reports again afterwards. */
  private isSettling(host: Host): boolean {
    if (performance.now() - this.lastWorkEndedAt > SETTLE_LIMIT_MS) return false;
    inBackground(delay(SETTLE_LIMIT_MS).then(() => host.call('reportBounds')));
    return true;
  }

  /**
   * Has the page report again a little later. A page reports when its own size has changed, but the engine may know
   * of that change only afterwards.
   */
  private async requestReportLater(host: Host): Promise<void> {
    if (this.mismatchCount >= MAX_MISMATCHES) return;
    this.mismatchCount += 1;
    await delay(PAGE_RESIZE_MS * this.mismatchCount);
    if (this.mismatchCount === MISMATCHES_OF_SLOW_PAGE && this.goal?.mode !== 'hidden') this.placeAgain();
    await host.call('reportBounds');
  }

  /** Places the window again. After a crash its page may begin at a size of one pixel, and stay white. */
  private placeAgain(): void {
    this.mustBeChecked = true;
    if (this.goal) this.setGoal(this.goal);
  }

  /** True when the frame was not known yet: the window is then placed again. */
  private learnFrame(outerBounds: Rectangle, innerSize: Size): boolean {
    const frame = measureFrame(outerBounds, innerSize);
    if (!this.isFrameless || isNear(frame, this.frame, ROUNDING_ERROR)) return false;
    this.frame = frame;
    if (this.goal) this.setGoal(this.goal);
    return true;
  }

  async readScreen(): Promise<Rectangle> {
    const host = await this.whenHostOpen;
    await host.whenReady;
    if (!this.hasAppeared) {
      this.ownScreen ??= (await this.readScreens())[0]!;
      return this.ownScreen;
    }
    const expression = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
    const { result } = await host.session.send('Runtime.evaluate', { expression, returnByValue: true });
    const [x, y, width, height] = result.value;
    return { x, y, width, height };
  }

  /** What panels leave free of each screen; the main one comes first. */
  async readScreens(): Promise<Rectangle[]> {
    const { session } = await this.whenHostOpen;
    const { screenInfos } = await session.send('Emulation.getScreenInfos');
    return screenInfos
      .toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map(({ availLeft: x, availTop: y, availWidth: width, availHeight: height }) => ({
        x,
        y,
        width,
        height,
      }));
  }

  private toOuterBounds({ x, y, width, height }: Rectangle): Rectangle {
    const { frame } = this;
    return { x: x - frame.x, y: y - frame.y, width: width + frame.width, height: height + frame.height };
  }

  private fromOuterBounds({ x, y, width, height }: Rectangle): Rectangle {
    const { frame } = this;
    return { x: x + frame.x, y: y + frame.y, width: width - frame.width, height: height - frame.height };
  }
}

const isNear = (a: Rectangle, b: Rectangle, tolerance = WIDEST_FRAME): boolean =>
  (['x', 'y', 'width', 'height'] as const).every(side => Math.abs(a[side] - b[side]) <= tolerance);

function measureFrame(outerBounds: Rectangle, innerSize: Size): Rectangle {
  const width = Math.max(0, outerBounds.width - innerSize.width);
  const height = Math.max(0, outerBounds.height - innerSize.height);
  const border = Math.round(width / 2);
  return { x: border, y: Math.max(0, height - border), width, height };
}
