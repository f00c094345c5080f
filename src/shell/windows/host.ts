import { randomInt } from 'node:crypto';
import { Events } from '../../vocabulary/emitter';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineSession } from '../engine/session';
import type { FrameHost } from '../pages/page';
import { AsyncQueue } from '../tools/async-queue';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import { HostDialogs } from './host-dialogs';
import { createBeginScript, HOST_BINDING, HOST_GLOBAL, type HostCalls, type HostNews } from './host-page';
import { NativeWindow } from './native-window';

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type HostEvents = {
  news: [HostNews];
  crashed: [];
  closed: [];
};

const ICON_SIZE = 64;
/**
 * If the host page hasn't arrived by then, it is loaded again. Each further load gets twice the time, so that it succeeds
 * on a slow computer, too.
 */
const FIRST_LOAD_LIMIT_MS = 10_000;
/**
 * Shorter than the first limit, because the engine may lose a load right after a crash, and the user sees an empty window
 * meanwhile.
 */
const LOAD_LIMIT_AFTER_CRASH_MS = 3000;
const RECENT_CRASH_MS = 60_000;

/** The engine's side of one window: its host page and the frames in it. Calls take effect in the order made. */
export class Host extends Events<HostEvents> implements FrameHost {
  /** Frames without a page. The host page always has one ready, so that a page can be loaded at once. */
  private readonly newFrameIds = new AsyncQueue<string>();
  /**
   * New frames whose first, empty page has not arrived yet. A frame is used only after that, or the empty page could
   * replace the one that is loaded.
   */
  private readonly emptyFrameIds = new Set<string>();
  /** The ids of all frames so far. The engine announces a frame again when it has ended the frame's process. */
  private readonly announcedFrameIds = new Set<string>();
  private hasBegun = false;
  /** How often the host page was loaded, so that results of an earlier load can be ignored. */
  private loadCount = 0;
  /**
   * While the host page is loaded again, the id of that load; empty until the engine has named it. The first load may
   * still arrive before it, but its frames don't count, because they vanish with it.
   */
  private awaitedLoaderId: string | undefined;
  /** Called when the host page's script has run, or never will. */
  private settleBegun: (error?: Error) => void = () => {};
  /** Settled when the host page is there. */
  whenReady: Promise<void>;
  private isClosingAnnounced = false;
  /** How often the host page's process has gone within the last minute. */
  recentCrashCount = 0;

  /** Settled when `putAway` has hidden the window. Only then can the client's next window use it. */
  whenPutAway: Promise<void> = Promise.resolve();
  mode: WindowMode = 'normal';
  readonly native: NativeWindow;
  readonly dialogs: HostDialogs;
  private readonly titleEnd = makeInvisibleNumber();
  /** The engine's number for the window. */
  readonly windowId: Promise<number>;

