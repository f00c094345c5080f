import type { Protocol } from 'devtools-protocol';
import { Events } from '../../vocabulary/emitter';
import { NO_CONTENT_ADDRESS } from '../engine/reserved-addresses';
import type { EngineSession } from '../engine/session';
import { HISTORY_BINDING, OWN_HISTORY_SCRIPT } from '../in-page/own-history';
import type { PageNews } from '../in-page/port-script';
import type { MessageRegistry } from '../messages/messages';
import { type OpenFrames, processIdOf } from '../network/open-frames';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type {
  ConsoleLine,
  LoadFileOptions,
  Page,
  PageEvents,
  PageOptions,
  Picture,
  ProcessGoneDetails,
  Rectangle,
  Transferable,
  Window,
} from '../types';
import type { BlockingAnswers } from './blocking-answers';
import { DevTools } from './dev-tools';
import { MessageLimit } from './message-limit';
import { PageLoading } from './page-loading';
import { ShellPort } from './page-port';
import { isTrueInPage, PageScripts, WAS_CLICKED_EXPRESSION } from './page-scripts';
import { Pulse } from './pulse';

/** What the host page of a window does for the pages in its frames. */
export interface FrameCalls {
  focus(pageId: number): void;
  /** Gives the keyboard back to a page that has continued in another process, and has lost it by that. */
  refocus(pageId: number): void;
  /** Starts a frame whose process has crashed. */
  restart(pageId: number, url: string): void;
  post(pageId: number, message: unknown): void;
}

/** The window around a page's frame, as far as the page needs it. */
export interface FrameHost {
  readonly session: EngineSession;
  call<K extends keyof FrameCalls>(name: K, ...args: Parameters<FrameCalls[K]>): Promise<void>;
}

/** The frame in which a page lives. `Seat` in `windows/seating.ts` is the same, with the whole window. */
export interface FrameSeat {
  readonly host: FrameHost;
  readonly frameId: string;
}

export interface PageSurroundings {
  readonly messages: MessageRegistry;
  readonly blockingAnswers: BlockingAnswers;
  readonly frames: OpenFrames;
  readonly defaultUserAgent: string;
  readonly obeyPolicies: boolean;
  /** The browser shows a dialog of some page, and waits for the student. */
  readonly isDialogOpen: boolean;
  /** Closes the dialog of the page or of a frame in it. */
  endDialogs(page: ShellPage): void;
  getBrowser(): EngineSession;
  windowOf(page: ShellPage): Window | null;
  isTrustedUrl(url: string): boolean;
  /** Whether this is neither a stranger's page nor courseware. */
  isOfService(page: Pick<ShellPage, 'url' | 'kind'>): boolean;
  /** Finds the page's frame. A view that is in no window yet has its frame in some window, out of sight. */
  findSeat(page: ShellPage): Promise<FrameSeat>;
  /** Settles when no closed page that may hang is left in the process that will show this address. */
  whenProcessFree(url: string): Promise<void>;
  capture(page: ShellPage, rectangle?: Rectangle): Promise<Picture>;
  findPage(matches: (page: ShellPage) => boolean): ShellPage | undefined;
  onZoomChanged(page: ShellPage): void;
  onFocusMoved(page: ShellPage): void;
  /** The page had the focus, and no other has reported since that it got it. */
  onFocusLost(): void;
  /** The page has begun to fill the screen, or is done with that. */
  onFullScreenChanged(page: ShellPage): void;
  dragWindow(page: ShellPage, news: Extract<PageNews, { is: 'drag' }>): void;
}

const PAINT_LIMIT_MS = 250;
const PROCESS_LIMIT_MS = 1000;
const CRASH_LIMIT_MS = 3000;
/** A page that continues in another process has its new session by then, even on a busy computer. */
const NEXT_SESSION_MS = 3000;
/** Courseware that hasn't responded for this long while it is closed counts as hanging. */
const COURSEWARE_SILENCE_MS = 2000;

