import { Events } from '../../vocabulary/emitter';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineRecord, EngineSession } from '../engine/session';
import type { FrameHost } from '../pages/page';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import { Line } from '../tools/waiting-line';
import { HOST_BINDING, HOST_GLOBAL, type HostCalls, type HostNews, hostBegin } from './host-page';
import { NativeWindow } from './native-window';

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type HostEvents = {
  news: [HostNews];
  /** The user wants to close the window; it stays until the shell closes it. */
  'close-wanted': [];
  crashed: [];
  closed: [];
};

const ICON_SIZE = 64;
/** Milliseconds. Each further load gets twice the time: a computer that is slower still gets there too. */
const FIRST_LOAD_LIMIT = 10_000;
/** The engine may lose a load that it gets right after a crash, and somebody is looking at the empty window. */
const LOAD_LIMIT_AFTER_CRASH = 3000;
/** Between a page's wish to navigate the window and the engine's question. */
const NAVIGATION_TIME = 1000;

/** The engine's side of one window: its host page and the frames in it. Calls take effect in the order made. */
export class Host extends Events<HostEvents> implements FrameHost {
  /** Frames without a page. The host page always has one ready, so that a page can set out without waiting for it. */
  private readonly newFrames = new Line<string>();
  /** New frames get an empty page first, which must not cross a page that is loaded. */
  private readonly emptyFrames = new Set<string>();
  private hasBegun = false;
  /** How often its page was asked for: what belongs to an earlier time is of interest no longer. */
  private loads = 0;
  /**
   * The only document whose frames count, when the window's page is loaded again: the slow one may still come before it,
   * and takes its frames along. Empty until the engine has named it.
   */
  private awaited: string | undefined;
  /** Called when the host page's script has run, or never will. */
  private begun: (error?: Error) => void = () => {};
  /** Settled when the host page is there. */
  ready: Promise<void>;
  private hasLeft = false;
  private refusedAt = Number.NEGATIVE_INFINITY;
  private pageLeftAt = Number.NEGATIVE_INFINITY;

  /** Settled when it has been done: the next window may only then take its place. */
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
      this.emptyFrames.add(frameId);
      this.hasBegun = true;
      this.begun();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      this.documentCame(frame.loaderId);
      if (this.emptyFrames.delete(frame.id)) this.newFrames.add(frame.id);
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === HOST_BINDING) this.emit('news', JSON.parse(payload));
    });
    session.on('Page.javascriptDialogOpening', event => this.answerDialog(event));
    session.onClosed(() => this.leave());
    this.ready = this.load(isUnderway);
    inBackground(this.ready);
  }

  private async load(isUnderway: boolean, limit = FIRST_LOAD_LIMIT): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      const begun = new Promise<true>((resolve, reject) => {
        this.begun = error => (error ? reject(error) : resolve(true));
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
    // Of two loads the older would renew the frame that the newer has just made ready.
    if (load !== this.loads) return;
    this.documentCame(frameTree.frame.loaderId);
    // The page was there before the shell, which has heard nothing of its frame.
    if (frameTree.childFrames && !this.hasBegun && this.awaited === undefined) {
      await session.send('Runtime.evaluate', { expression: `${HOST_GLOBAL}.renewFrame()` });
    }
  }

  private async begin(): Promise<void> {
    // Only a page that a user has touched may ask before it closes.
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
    this.begun(new ShellError('closed', 'the window has gone'));
    this.emit('closed');
  }

  /** Out of the user's sight until the next window needs it, once the last one is done with it. */
  putAway(free = Promise.resolve()): void {
    this.puttingAway = free.then(() => this.hide()).catch(() => {});
  }

  private async hide(): Promise<void> {
    if (await this.native.setShown(false)) return;
    this.mode = 'minimized';
    const bounds = { windowState: this.mode };
    await this.session.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
  }

  /** The host page's process has gone, and all frames with it. */
  crashed(): void {
    const error = new ShellError('crashed', 'the process of the window has gone');
    this.begun(error);
    this.newFrames.fail(error);
    this.ready = this.load(false, LOAD_LIMIT_AFTER_CRASH);
    inBackground(this.ready);
    this.emit('crashed');
  }

  async call<K extends keyof HostCalls>(name: K, ...args: Parameters<HostCalls[K]>): Promise<void> {
    await this.ready;
    const expression = `${HOST_GLOBAL}.${name}(${args.map(arg => JSON.stringify(arg)).join()})`;
    const { exceptionDetails } = await this.session.send('Runtime.evaluate', { expression });
    if (exceptionDetails) {
      throw new ShellError(
        'refused',
        `${name}: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`,
      );
    }
  }

  /** Answers the id of the new frame. */
  async addFrame(page: number): Promise<string> {
    const frame = this.newFrames.next();
    const given = this.call('add', page);
    return Promise.race([frame, given.then(() => frame)]);
  }

  /** A page wants to put another page in the place of the whole window. */
  refuseNavigation(): void {
    this.refusedAt = performance.now();
  }

  pageLeaves(): void {
    this.pageLeftAt = performance.now();
  }

  private answerDialog({ type, hasBrowserHandler, frameId }: EngineRecord): void {
    if (type !== 'beforeunload') {
      // Without a display nobody could answer, and the page would wait for ever.
      if (this.engine.isHeadless || !hasBrowserHandler) this.answer({ accept: type === 'alert' });
      return;
    }
    // The engine asks the same way before it loads another page and before it closes the window, and only once: for the
    // host page or for one in it that would rather not be left.
    const isOwn = frameId === this.session.target.id;
    const isNavigation = performance.now() - (isOwn ? this.refusedAt : this.pageLeftAt) < NAVIGATION_TIME;
    this.answer({ accept: isNavigation && !isOwn });
    if (!isNavigation) this.emit('close-wanted');
    this.refusedAt = Number.NEGATIVE_INFINITY;
  }

  private answer(params: EngineRecord): void {
    inBackground(this.session.send('Page.handleJavaScriptDialog', params));
  }
}

/** Runs in the host page. The desktop wants blue first, the canvas gives red first. */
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

let lastNumber = 0;

/** Tells windows apart by their titles without changing what is read: one of two letters without a width for each bit. */
function invisibleNumber(): string {
  lastNumber += 1;
  const bits = lastNumber.toString(2).padStart(16, '0');
  return `\u200d${bits.replaceAll('0', '\u200b').replaceAll('1', '\u200c')}`;
}
