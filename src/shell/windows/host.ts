import { randomInt } from 'node:crypto';
import { Events } from '../../vocabulary/emitter';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineSession } from '../engine/session';
import type { FrameHost } from '../pages/page';
import { AsyncQueue } from '../tools/async-queue';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { HostDialogs } from './host-dialogs';
import { HostLoad } from './host-load';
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
  /** The ids of all frames so far. The engine announces a frame again when it has ended the frame's process. */
  private readonly announcedFrameIds = new Set<string>();
  private load: HostLoad;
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
      if (parentFrameId !== session.target.id || this.announcedFrameIds.has(frameId)) return;
      this.announcedFrameIds.add(frameId);
      this.load.onFrameAttached(frameId);
    });
    session.on('Page.frameNavigated', ({ frame }) => this.load.onNavigated(frame));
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
    this.load = new HostLoad(session, this.newFrameIds);
    this.whenReady = this.finishLoad(FIRST_LOAD_LIMIT_MS);
    inBackground(this.whenReady);
  }

  /** Follows the load that is underway, and loads the host page again until it arrives in time. */
  private async finishLoad(limitMs: number): Promise<void> {
    inBackground(this.load.follow());
    for (let attempt = 0; !(await this.load.succeedsWithin(limitMs * 2 ** attempt)); attempt++) {
      console.warn('the page of a window did not begin in time, it is loaded again');
      this.load = new HostLoad(this.session, this.newFrameIds);
      inBackground(this.load.replaceEarlier(this.engine.hostAddress));
    }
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
    this.load.end(new ShellError('closed', 'the window has gone'));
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
    this.load.end(error);
    this.newFrameIds.reset(error);
    inBackground(this.session.send('Page.navigate', { url: this.engine.hostAddress }));
    this.load = new HostLoad(this.session, this.newFrameIds);
    this.whenReady = this.finishLoad(LOAD_LIMIT_AFTER_CRASH_MS);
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