export class ShellPage extends Events<PageEvents> implements Page {
  title = '';
  isDestroyed = false;
  hasCrashed = false;
  private resolveProcessEnded = () => {};
  resolveFirstPicture = () => {};
  /** Settles when one of its documents has drawn a text or a picture for the first time. */
  readonly whenFirstPictureDrawn = new Promise<void>(resolve => {
    this.resolveFirstPicture = resolve;
  });
  /** The conversation with the page's own process; none before its first document. */
  session: EngineSession | null = null;
  /** The conversations with nested frames that have processes of their own. */
  private readonly nestedSessions = new Set<EngineSession>();
  readonly scripts: PageScripts;
  readonly port: ShellPort;
  readonly newsLimit = new MessageLimit(session => this.endUntrusted(session));
  readonly pulse = new Pulse(this);
  private readonly devTools: DevTools;
  private readonly loading: PageLoading;
  private customUserAgent: string;
  private zoom = 1;
  private hasFocus = false;
  isFullScreen = false;
  private wantsFullScreen = false;
  private processId = 0;

  constructor(
    readonly id: number,
    readonly kind: 'window' | 'view',
    options: PageOptions,
    private readonly surroundings: PageSurroundings,
  ) {
    super();
    this.customUserAgent = options.userAgent ?? '';
    this.scripts = new PageScripts(this);
    this.port = new ShellPort(this, options.bridge, surroundings);
    this.loading = new PageLoading(this);
    this.devTools = new DevTools(this, () => surroundings.getBrowser());
  }

  get window(): Window | null {
    return this.surroundings.windowOf(this);
  }

  get url(): string {
    return this.loading.url;
  }

  get isLoading(): boolean {
    return this.loading.isLoading;
  }

  get isWaitingForDocument(): boolean {
    return this.loading.isWaitingForDocument;
  }

  get isIncomplete(): boolean {
    return this.loading.isIncomplete;
  }

  get goesBackWithOtherFrame(): boolean {
    return this.loading.goesBackWithOtherFrame;
  }

  /** Until a dialog is answered no page of its process responds. Dialogs of closed pages are ended at once. */
  get isHeldByDialog(): boolean {
    return this.surroundings.isDialogOpen;
  }

  async loadURL(url: string): Promise<void> {
    this.checkAlive();
    await this.loading.loadURL(url);
  }

  async replaceURL(url: string): Promise<void> {
    this.checkAlive();
    await this.loading.replaceURL(url);
  }

  async loadFile(path: string, options: LoadFileOptions = {}): Promise<void> {
    this.checkAlive();
    await this.loading.loadFile(path, options);
  }

  reload(): void {
    this.loading.reload();
  }

  stop(): void {
    this.loading.stop();
  }

  markAsHanging(): void {
    this.pulse.isResponsive = false;
  }

  canGoBack(): boolean {
    return this.loading.history.canGoBack;
  }

  goBack(): void {
    this.loading.history.goBack();
  }

  async executeJavaScript<T = Transferable>(code: string, userGesture = false): Promise<T> {
    this.checkAlive();
    // With a user's gesture a stranger's page could fill the screen by itself.
    return this.scripts.run(code, userGesture && this.surroundings.isTrustedUrl(this.url));
  }

  insertCSS(css: string): Promise<string> {
    return this.scripts.insertCSS(css);
  }

  removeInsertedCSS(key: string): Promise<void> {
    return this.scripts.removeInsertedCSS(key);
  }

  get userAgent(): string {
    return this.customUserAgent || this.surroundings.defaultUserAgent;
  }

  set userAgent(userAgent: string) {
    this.customUserAgent = userAgent;
    if (this.session) inBackground(this.applyUserAgent(this.session));
  }

  get zoomFactor(): number {
    return this.zoom;
  }

  set zoomFactor(factor: number) {
    this.zoom = factor;
    this.surroundings.onZoomChanged(this);
  }

  focus(): void {
    inBackground(this.whenSeated().then(({ host }) => host.call('focus', this.id)));
  }

  isFocused(): boolean {
    return this.hasFocus;
  }

  capture(rectangle?: Rectangle): Promise<Picture> {
    return this.surroundings.capture(this, rectangle);
  }

  send(channel: string, ...args: Transferable[]): void {
    if (this.isDestroyed) console.warn(`"${channel}" was not sent: page ${this.id} has gone`);
    else this.port.push(channel, args);
  }

  openDevTools(): void {
    this.devTools.open();
  }

  closeDevTools(): void {
    this.devTools.close();
  }

  isDevToolsOpen(): boolean {
    return this.devTools.isOpen;
  }