  constructor(
    readonly session: EngineSession,
    private readonly engine: Pick<RunningEngine, 'browser' | 'whenX11Ready' | 'hostAddress' | 'isHeadless'>,
  ) {
    super();
    this.native = new NativeWindow(engine.whenX11Ready, this.titleEnd);
    this.dialogs = new HostDialogs(session, engine.isHeadless);
    this.windowId = engine.browser
      .send('Browser.getWindowForTarget', { targetId: session.target.id })
      .then(({ windowId }) => windowId);
    inBackground(this.windowId);
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      if (parentFrameId !== session.target.id || this.awaitedLoaderId !== undefined) return;
      if (this.announcedFrameIds.has(frameId)) return;
      this.announcedFrameIds.add(frameId);
      this.emptyFrameIds.add(frameId);
      this.hasBegun = true;
      this.settleBegun();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      this.onDocumentArrived(frame.loaderId);
      // The frame with a name marks typing. No page is loaded into it.
      if (this.emptyFrameIds.delete(frame.id) && !frame.name) this.newFrameIds.add(frame.id);
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== HOST_BINDING) return;
      const news: HostNews = JSON.parse(payload);
      if (news.is === 'beforeunload') this.dialogs.noteUnloadQuestion();
      this.emit('news', news);
    });
    // The host page is never left, but the engine tries it after F5 in a frame without scripts, which can't refuse the key.
    session.on('Page.frameStartedNavigating', ({ frameId }) => {
      if (frameId === session.target.id) this.dialogs.noteRefusedNavigation();
    });
    session.onClosed(() => this.announceClosing());
    // The browser opens each window with the host page in it.
    this.whenReady = this.load(true);
    inBackground(this.whenReady);
  }

  /** `isUnderway`: the host page is being loaded already. */
  private async load(isUnderway: boolean, limitMs = FIRST_LOAD_LIMIT_MS): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      const whenBegun = new Promise<true>((resolve, reject) => {
        this.settleBegun = error => (error ? reject(error) : resolve(true));
      });
      this.hasBegun = false;
      this.newFrameIds.clear();
      this.awaitedLoaderId = undefined;
      this.loadCount += 1;
      if (attempt > 0) inBackground(this.loadAgain());
      else {
        if (!isUnderway) inBackground(this.navigate());
        inBackground(this.prepare());
      }
      if (await within(whenBegun, limitMs * 2 ** attempt)) return this.begin();
      console.warn('the page of a window did not begin in time, it is loaded again');
    }
  }

  private navigate() {
    return this.session.send('Page.navigate', { url: this.engine.hostAddress });
  }

  private async loadAgain(): Promise<void> {
    const loadNumber = this.loadCount;
    this.awaitedLoaderId = '';
    const { loaderId } = await this.navigate();
    if (loadNumber !== this.loadCount) return;
    this.awaitedLoaderId = loaderId;
    await this.prepare();
  }

  private onDocumentArrived(loaderId: string): void {
    if (loaderId === this.awaitedLoaderId) this.awaitedLoaderId = undefined;
  }

  private async prepare(): Promise<void> {
    const { session, loadCount: loadNumber } = this;
    const [{ frameTree }] = await Promise.all([
      session.send('Page.enable').then(() => session.send('Page.getFrameTree')),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: HOST_BINDING }),
    ]);
    // An older load must stop here: it would replace the frame that the newer one has just made ready.
    if (loadNumber !== this.loadCount) return;
    this.onDocumentArrived(frameTree.frame.loaderId);
    // The page was there before the shell listened, so its frame was never reported. A new frame is.
    if (frameTree.childFrames && !this.hasBegun && this.awaitedLoaderId === undefined) {
      await session.send('Runtime.evaluate', { expression: `${HOST_GLOBAL}.renewFrame()` });
    }
  }

  private async begin(): Promise<void> {
    // The engine asks before it closes a page ("beforeunload") only if the page has had a user gesture.
    await this.session.send('Runtime.evaluate', {
      expression: createBeginScript(this.titleEnd),
      userGesture: true,
    });
    this.native.startSearch();
  }

  /** The engine gives the desktop an icon of 16 pixels, which docks show blurred. */
  async showLargeIcon(url: string): Promise<void> {
    if (!(await this.engine.whenX11Ready)) return;
    await this.whenReady;
    const params = {
      expression: createPixelsScript(url, ICON_SIZE),
      awaitPromise: true,
      returnByValue: true,
    };
    const { result } = await this.session.send('Runtime.evaluate', params);
    await this.native.setIcon(ICON_SIZE, Buffer.from(result.value, 'base64'));
  }

  /** Tells listeners that the window closes; its pages go on elsewhere. */
  announceClosing(): void {
    if (this.isClosingAnnounced) return;
    this.isClosingAnnounced = true;
    this.settleBegun(new ShellError('closed', 'the window has gone'));
    this.emit('closed');
  }

  /**
   * Hides the engine's window until the client's next window needs it. `whenFree` settles when the last one is done
   * with it.
   */
  putAway(whenFree = Promise.resolve()): void {
    this.dialogs.resetCount();
    this.whenPutAway = whenFree.then(() => this.hide()).catch(() => {});
  }

  private async hide(): Promise<void> {
    if (await this.native.setShown(false)) return;
    this.mode = 'minimized';
    const bounds = { windowState: this.mode };
    await this.session.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
    this.native.hideMinimized();
  }

  /** The host page's process has gone, and all frames with it. */
  onCrashed(): void {
    this.recentCrashCount += 1;
    setTimeout(() => (this.recentCrashCount -= 1), RECENT_CRASH_MS).unref();
    const error = new ShellError('crashed', 'the process of the window has gone');
    this.settleBegun(error);
    this.newFrameIds.rejectWaiters(error);
    this.whenReady = this.load(false, LOAD_LIMIT_AFTER_CRASH_MS);
    inBackground(this.whenReady);
    this.emit('crashed');
  }

  async call<K extends keyof HostCalls>(name: K, ...args: Parameters<HostCalls[K]>): Promise<void> {
    await this.whenReady;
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
  async addFrame(pageId: number): Promise<string> {
    const whenFrameReady = this.newFrameIds.next();
    const whenAdded = this.call('add', pageId);
    return Promise.race([whenFrameReady, whenAdded.then(() => whenFrameReady)]);
  }

  get isBrowserGone(): boolean {
    return this.engine.browser.isClosed;
  }
}

/** Runs in the host page and returns the pixels of a picture. The desktop wants blue first, a canvas has red first. */
const createPixelsScript = (url: string, size: number): string => `(async () => {
  const picture = new Image();
  picture.src = ${JSON.stringify(url)};
  await picture.decode();
  const context = new OffscreenCanvas(${size}, ${size}).getContext('2d');
  context.drawImage(picture, 0, 0, ${size}, ${size});
  const { data } = context.getImageData(0, 0, ${size}, ${size});
  for (let i = 0; i < data.length; i += 4) [data[i], data[i + 2]] = [data[i + 2], data[i]];
  return btoa(Array.from(data, byte => String.fromCharCode(byte)).join(''));
})()`;

/** Starts at random, so that two running clients don't mistake each other's windows for their own. */
let lastWindowNumber = randomInt(2 ** 30, 2 ** 31);

/**
 * A number in invisible letters, by which windows are told apart by their titles: one of two letters without width
 * for each bit.
 */
function makeInvisibleNumber(): string {
  lastWindowNumber += 1;
  return `\u200d${lastWindowNumber.toString(2).replaceAll('0', '\u200b').replaceAll('1', '\u200c')}`;
}
