import { Events } from '../../vocabulary/emitter';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineRecord, EngineSession } from '../engine/session';
import type { FrameHost } from '../pages/page';
import { AsyncQueue } from '../tools/async-queue';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import { HOST_BINDING, HOST_GLOBAL, type HostCalls, type HostNews, hostBegin } from './host-page';
import { NativeWindow } from './native-window';

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type HostEvents = {
  news: [HostNews];
  /** The user wants to close the window; it stays until the shell closes it. */
  'close-wanted': [];
  /** The browser shows a dialog of this frame. `inARow` counts those that follow each other without a pause. */
  dialog: [frameId: string, inARow: number];
  crashed: [];
  closed: [];
};

const ICON_SIZE = 64;
/**
 * Milliseconds until the host page is loaded again. Each further load gets twice the time, so that it succeeds on a
 * slow computer, too.
 */
const FIRST_LOAD_LIMIT = 10_000;
/**
 * Milliseconds. Shorter than the first limit, because the engine may lose a load right after a crash, and the user
 * sees an empty window meanwhile.
 */
const LOAD_LIMIT_AFTER_CRASH = 3000;
/** Milliseconds for which a "beforeunload" question belongs to what has happened before it. */
const QUESTION_TIME = 1000;

/** The engine's side of one window: its host page and the frames in it. Calls take effect in the order made. */
export class Host extends Events<HostEvents> implements FrameHost {
  /** Frames without a page. The host page always has one ready, so that a page can be loaded at once. */
  private readonly newFrames = new AsyncQueue<string>();
  /**
   * New frames whose first, empty page has not arrived yet. A frame is used only after that, or the empty page could
   * replace the one that is loaded.
   */
  private readonly emptyFrames = new Set<string>();
  /** The ids of all frames so far. The engine announces a frame again when it has ended the frame's process. */
  private readonly announced = new Set<string>();
  private hasBegun = false;
  /** How often the host page was loaded, so that results of an earlier load can be ignored. */
  private loads = 0;
  /**
   * While the host page is loaded again, the id of that load; empty until the engine has named it. The first load may
   * still arrive before it, but its frames don't count, because they vanish with it.
   */
  private awaited: string | undefined;
  /** Called when the host page's script has run, or never will. */
  private tellBegun: (error?: Error) => void = () => {};
  /** Settled when the host page is there. */
  ready: Promise<void>;
  private hasLeft = false;
  /** The id of the frame whose dialog is open; "" while there is none. */
  private askingFrame = '';
  private isOnScreen = true;
  private dialogsInARow = 0;
  private dialogEndedAt = Number.NEGATIVE_INFINITY;
  private refusedAt = Number.NEGATIVE_INFINITY;
  private askedAt = Number.NEGATIVE_INFINITY;

  /** Settled when `putAway` has hidden the window. Only then can the client's next window use it. */
  puttingAway: Promise<void> = Promise.resolve();
  mode: WindowMode = 'normal';
  readonly native: NativeWindow;
  private readonly titleEnd = invisibleNumber();
  /** The engine's number for the window. */
  readonly windowId: Promise<number>;