  async getOSProcessId(): Promise<number> {
    if (this.processId === 0) await this.sendEmptyRequest();
    return this.processId;
  }

  /**
   * Has the page send a request, because only request ids tell the page's process id. A page without pictures and
   * scripts sends none by itself.
   */
  private async sendEmptyRequest(): Promise<void> {
    const expression = `fetch('${NO_CONTENT_ADDRESS}').then(() => {}, () => {})`;
    const whenAnswered = this.session
      ?.send('Runtime.evaluate', { expression, awaitPromise: true })
      .catch(() => {});
    if (whenAnswered) await within(whenAnswered, PROCESS_LIMIT_MS);
  }

  // --- for the rest of the shell

  loadForFrame(url: string): Promise<void> {
    return this.loading.loadForFrame(url);
  }

  whenProcessFree(url: string): Promise<void> {
    return this.surroundings.whenProcessFree(url);
  }

  whenSeated(): Promise<FrameSeat> {
    return this.isDestroyed ? Promise.reject(this.createGoneError()) : this.surroundings.findSeat(this);
  }

  /** Settled when its last document has gone, with all that its scripts do on leaving. */
  whenUnloaded(): Promise<void> {
    const { session } = this;
    return new Promise(resolve => (session ? session.onClosed(resolve) : resolve()));
  }

  checkAlive(): void {
    if (this.isDestroyed) throw this.createGoneError();
  }

  private createGoneError(): ShellError {
    return new ShellError('closed', `page ${this.id} has gone`);
  }

  createCrashError(): ShellError {
    return new ShellError('crashed', `the process of page ${this.id} has gone`);
  }

