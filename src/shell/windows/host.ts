import { setTimeout as delay } from 'node:timers/promises';
import { HOST_ADDRESS } from '../engine/first-page';
import type { EngineRecord, EngineSession } from '../engine/session';
import { ShellError } from '../errors';
import { Events } from '../events';
import { inBackground } from '../in-background';
import { HOST_BINDING, HOST_GLOBAL, type HostCalls, type HostNews, hostBegin } from './host-page';
import { NativeWindow } from './native-window';
import type { X11Desktop } from './x11-desktop';

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type HostEvents = {
  news: [HostNews];
  /** The user wants to close the window; it stays until the shell closes it. */
  'close-wanted': [];
  crashed: [];
  closed: [];
};

const LOAD_ATTEMPTS = 5;
const LOAD_LIMIT = 10_000;
/** Between a page's wish to navigate the window and the engine's question. */
const NAVIGATION_TIME = 1000;

/** The engine's side of one window: its host page and the frames in it. Calls take effect in the order made. */
export class Host extends Events<HostEvents> {
  /** Frames come in the order in which they were asked for. */
  private readonly newFrames: string[] = [];
  private ready: Promise<void>;
  private refusedAt = 0;

  mode: WindowMode = 'normal';
  readonly native: NativeWindow;
  private readonly titleEnd = invisibleNumber();
  /** The engine's number for the window. */
  readonly windowId: Promise<number>;

  constructor(
    readonly session: EngineSession,
    browser: EngineSession,
    desktop: Promise<X11Desktop | null>,
  ) {
    super();
    this.native = new NativeWindow(desktop, this.titleEnd);
    this.windowId = browser
      .send('Browser.getWindowForTarget', { targetId: session.target.id })
      .then(({ windowId }) => windowId);
    inBackground(this.windowId);
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      if (parentFrameId === session.target.id) this.newFrames.push(frameId);
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === HOST_BINDING) this.emit('news', JSON.parse(payload));
    });
    session.on('Page.javascriptDialogOpening', event => this.answerDialog(event));
    session.onClosed(() => this.emit('closed'));
    this.ready = this.load();
    inBackground(this.ready);
  }

  private async load(): Promise<void> {
    for (let attempt = 0; attempt < LOAD_ATTEMPTS; attempt++) {
      // The engine keeps what follows the navigation until the new page is there, and its order.
      const steps = [
        this.session.send('Page.navigate', { url: HOST_ADDRESS }),
        this.session.send('Page.enable'),
        this.session.send('Runtime.enable'),
        this.session.send('Runtime.addBinding', { name: HOST_BINDING }),
      ];
      inBackground(Promise.all(steps));
      if (await this.begins()) return this.native.find();
      console.warn('the page of a window did not begin in time, it is loaded again');
    }
    throw new ShellError('timeout', 'a window stays empty');
  }

  private async begins(): Promise<boolean> {
    // Only a page that a user has touched may ask before it closes.
    const question = { expression: hostBegin(this.titleEnd), userGesture: true };
    for (const end = Date.now() + LOAD_LIMIT; Date.now() < end; await delay(2)) {
      // The new page's process is there before the page. Until then the old page answers, or takes the question along.
      const answer = await this.session.send('Runtime.evaluate', question).catch(error => {
        if (this.session.isClosed || error.kind === 'crashed') throw error;
      });
      if (answer?.result.value) return true;
    }
    return false;
  }

  /** Out of the user's sight until the next window needs it. */
  async putAway(): Promise<void> {
    if (await this.native.setShown(false)) return;
    this.mode = 'minimized';
    const bounds = { windowState: this.mode };
    await this.session.send('Browser.setWindowBounds', { windowId: await this.windowId, bounds });
  }

  /** Its process has gone, and all frames with it. */
  crashed(): void {
    this.newFrames.length = 0;
    this.ready = this.load();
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
    await this.call('add', page);
    return this.newFrames.shift()!;
  }

  /** A page wants to put another page in the place of the whole window. */
  refuseNavigation(): void {
    this.refusedAt = Date.now();
  }

  private answerDialog({ type, hasBrowserHandler }: EngineRecord): void {
    if (type !== 'beforeunload') {
      // Without a display nobody could answer, and the page would wait for ever.
      if (!hasBrowserHandler) this.answer({ accept: type === 'alert' });
      return;
    }
    this.answer({ accept: false });
    // The engine asks the same way before it leaves the page and before it closes the window.
    if (Date.now() - this.refusedAt > NAVIGATION_TIME) this.emit('close-wanted');
    this.refusedAt = 0;
  }

  private answer(params: EngineRecord): void {
    inBackground(this.session.send('Page.handleJavaScriptDialog', params));
  }
}

let lastNumber = 0;

/** Tells windows apart by their titles without changing what is read: one of two letters without a width for each bit. */
function invisibleNumber(): string {
  lastNumber += 1;
  const bits = lastNumber.toString(2).padStart(16, '0');
  return `\u200d${bits.replaceAll('0', '\u200b').replaceAll('1', '\u200c')}`;
}