  /** `isUnderway`: the window loads its host page by itself. */
  constructor(
    readonly session: EngineSession,
    private readonly engine: Pick<RunningEngine, 'browser' | 'desktop' | 'hostAddress' | 'isHeadless'>,
    isUnderway: boolean,
  ) {
    super();
    this.native = new NativeWindow(engine.desktop, this.titleEnd);
    this.windowId = engine.browser
      .send('Browser.getWindowForTarget', { targetId: session.target.id })
      .then(({ windowId }) => windowId);
    inBackground(this.windowId);
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      if (parentFrameId !== session.target.id || this.awaited !== undefined) return;
      if (this.announced.has(frameId)) return;
      this.announced.add(frameId);
      this.emptyFrames.add(frameId);
      this.hasBegun = true;
      this.tellBegun();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      this.documentCame(frame.loaderId);
      // The frame with a name marks typing. No page is loaded into it.
      if (this.emptyFrames.delete(frame.id) && !frame.name) this.newFrames.add(frame.id);
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== HOST_BINDING) return;
      const news: HostNews = JSON.parse(payload);
      if (news.is === 'asked') this.askedAt = performance.now();
      this.emit('news', news);
    });
    // The host page is never left. This is F5 in a frame without scripts, which can't refuse the key.
    session.on('Page.frameStartedNavigating', ({ frameId }) => {
      if (frameId === session.target.id) this.refuseNavigation();
    });
    session.on('Page.javascriptDialogOpening', event => inBackground(this.answerDialog(event)));
    session.on('Page.javascriptDialogClosed', ({ frameId }) => {
      // A second dialog closes the first one.
      if (frameId === this.askingFrame) this.askingFrame = '';
      this.dialogEndedAt = performance.now();
    });
    session.onClosed(() => this.leave());
    this.ready = this.load(isUnderway);
    inBackground(this.ready);
  }

  private async load(isUnderway: boolean, limit = FIRST_LOAD_LIMIT): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      const begun = new Promise<true>((resolve, reject) => {
        this.tellBegun = error => (error ? reject(error) : resolve(true));
      });
      this.hasBegun = false;
      this.newFrames.clear();
      this.awaited = undefined;
      this.loads += 1;
      if (attempt > 0) inBackground(this.loadAgain());
      else {
        if (!isUnderway) inBackground(this.navigate());
        inBackground(this.prepare());
      }
      if (await within(begun, limit * 2 ** attempt)) return this.begin();
      console.warn('the page of a window did not begin in time, it is loaded again');
    }
  }

  private navigate(): Promise<EngineRecord> {
    return this.session.send('Page.navigate', { url: this.engine.hostAddress });
  }

  private async loadAgain(): Promise<void> {
    const load = this.loads;
    this.awaited = '';
    const { loaderId } = await this.navigate();
    if (load !== this.loads) return;
    this.awaited = loaderId;
    await this.prepare();
  }

  private documentCame(loaderId: string): void {
    if (loaderId === this.awaited) this.awaited = undefined;
  }

  private async prepare(): Promise<void> {
    const { session, loads: load } = this;
    const [{ frameTree }] = await Promise.all([
      session.send('Page.enable').then(() => session.send('Page.getFrameTree')),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: HOST_BINDING }),
    ]);
    // An older load must stop here: it would replace the frame that the newer one has just made ready.
    if (load !== this.loads) return;
    this.documentCame(frameTree.frame.loaderId);
    // The page was there before the shell listened, so its frame was never reported. A new frame is.
    if (frameTree.childFrames && !this.hasBegun && this.awaited === undefined) {
      await session.send('Runtime.evaluate', { expression: `${HOST_GLOBAL}.renewFrame()` });
    }
  }

  private async begin(): Promise<void> {
    // The engine asks before it closes a page ("beforeunload") only if the page has had a user gesture.
    await this.session.send('Runtime.evaluate', { expression: hostBegin(this.titleEnd), userGesture: true });
    await this.native.find();
  }

  /** The engine gives the desktop an icon of 16 pixels, which docks show blurred. */
  async showLargeIcon(url: string): Promise<void> {
    if (!(await this.engine.desktop)) return;
    await this.ready;
    const question = { expression: pixelsOf(url, ICON_SIZE), awaitPromise: true, returnByValue: true };
    const { result } = await this.session.send('Runtime.evaluate', question);
    await this.native.setIcon(ICON_SIZE, Buffer.from(result.value, 'base64'));
  }

  /** The window is given up; its pages go on elsewhere. */
  leave(): void {
    if (this.hasLeft) return;
    this.hasLeft = true;
    this.tellBegun(new ShellError('closed', 'the window has gone'));
    this.emit('closed');
  }

  /**
   * Hides the engine's window until the client's next window needs it. `free` settles when the last one is done with
   * it.
   */
  putAway(free = Promise.resolve()): void {
    this.dialogsInARow = 0;
    this.dialogEndedAt = Number.NEGATIVE_INFINITY;
    this.puttingAway = free.then(() => this.hide()).catch(() => {});
  }

  private async hide(): Promise<void> {
    if (await this.native.setShown(false)) return;
    this.mode = 'minimized';
    const bounds = { windowState: this.mode };
    await this.session.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
  }

  /**
   * Notes whether the window is on the screen. Dialogs in another one are ended: nobody could answer them, and all pages
   * that share the process would wait.
   */
  setOnScreen(on: boolean): void {
    this.isOnScreen = on;
    if (!on && this.hasDialog) this.endDialog();
  }

  /** The host page's process has gone, and all frames with it. */
  crashed(): void {
    const error = new ShellError('crashed', 'the process of the window has gone');
    this.tellBegun(error);
    this.newFrames.fail(error);
    this.ready = this.load(false, LOAD_LIMIT_AFTER_CRASH);
    inBackground(this.ready);
    this.emit('crashed');
  }

  async call<K extends keyof HostCalls>(name: K, ...args: Parameters<HostCalls[K]>): Promise<void> {
    await this.ready;
    const expression = `${HOST_GLOBAL}.${name}(${args.map(arg => JSON.stringify(arg)).join()})`;
    const { exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
    });
    if (exceptionDetails) {
      throw new ShellError(
        'refused',
        `${name}: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`,
      );
    }
  }

  /** Returns the id of the new frame. */
  async addFrame(page: number): Promise<string> {
    const frame = this.newFrames.next();
    const given = this.call('add', page);
    return Promise.race([frame, given.then(() => frame)]);
  }

  /** Notes that a page tries to navigate the whole window, which will be refused. */
  refuseNavigation(): void {
    this.refusedAt = performance.now();
  }

  private async answerDialog({ type, hasBrowserHandler, frameId }: EngineRecord): Promise<void> {
    if (type !== 'beforeunload') {
      // Without a display nobody could answer, and the page would wait for ever.
      if (this.engine.isHeadless || !hasBrowserHandler) this.answer({ accept: type === 'alert' });
      else this.dialogOpened(frameId);
      return;
    }
    // The engine asks in the same way before a navigation and before it closes the window. It asks only once: for the
    // host page, or for a page in it that has a "beforeunload" listener of its own.
    const isOwn = frameId === this.session.target.id;
    const isNavigation = isOwn ? isRecent(this.refusedAt) : !(await this.isClosing());
    this.answer({ accept: isNavigation && !isOwn });
    if (!isNavigation) this.emit('close-wanted');
    this.refusedAt = Number.NEGATIVE_INFINITY;
    this.askedAt = Number.NEGATIVE_INFINITY;
  }

  private dialogOpened(frameId: string): void {
    this.askingFrame = frameId;
    this.dialogsInARow = isRecent(this.dialogEndedAt) ? this.dialogsInARow + 1 : 1;
    this.emit('dialog', frameId, this.dialogsInARow);
    if (!this.isOnScreen && this.hasDialog) this.endDialog();
  }

  /**
   * Whether the engine has asked the host page, too. A page's own navigation doesn't concern it, however long the page
   * takes to answer.
   */
  private async isClosing(): Promise<boolean> {
    // The host page has heard the question before it answers this.
    const answer = this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    await within(answer, QUESTION_TIME);
    return isRecent(this.askedAt) && !isRecent(this.refusedAt);
  }

  /**
   * Ends the open dialog if its frame has gone: until then it would hold up all pages that share the frame's process, and
   * the user's answer could crash the browser.
   */
  endDialogIn(isGone: (frameId: string) => boolean): void {
    if (this.askingFrame && isGone(this.askingFrame)) this.endDialog();
  }

  endDialog(): void {
    this.askingFrame = '';
    this.answer({ accept: false });
  }

  get isBrowserGone(): boolean {
    return this.engine.browser.isClosed;
  }

  get hasDialog(): boolean {
    return this.askingFrame !== '';
  }

  private answer(params: EngineRecord): void {
    inBackground(this.session.send('Page.handleJavaScriptDialog', params));
  }
}

/** Runs in the host page and returns the pixels of a picture. The desktop wants blue first, a canvas has red first. */
const pixelsOf = (url: string, size: number): string => `(async () => {
  const picture = new Image();
  picture.src = ${JSON.stringify(url)};
  await picture.decode();
  const context = new OffscreenCanvas(${size}, ${size}).getContext('2d');
  context.drawImage(picture, 0, 0, ${size}, ${size});
  const { data } = context.getImageData(0, 0, ${size}, ${size});
  for (let at = 0; at < data.length; at += 4) [data[at], data[at + 2]] = [data[at + 2], data[at]];
  return btoa(Array.from(data, byte => String.fromCharCode(byte)).join(''));
})()`;

const isRecent = (time: number): boolean => performance.now() - time < QUESTION_TIME;

let lastNumber = 0;

/**
 * A number in invisible letters, by which windows are told apart by their titles: one of two letters without width
 * for each bit.
 */
function invisibleNumber(): string {
  lastNumber += 1;
  const bits = lastNumber.toString(2).padStart(16, '0');
  return `\u200d${bits.replaceAll('0', '\u200b').replaceAll('1', '\u200c')}`;
}