  /**
   * Settles when the changes of the page's last script have been drawn, or after `PAINT_LIMIT_MS` when the page draws
   * nothing.
   */
  async whenPainted(): Promise<void> {
    const expression = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))';
    const whenDrawn = this.session
      ?.send('Runtime.evaluate', { expression, awaitPromise: true })
      .catch(() => {});
    if (whenDrawn) await within(whenDrawn, PAINT_LIMIT_MS);
  }

  followHost(host: EngineSession, frameId: string): void {
    this.loading.followHost(host, frameId);
  }

  /** The page has a process of its own now. Settles when the engine has been told all that the page needs. */
  async takeSession(session: EngineSession): Promise<void> {
    this.session = session;
    this.hasCrashed = false;
    session.onClosed(() => {
      if (this.session !== session) return;
      this.session = null;
      const { openLoadId } = this.loading;
      if (openLoadId === null) return;
      // After a busy moment, events of the engine that have piled up are handled first.
      setTimeout(() => setImmediate(() => this.reportMissingProcess(openLoadId)), NEXT_SESSION_MS).unref();
    });
    this.loading.follow(session);
    session.on('Network.requestWillBeSent', ({ requestId }) => {
      this.processId = Number(processIdOf(requestId) ?? this.processId);
    });
    this.followConsole(session);
    await Promise.all([
      session.send('Page.enable'),
      this.findUnannouncedDocument(session),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: HISTORY_BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: OWN_HISTORY_SCRIPT }),
      this.port.openRoot(session),
      this.applyUserAgent(session),
    ]);
  }

  /**
   * Reports a crash if the load is still open but the page has no process. The engine doesn't report a process that
   * dies in the first moments of a page, so the page would load for ever. A load that was started later gets a
   * process of its own, and may take as long as its server does.
   */
  private reportMissingProcess(loadId: string): void {
    if (!this.session && this.loading.openLoadId === loadId) this.onCrashed({ reason: 'crashed' });
  }

  /** A frame nested in the page has a process of its own. */
  async takeNestedSession(session: EngineSession): Promise<void> {
    this.nestedSessions.add(session);
    session.onClosed(() => this.nestedSessions.delete(session));
    this.followConsole(session);
    await Promise.all([
      session.send('Page.enable'),
      this.findUnannouncedDocument(session),
      session.send('Runtime.enable'),
      this.port.openNested(session),
      this.applyUserAgent(session),
    ]);
  }

  /**
   * On a busy computer, a document may arrive before the engine has taken the commands of its session. The engine then
   * doesn't announce it.
   */
  private async findUnannouncedDocument(session: EngineSession): Promise<void> {
    const { frame } = (await session.send('Page.getFrameTree')).frameTree;
    this.surroundings.frames.handleUnannouncedDocument(session, frame);
    if (session === this.session) this.loading.handleUnannouncedDocument(frame);
  }

  /** Stops the running scripts of nested frames that don't answer within `limitMs`. */
  async stopHangingFrames(limitMs: number): Promise<void> {
    const checks = [...this.nestedSessions].map(async session => {
      const whenAnswered = session.send('Runtime.evaluate', { expression: '0' }).catch(() => ({}));
      if (!(await within(whenAnswered, limitMs)))
        await session.send('Runtime.terminateExecution').catch(() => {});
    });
    await Promise.all(checks);
  }

  private async applyUserAgent(session: EngineSession): Promise<void> {
    if (this.customUserAgent)
      await session.send('Emulation.setUserAgentOverride', { userAgent: this.customUserAgent });
  }

  unfollowHost(): void {
    this.loading.unfollowHost();
  }

  onMoved(): void {
    this.session = null;
    this.loading.onMoved();
  }

  /**
   * Called when a new document is shown. The engine doesn't report that the last one's title and full screen have
   * ended. If the process of the last one has died while this one was on its way, the page no longer counts as crashed.
   */
  onNewDocument(): void {
    this.hasCrashed = false;
    this.title = '';
    this.processId = 0;
    this.setFullScreen(false);
  }

  /** Gives the screen back at once, because a page that hangs would keep it. */
  leaveFullScreen(): void {
    if (!this.isFullScreen) return;
    this.session?.send('Runtime.evaluate', { expression: 'void document.exitFullscreen()' }).catch(() => {});
    this.setFullScreen(false);
  }

  /**
   * Lets the page fill the screen, or ends that. Pages that aren't the service's need a click of the student first, because
   * they could cover the whole screen.
   */
  private async requestFullScreen(on: boolean): Promise<void> {
    this.wantsFullScreen = on;
    const isAllowed =
      !on || this.showsService() || (await isTrueInPage(this.session!, WAS_CLICKED_EXPRESSION));
    if (isAllowed && on === this.wantsFullScreen) this.setFullScreen(on);
  }

  /** Whether the page, or a frame nested in it, shows the service now. Its `url` may already be that of the next page. */
  private showsService(session = this.session): boolean {
    const url = this.port.urlOfFrame(session?.target.id ?? '');
    return this.surroundings.isOfService({ url, kind: session === this.session ? this.kind : 'view' });
  }

  private setFullScreen(on: boolean): void {
    this.wantsFullScreen = on;
    if (on === this.isFullScreen) return;
    this.isFullScreen = on;
    this.surroundings.onFullScreenChanged(this);
    this.emit(on ? 'enter-html-full-screen' : 'leave-html-full-screen');
  }

  /** The page's process has gone. Its frame stays and can load again. */
  onCrashed(details: ProcessGoneDetails): void {
    this.resolveProcessEnded();
    if (this.hasCrashed || this.isDestroyed) return;
    this.hasCrashed = true;
    this.loading.abandon(this.createCrashError());
    this.scripts.rejectPending(this.createCrashError());
    this.setFullScreen(false);
    this.emit('process-gone', details);
  }

  /**
   * Whether the page hangs. Courseware is given up sooner than other pages: it has a process of its own, so no other
   * page ends with it.
   */
  async hangs(busyLimitMs: number): Promise<boolean> {
    if (!this.session || this.hasCrashed) return false;
    if (!this.pulse.isResponsive) return true;
    const limitMs = this.url.startsWith('file:') ? COURSEWARE_SILENCE_MS : busyLimitMs;
    return (await this.answeringPage?.pulse.hangsFor(limitMs)) ?? false;
  }

  /**
   * The page through which this page's process can be reached. While this page waits for its next document, only
   * another page of the same process answers.
   */
  get answeringPage(): ShellPage | undefined {
    const { processId } = this;
    if (!this.isWaitingForDocument) return this;
    if (processId === 0) return undefined;
    return this.surroundings.findPage(page => page.processId === processId && !page.isWaitingForDocument);
  }

  /**
   * Called when the page is closed. Its next dialog could open while its frame is removed. The browser would never close
   * that dialog, and no other page of the window would respond.
   */
  forbidDialogs(): void {
    const expression = 'alert = confirm = prompt = () => {}';
    this.session?.send('Runtime.evaluate', { expression }).catch(() => {});
  }

  endDialogs(): void {
    this.surroundings.endDialogs(this);
  }

  /** Ends the page's process, as long as its frame is there. */
  async endProcess(): Promise<void> {
    const whenProcessEnded = new Promise<void>(resolve => {
      this.resolveProcessEnded = resolve;
    });
    this.crash((this.answeringPage ?? this).session);
    await within(whenProcessEnded, CRASH_LIMIT_MS);
  }

  /**
   * Ends the page, or the frames in it, that flood the top window with messages. `origin` is the sender's. A sandboxed frame
   * has none ("null"), and could lie in any of them.
   */
  endFramesOf(origin: string): void {
    const { frames } = this.surroundings;
    for (const session of [this.session, ...this.nestedSessions]) {
      if (session && (origin === 'null' || frames.hasShown(session.target.id, origin)))
        this.endUntrusted(session);
    }
  }

  /** Ends the page or nested frame, unless it is one of the service. */
  private endUntrusted(session: EngineSession): void {
    if (this.showsService(session)) return;
    const url = this.port.urlOfFrame(session.target.id);
    console.warn(`a page was ended, because all windows had to wait for it: ${url.replace(/[?#].*/s, '')}`);
    this.crash(session);
  }

  private crash(session: EngineSession | null): void {
    // The browser crashes if a nested frame is lost while its dialog is open. The script that has opened it ends first,
    // because it could open the next one at once.
    session?.send('Runtime.terminateExecution').catch(() => {});
    this.endDialogs();
    session?.send('Page.crash').catch(() => {});
  }

  /** Called by the window or view that owns it. */
  end(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.devTools.close();
    this.loading.abandon(this.createGoneError());
    this.scripts.runWaiting();
    this.setFocused(false);
    this.emit('destroyed');
    this.removeAll();
  }

  /** At most one page has the focus: a page that gets it takes it from the last one. */
  setFocused(on: boolean): void {
    if (on === this.hasFocus) return;
    this.hasFocus = on;
    if (on) this.surroundings.onFocusMoved(this);
    this.emit(on ? 'focus' : 'blur');
  }

  /** Asks the page whether it has the focus. */
  async readFocus(): Promise<void> {
    if (await this.executeJavaScript<boolean>('document.hasFocus()')) this.setFocused(true);
  }

  /** What the page's port tells of the page itself. */
  receiveNews(news: PageNews): void {
    switch (news.is) {
      case 'unfocused':
        inBackground(this.whenSeated().then(({ host }) => host.call('refocus', this.id)));
        break;
      case 'focus':
        if (this.hasFocus && !news.on) this.surroundings.onFocusLost();
        this.setFocused(news.on);
        break;
      case 'full-screen':
        inBackground(this.requestFullScreen(news.on));
        break;
      case 'title':
        this.title = news.title;
        break;
      case 'bridge-error':
        this.emit('bridge-error', news.script, news.error);
        break;
      case 'drag':
        // Others could move the window out of sight.
        if (this.showsService()) this.surroundings.dragWindow(this, news);
    }
  }

  private followConsole(session: EngineSession): void {
    session.on('Runtime.consoleAPICalled', event => this.emitConsoleMessage(event));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => this.emitException(exceptionDetails));
    this.newsLimit.follow(session);
  }

  private emitConsoleMessage({ type, args, stackTrace }: Protocol.Runtime.ConsoleAPICalledEvent): void {
    // The port hands its receiving function to the shell by this console message, which isn't one of the page.
    if (args[0]?.value === this.port.secret) return;
    const text = args.map(arg => String(arg.value ?? arg.description ?? arg.type)).join(' ');
    const { url = '', lineNumber = -1 } = stackTrace?.callFrames[0] ?? {};
    this.emit('console-message', {
      level: CONSOLE_LEVELS[type] ?? 'info',
      text,
      source: url,
      line: lineNumber + 1,
    });
  }

  private emitException({ exception, text, url = '', lineNumber }: Protocol.Runtime.ExceptionDetails): void {
    const message = `Uncaught ${exception?.description ?? text}`;
    this.emit('console-message', { level: 'error', text: message, source: url, line: lineNumber + 1 });
  }
}

const CONSOLE_LEVELS: Record<string, ConsoleLine['level']> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};
