import type { Protocol } from 'devtools-protocol';
import type { RunningEngine } from '../engine/engine-start';
import type { EngineSession } from '../engine/session';
import { FRAME_SCRIPT } from '../in-page/frame-script';
import { createHiddenFrameScript } from '../in-page/new-window';
import type { PageNews } from '../in-page/port-script';
import type { MessageRegistry } from '../messages/messages';
import { OpenFrames } from '../network/open-frames';
import type { PageFinder, Requester, ReservedAnswer, ReservedRequest } from '../network/page-finder';
import type { SentForm } from '../network/sent-form';
import { BlockingAnswers } from '../pages/blocking-answers';
import { MAX_MESSAGES } from '../pages/message-limit';
import { type PageSurroundings, ShellPage } from '../pages/page';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type {
  Page,
  PageOptions,
  Picture,
  ProcessGoneDetails,
  Rectangle,
  View,
  Window,
  WindowOptions,
  Windows,
} from '../types';
import { clipToWindow } from './geometry';
import type { Host } from './host';
import { HostPool } from './host-pool';
import { LEAVING_LIMIT_MS, LeavingPages } from './leaving-pages';
import { takePicture } from './picture';
import { type Seat, Seating } from './seating';
import { TopNavigation, type TopNavigationOwner } from './top-navigation';
import { ShellView, type ViewOwner } from './view';
import { ShellWindow, type WindowOwner } from './window';

const PULSE_INTERVAL_MS = 2000;
const MAX_DIALOGS_IN_A_ROW = 10;
/** A page or nested frame that makes so many attempts in a row is ended. Four a second do no harm, and may go on. */
const MAX_TOP_NAVIGATIONS = 100;

export interface WindowManagerListener {
  onPageGone(page: Page, details: ProcessGoneDetails): void;
  /** Whether the address is one of the client's own pages. Other pages are sent no messages. */
  isTrustedUrl(url: string): boolean;
  isCourseware(url: string): boolean;
}

/** All windows, views and pages, and which of the engine's frames belong to them. */
export class WindowManager
  implements Windows, PageFinder, PageSurroundings, ViewOwner, WindowOwner, TopNavigationOwner
{
  readonly blockingAnswers = new BlockingAnswers();
  readonly frames = new OpenFrames();
  /** A page that does not answer for so long counts as unresponsive. */
  busyLimitMs = 10_000;
  defaultUserAgent = '';
  obeyPolicies = false;
  isHeadless = false;

  private readonly windows: ShellWindow[] = [];
  private readonly pagesById = new Map<number, ShellPage>();
  private readonly seating = new Seating();
  private readonly leavingPages = new LeavingPages(page => this.seating.remove(page));
  private pool: HostPool | null = null;
  private focusedWindow: ShellWindow | null = null;
  /** The page that had the focus before the present one. */
  private lastFocusedPage: ShellPage | null = null;
  private lastId = 0;
  private readonly topNavigation = new TopNavigation(this);

  constructor(
    readonly messages: MessageRegistry,
    private readonly listener: WindowManagerListener,
  ) {}

  /** Connects to the running engine. Everything that must see its first page connects before. */
  async attach(engine: RunningEngine): Promise<void> {
    engine.onSession(session => this.prepare(session));
    engine.browser.on('Target.targetCrashed', event => this.onTargetCrashed(event));
    this.isHeadless = engine.isHeadless;
    this.pool = new HostPool(engine, (...dialog) => this.onDialogOpened(...dialog));
    const [{ userAgent }] = await Promise.all([
      engine.browser.send('Browser.getVersion'),
      // The browser shows each new window at once, unless the shell is connected to the display by then.
      engine.whenX11Ready,
      engine.browser.send('Target.setDiscoverTargets', { discover: true }),
      engine.followTargets(),
    ]);
    this.defaultUserAgent = userAgent;
    const pulseTimer = setInterval(() => this.checkPages(), PULSE_INTERVAL_MS);
    pulseTimer.unref();
    engine.onGone(() => clearInterval(pulseTimer));
  }

  private checkPages(): void {
    for (const page of this.pagesById.values()) inBackground(page.pulse.check(this.busyLimitMs));
  }

  private async prepare(session: EngineSession): Promise<void> {
    this.frames.follow(session);
    if (session.target.type !== 'iframe') return;
    const page = this.seating.pageIn(session.target.id);
    session.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      const host = this.pool?.hostOf(frameId);
      if (!host) return;
      host.dialogs.noteRefusedNavigation();
      // While a page tries that without a pause, nobody can close the window.
      this.pageOfSession(session)?.newsLimit.note(session, MAX_MESSAGES / MAX_TOP_NAVIGATIONS);
      this.navigateTop(session, session.target.id, url);
    });
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      if (userGesture)
        inBackground(session.send('Runtime.evaluate', { expression: createHiddenFrameScript(url) }));
    });
    await Promise.all([
      // First, because the scripts run in the order in which they were added.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: FRAME_SCRIPT }),
      page ? page.takeSession(session) : this.pageOfSession(session.parent)?.takeNestedSession(session),
    ]);
  }

  get isDialogOpen(): boolean {
    return this.pool?.hasDialog ?? false;
  }

  isTrustedUrl(url: string): boolean {
    return this.listener.isTrustedUrl(url);
  }

  isCourseware(url: string): boolean {
    return this.listener.isCourseware(url);
  }

  private onTargetCrashed({ targetId, status, errorCode }: Protocol.Target.TargetCrashedEvent): void {
    const details = { reason: toGoneReason(status), exitCode: errorCode };
    this.pool?.endDialogs(frameId => this.frames.isWithin(frameId, targetId));
    const page = this.seating.pageIn(targetId);
    if (page) this.onPageCrashed(page, details);
    else inBackground(this.onHostCrashed(targetId, details));
  }

  private onPageCrashed(page: ShellPage, details: ProcessGoneDetails): void {
    page.onCrashed(details);
    this.listener.onPageGone(page, details);
  }

  /**
   * The browser's dialogs cover the whole window. A page that has been closed may show none. Courseware or a stranger's
   * page that shows them without end is ended as if it hung.
   */
  private onDialogOpened(host: Host, frameId: string, dialogsInARow: number): void {
    const page = this.seating.pageAround(frameId, this.frames);
    if (!page || page.isDestroyed) host.dialogs.end();
    if (page && dialogsInARow > MAX_DIALOGS_IN_A_ROW && !this.isOfService(page))
      inBackground(page.endProcess());
  }

  endDialogs(page: ShellPage): void {
    this.pool?.endDialogs(frameId => this.seating.pageAround(frameId, this.frames) === page);
  }

  /** The window starts again, empty; its pages can load again. */
  private async onHostCrashed(targetId: string, details: ProcessGoneDetails): Promise<void> {
    const host = this.pool?.hostOf(targetId);
    if (!host) return;
    host.onCrashed();
    for (const page of await this.seating.forgetSeatsIn(host)) this.onPageCrashed(page, details);
    // All windows do this, because some of their pages may have been about to get a frame in the crashed one.
    for (const window of this.windows) window.stack.placeAnew();
  }

  pageOfSession(session: EngineSession | null): ShellPage | undefined {
    if (!session) return undefined;
    return this.seating.pageIn(session.target.id) ?? this.pageOfSession(session.parent);
  }

  // --- windows and views

  create(options: WindowOptions = {}): Window {
    const page = this.createPage('window', options);
    const opener = this.focusedWindow ?? this.windows.findLast(window => window.isVisible());
    const window = new ShellWindow(page, this.getPool().openHost(), options, opener?.screen, this);
    this.windows.push(window);
    window.stack.arrange();
    if (options.show ?? true) window.focus();
    return window;
  }

  createView(options: PageOptions = {}): View {
    return new ShellView(this.createPage('view', options), options.transparent ?? false, this);
  }

  getBrowser(): EngineSession {
    return this.getPool().engine.browser;
  }

  private getPool(): HostPool {
    if (!this.pool) throw new ShellError('engine', 'the shell has not been started');
    return this.pool;
  }

  private createPage(kind: 'window' | 'view', options: PageOptions): ShellPage {
    this.getPool();
    this.lastId += 1;
    const page = new ShellPage(this.lastId, kind, options, this);
    this.pagesById.set(page.id, page);
    return page;
  }

  all(): Window[] {
    return [...this.windows];
  }

  byId(id: number): Window | null {
    return this.windows.find(window => window.id === id) ?? null;
  }

  focused(): Window | null {
    return this.focusedWindow;
  }

  pageById(id: number): Page | null {
    return this.pagesById.get(id) ?? null;
  }

  findPage(matches: (page: ShellPage) => boolean): ShellPage | undefined {
    return [...this.pagesById.values()].find(matches);
  }

  pages(): Page[] {
    return [...this.pagesById.values()];
  }

  /** Asks every window to close, also those that open meanwhile; false when one stays open. */
  async closeAll(): Promise<boolean> {
    const windowsToClose = [...this.windows];
    const whenClosed = windowsToClose.map(
      window => new Promise<void>(resolve => window.once('closed', resolve)),
    );
    for (const window of windowsToClose) window.close();
    await within(Promise.all(whenClosed), 1500);
    await within(this.leavingPages.whenGone(), LEAVING_LIMIT_MS);
    const hasNew = this.windows.some(window => !windowsToClose.includes(window));
    return hasNew ? this.closeAll() : this.windows.length === 0;
  }

  // --- what windows and views ask

  onViewChanged(view: ShellView): void {
    this.windowWith(view)?.stack.arrange();
  }

  private windowWith(view: ShellView): ShellWindow | undefined {
    return this.windows.find(window => window.views.includes(view));
  }

  seatView({ page }: ShellView, window: ShellWindow): void {
    window.stack.forgetPlace(page);
    this.seating.move(page, window.host);
  }

  parkView({ page }: ShellView): void {
    this.seating.park(page);
  }

  destroyView(view: ShellView): void {
    this.windowWith(view)?.removeView(view);
    this.endPage(view.page);
  }

  onWindowEnded(window: ShellWindow): void {
    this.windows.splice(this.windows.indexOf(window), 1);
    this.setFocused(window, false);
    // The last focus event of the closed window may have arrived after that of the window that has the focus now.
    if (!this.focusedWindow) for (const other of this.windows) inBackground(other.readFocus());
    this.seating.park(window.page);
    this.endPage(window.page);
    // Views may have been closed a moment before their window.
    const whenEnded = this.leavingPages.whenGone();
    const whenFree = window.releaseHost();
    inBackground(window.host.then(host => this.pool?.release(host, whenEnded, whenFree)));
  }

  setFocused(window: ShellWindow, isFocused: boolean): void {
    const previousWindow = this.focusedWindow;
    if (isFocused === (previousWindow === window)) return;
    this.focusedWindow = isFocused ? window : null;
    previousWindow?.announce('blur');
    if (isFocused) window.announce('focus');
  }

  // --- what pages ask

  private endPage(page: ShellPage): void {
    this.leavingPages.add(page, this.busyLimitMs);
    this.pagesById.delete(page.id);
    page.end();
  }

  whenProcessFree(url: string): Promise<void> {
    return this.leavingPages.whenProcessFree(url);
  }

  windowOf(page: Page): Window | null {
    return this.shellWindowOf(page) ?? null;
  }

  private shellWindowOf(page: Page): ShellWindow | undefined {
    return this.windows.find(window => window.page === page || window.views.some(view => view.page === page));
  }

  findSeat(page: ShellPage): Promise<Seat> {
    return this.seating.findOrMakeSeat(
      page,
      () => this.shellWindowOf(page)?.host ?? this.getPool().findAnyHost(),
    );
  }

  async capture(subject: ShellPage | ShellWindow, rectangle?: Rectangle): Promise<Picture> {
    const window = subject instanceof ShellWindow ? subject : this.shellWindowOf(subject);
    if (!window) throw new ShellError('refused', 'the page is in no window');
    const host = await window.host;
    const views = window.views.filter(view => view.isVisible());
    await Promise.all(
      [window.page, ...views.map(view => view.page as ShellPage)].map(page => page.whenPainted()),
    );
    const contentSize = window.getContentSize();
    if (subject === window) return takePicture(host, contentSize);
    return window.stack.withoutViewsAbove(subject as ShellPage, area =>
      takePicture(host, contentSize, clipToWindow(partOf(area, rectangle), contentSize)),
    );
  }

  onZoomChanged(page: ShellPage): void {
    this.shellWindowOf(page)?.stack.arrange();
  }

  onFocusMoved(page: ShellPage): void {
    for (const other of this.pagesById.values()) {
      if (other === page || !other.isFocused()) continue;
      this.lastFocusedPage = other;
      other.setFocused(false);
    }
  }

  onFocusLost(): void {
    // While a window opens on a busy computer, an older one may get the focus once more for a moment. The engine doesn't tell
    // the page of the new one when it has it back.
    const page = this.lastFocusedPage;
    if (page?.window?.isVisible()) inBackground(page.readFocus());
  }

  onFullScreenChanged(page: ShellPage): void {
    this.shellWindowOf(page)?.fillScreenFor(page);
  }

  dragWindow(page: ShellPage, news: Extract<PageNews, { is: 'drag' }>): void {
    this.shellWindowOf(page)?.drag(news);
  }

  /** Courseware lies in views. What the client has fetched and shows in a window is a classroom. */
  isOfService({ url, kind }: Pick<ShellPage, 'url' | 'kind'>): boolean {
    return this.isTrustedUrl(url) && (kind === 'window' || !this.isCourseware(url));
  }

  // --- what the network context asks

  findRequester(frameId: string, session: EngineSession, documentUrl?: string): Requester | null {
    const rootPage = this.seating.pageIn(frameId);
    const page = rootPage ?? this.pageOfSession(session) ?? null;
    if (!page && !this.frames.sessionOf(frameId)) return null;
    // A nested frame that the engine hasn't announced yet counts as the page that its session reports.
    const knownFrameId = rootPage || this.frames.sessionOf(frameId) ? frameId : session.target.id;
    const urlsAround = this.frames
      .findUrlsAround(knownFrameId, id => this.seating.pageIn(id) !== undefined)
      .filter(address => !this.isHostPage(address));
    const url =
      documentUrl === undefined
        ? this.frames.urlOf(knownFrameId)
        : this.frames.initiatorUrlOf(knownFrameId, documentUrl);
    return { page, frame: { isMainFrame: rootPage !== undefined, url, otherUrls: urlsAround } };
  }

  navigateTop(session: EngineSession, frameId: string, url: string, form?: SentForm): void {
    // The page itself announces that a load has failed.
    this.topNavigation.navigate(session, frameId, url, form).catch(() => {});
  }

  isHostFrame(frameId: string): boolean {
    return this.pool?.isHostFrame(frameId) ?? false;
  }

  isHostPage(url: string): boolean {
    return url === this.pool?.engine.hostAddress;
  }

  goesBackWithOtherFrame(frameId: string): boolean {
    return this.seating.pageIn(frameId)?.goesBackWithOtherFrame ?? false;
  }

  async onDocumentArrives(frameId: string): Promise<void> {
    const page = this.seating.pageIn(frameId);
    // A link with "download" saves the document, and the page stays.
    if (!page?.isWaitingForDocument) return;
    await this.windows.find(window => window.page === page)?.holdPicture();
  }

  async answerShellRequest({ url }: ReservedRequest): Promise<ReservedAnswer> {
    const [, kind, key = ''] = url.pathname.split('/');
    if (kind === 'answer') return this.blockingAnswers.take(key);
    if (kind === 'empty') return { headers: { 'content-type': 'text/html' }, body: '<!doctype html>' };
    return { status: 204, body: '' };
  }
}

/** An empty rectangle means the whole area. */
function partOf(area: Rectangle, rectangle?: Rectangle): Rectangle {
  if (!rectangle?.width || !rectangle.height) return area;
  const { x, y, width, height } = rectangle;
  return { x: area.x + x, y: area.y + y, width, height };
}

function toGoneReason(status: string): ProcessGoneDetails['reason'] {
  if (status === 'oom' || status === 'killed') return status;
  return status === 'abnormal termination' ? 'abnormal-exit' : 'crashed';
}
