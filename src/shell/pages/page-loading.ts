import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { EMPTY_PAGE_ADDRESS, NO_CONTENT_ADDRESS, RESERVED_HOST } from '../engine/reserved-addresses';
import type { EngineEvents, EngineSession } from '../engine/session';
import { HISTORY_BINDING, type HistoryStep } from '../in-page/own-history';
import { addressMap } from '../network/address-map';
import { LOAD_ABORTED, ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type { LoadFailure, LoadFileOptions } from '../types';
import { describeError } from './engine-errors';
import { type LoadListener, LoadTracker } from './load-tracker';
import type { Seat, ShellPage } from './page';
import { PageHistory } from './page-history';

/** A navigation whose request the shell has not seen by then is lost and sent again, unless the browser is busy. */
const LOST_LIMIT_MS = 3000;
const MAX_LOAD_ATTEMPTS = 3;
const CRASH_REPORT_DELAY_MS = 20;
const BLANK = 'about:blank';
/** After this time, scripts no longer wait for the last pictures of a page, which may never come. */
const PICTURES_LIMIT_MS = 3000;
/** A page that is busy for longer is given up when another one is to take its place. */
const BUSY_LIMIT_MS = 3000;
/** The same if the window is hidden: nobody waits for the new page, and a class in front may share the process. */
const HIDDEN_BUSY_LIMIT_MS = 10_000;
/** A nested frame that is busy for twice as long no longer holds up the next page. */
const FRAME_LIMIT_MS = 1500;

/** ERR_BLOCKED_BY_RESPONSE: the document's headers don't let a frame show it. */
const REFUSED_CODE = -27;
/** The pause before the next try. An earlier one would be aborted by the end of the refused load. */
const REFUSED_PAUSE_MS = 300;

/** What a page shows and what it is about to show. */
export class PageLoading implements LoadListener {
  url = '';
  private readonly tracker = new LoadTracker(this);
  private readonly history = new PageHistory();
  private openLoadCount = 0;
  private lastLoadNumber = 0;
  /** Stops listening to the window that the page was in. */
  unfollowHost: () => void = () => {};
  /** A load was asked for and the engine has not started it yet. */
  private isStarting = false;
  /** Whether the document that the page waits for is the shown one, loaded anew. */
  private isReloading = false;
  /** Whether the engine shows a page of its own, because the last load has failed. */
  private showsErrorPage = false;
  /**
   * Whether the engine takes the page back to an earlier one. Pages and shell never go back that way: a nested frame has
   * gone back in the history that all frames of a window share.
   */
  goesBackWithOtherFrame = false;
  /** Whether the page is on its way back to an earlier document. */
  private isGoingBack = false;
  /** The load whose request has left: by then all nested frames have agreed that the page may be left. */
  private requestedLoadId = '';
  /** Whether the page is loaded past its service worker. */
  private isWorkerBypassed = false;
  private picturesTimer: NodeJS.Timeout | undefined;
  private isReadable = false;

  constructor(private readonly page: ShellPage) {}

  /**
   * How far the page's load has come. Starting: the engine has not started it yet. Awaited: the page still shows the last
   * document. Readable: only pictures are missing.
   */
  private get stage(): 'starting' | 'awaited' | 'arriving' | 'readable' | 'complete' {
    if (this.tracker.isWaitingForDocument) return 'awaited';
    if (this.isStarting) return 'starting';
    if (!this.tracker.isLoading) return 'complete';
    return this.isReadable ? 'readable' : 'arriving';
  }

  get isLoading(): boolean {
    return this.stage !== 'complete';
  }

  get openLoadId(): string | null {
    return this.tracker.openLoadId;
  }

  get isWaitingForDocument(): boolean {
    return this.stage === 'awaited';
  }

  /** Whether scripts have to wait, because the document that they are meant for isn't there yet. */
  get isIncomplete(): boolean {
    return this.isLoading && this.stage !== 'readable';
  }

  async loadURL(url: string): Promise<void> {
    refuseUnsafeAddress(url);
    this.url = url;
    this.openLoadCount += 1;
    this.lastLoadNumber += 1;
    this.isStarting = true;
    let stopWaiting = () => {};
    // The engine never answers a load whose frame is taken away before it has begun.
    const whenClosed = new Promise<void>(resolve => {
      stopWaiting = this.page.once('destroyed', resolve);
    }).then(() => this.page.checkAlive());
    try {
      await Promise.race([this.load(url, this.lastLoadNumber), whenClosed]);
    } finally {
      stopWaiting();
      this.openLoadCount -= 1;
      if (this.openLoadCount === 0) this.isStarting = false;
      this.page.scripts.runWaiting();
    }
  }

  /** Loads an address to which one of its frames leads. If that only saves a file, the page keeps its own address. */
  async loadForFrame(url: string): Promise<void> {
    await this.loadURL(url).catch(error => {
      const { session, port } = this.page;
      if (error.code === LOAD_ABORTED && this.url === url && session)
        this.url = port.urlOfFrame(session.target.id);
      throw error;
    });
  }

  replaceURL(url: string): Promise<void> {
    this.history.shouldReplace = true;
    return this.loadURL(url);
  }

  loadFile(path: string, { query, search, hash }: LoadFileOptions): Promise<void> {
    const fileUrl = pathToFileURL(path);
    fileUrl.search = search ?? String(new URLSearchParams(query));
    fileUrl.hash = hash ?? '';
    return this.loadURL(fileUrl.href);
  }

  private async load(url: string, loadNumber: number): Promise<void> {
    await this.page.whenProcessFree(url);
    const seat = await this.findSeat();
    this.page.checkAlive();
    try {
      const loadId = await this.navigate(
        seat,
        url === BLANK ? EMPTY_PAGE_ADDRESS : addressMap.toEngine(url),
        loadNumber,
      );
      if (!(await this.isStillIn(seat))) throw createMovedError();
      if (loadId) await this.tracker.whenLoaded(loadId);
    } catch (error) {
      const isRefused = (error as ShellError).code === REFUSED_CODE && !this.isWorkerBypassed;
      if (isRefused && loadNumber === this.lastLoadNumber) return this.loadPastWorker(url, loadNumber);
      if (await this.isStillIn(seat)) throw error;
      // The view went to another window meanwhile, or its window was closed: the load goes on where it is now.
      await this.load(url, loadNumber);
    }
  }

  /**
   * Loads a refused document past the page's service worker. The worker may have kept it from a time when nobody had
   * changed its headers, or may have answered before the shell could do that, as after a start.
   */
  private async loadPastWorker(url: string, loadNumber: number): Promise<void> {
    const setBypass = async (on: boolean) => {
      this.isWorkerBypassed = on;
      await this.page.session?.send('Network.setBypassServiceWorker', { bypass: on });
    };
    this.isStarting = true;
    await delay(REFUSED_PAUSE_MS);
    if (loadNumber !== this.lastLoadNumber) throw createLoadError('net::ERR_ABORTED', url);
    try {
      await setBypass(true);
      await this.load(url, loadNumber);
    } finally {
      inBackground(setBypass(false));
    }
  }

  private async isStillIn(seat: Seat): Promise<boolean> {
    return this.page.isDestroyed || this.page.hasCrashed || seat === (await this.findSeat());
  }

  /**
   * Finds the page's frame. If a window closes before it has made one, another window does; if a window's process
   * crashes, the window starts again, however often that happens.
   */
  private async findSeat(): Promise<Seat> {
    for (let closedHostCount = 0; ; ) {
      try {
        return await this.page.whenSeated();
      } catch (error) {
        const kind = error instanceof ShellError ? error.kind : '';
        if (kind === 'closed') closedHostCount += 1;
        const isGone = kind === 'closed' || kind === 'crashed';
        if (!isGone || this.page.isDestroyed || closedHostCount === MAX_LOAD_ATTEMPTS) throw error;
        // The window reports the same error until the shell has been told of the crash.
        if (kind === 'crashed') await delay(CRASH_REPORT_DELAY_MS);
      }
    }
  }

  /** Returns the load's id; none for a step within the document. */
  private async navigate(
    { host, frameId }: Seat,
    url: string,
    loadNumber: number,
  ): Promise<string | undefined> {
    const mustRestart = this.page.hasCrashed || (await this.endIfStuck());
    // This load has waited for a busy or dying page, and must not replace a newer one.
    if (loadNumber !== this.lastLoadNumber) throw createLoadError('net::ERR_ABORTED', url);
    if (mustRestart) {
      this.page.hasCrashed = false;
      const whenRestarted = host.call('restart', this.page.id, url);
      const [loadId] = await Promise.all([this.tracker.whenNextStarts(), whenRestarted]);
      return loadId;
    }
    // A page may have been closed meanwhile: the browser doesn't survive a load in a frame that is on its way out.
    this.page.checkAlive();
    // Until its first document is there a frame belongs to its window's page.
    const session = this.page.session ?? host.session;
    const { loaderId, errorText } = await startNavigation(session, { url, frameId });
    if (errorText) this.tracker.fail(loaderId!, errorText, url);
    return loaderId;
  }

  /**
   * Ends the process of a page that hangs: the engine would wait for ever for that page before it shows the next one.
   */
  private async endIfStuck(): Promise<boolean> {
    const { page } = this;
    const { answeringPage } = page;
    if (!page.session || !answeringPage) return false;
    const limitMs = page.window?.isVisible() === false ? HIDDEN_BUSY_LIMIT_MS : BUSY_LIMIT_MS;
    // A page with an open dialog can't navigate, so the dialog is closed first. A page that opens another one hangs.
    page.endDialogs();
    do {
      if (await answeringPage.pulse.answersWithin(limitMs)) return false;
      page.endDialogs();
      // While another page shows a dialog, the whole process waits for the student.
    } while (page.isHeldByDialog);
    const whenGone = new Promise(resolve => page.once('process-gone', resolve));
    inBackground(page.endProcess());
    await within(whenGone, BUSY_LIMIT_MS);
    return true;
  }

  reload(): void {
    if (!this.url) return;
    const showsUrl = !this.isStarting && (this.isReloading || !this.isWaitingForDocument);
    if (showsUrl && !this.showsErrorPage && this.url.includes('#')) inBackground(this.reloadDocument());
    else this.loadInBackground(this.url);
  }

  /** If the address has a fragment, the engine would take a load of it for a step within the document. */
  private async reloadDocument(): Promise<void> {
    const { session, hasCrashed } = this.page;
    if (this.isWaitingForDocument) {
      // The server may never answer the last reload, and until then the document runs no script.
      const whenStopped = new Promise<void>(resolve => this.page.once('did-stop-loading', resolve));
      this.stop();
      await within(whenStopped, BUSY_LIMIT_MS);
    }
    if (!session || hasCrashed || (await this.endIfStuck())) this.loadInBackground(this.url);
    else {
      // Without the first step, the browser would send a form again that has led to this document.
      const expression = `history.replaceState(history.state, '', location.href); location.reload()`;
      await session.send('Runtime.evaluate', { expression });
    }
  }

  stop(): void {
    const { session } = this.page;
    if (!session || !this.isLoading) return;
    const params = { url: NO_CONTENT_ADDRESS, frameId: session.target.id };
    // The engine can only stop the loads of a whole window. So the frame is sent to an address without content, which
    // ends its load.
    if (this.isWaitingForDocument) inBackground(session.send('Page.navigate', params));
    else inBackground(session.send('Runtime.evaluate', { expression: 'stop()' }));
  }

  get canGoBack(): boolean {
    return this.history.length > 1;
  }

  goBack(steps = 1): void {
    const url = this.history.stepBack(steps);
    if (url === undefined) return;
    const isSameDocument = url.includes('#') && url.split('#', 1)[0] === this.url.split('#', 1)[0];
    // A load would add a step to the document's own history, and the next step back would lead to where this one began.
    const code = `location.replace(${JSON.stringify(addressMap.toEngine(url))})`;
    if (isSameDocument) {
      inBackground(this.page.executeJavaScript(code));
      return;
    }
    const finish = () => {
      this.isGoingBack = false;
    };
    this.isGoingBack = true;
    this.loadURL(url).then(finish, finish);
  }

  /** A failure is announced; nobody waits for this load. */
  private loadInBackground(url: string): void {
    this.loadURL(url).catch(() => {});
  }

  /** The page is in another frame now, where nothing has been loaded yet. */
  onMoved(): void {
    this.tracker.abandon(createMovedError());
    if (this.openLoadCount > 0) this.isStarting = true;
    else if (this.url) this.loadInBackground(this.url);
  }

  /** Ends all waits. */
  abandon(error: ShellError): void {
    this.isStarting = false;
    this.tracker.abandon(error);
  }

  // --- what the engine tells

  /** A frame's first document is announced by its window's page. */
  followHost(host: EngineSession, frameId: string): void {
    this.unfollowHost();
    const stop = host.on(
      'Page.frameStartedNavigating',
      event => event.frameId === frameId && this.onLoadStarted(event),
    );
    this.unfollowHost = stop;
    this.page.once('destroyed', stop);
  }

  follow(session: EngineSession): void {
    const ownFrameId = session.target.id;
    // Events of a frame that the page was in before may still arrive for a moment.
    const on = <Name extends keyof EngineEvents>(
      event: Name,
      listener: (params: EngineEvents[Name][0]) => void,
    ) => session.on(event, params => this.page.session === session && listener(params));
    on('Page.frameStartedNavigating', event => event.frameId === ownFrameId && this.onLoadStarted(event));
    on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== ownFrameId) {
        if (frame.unreachableUrl) this.onNestedLoadFailed(frame.loaderId, frame.unreachableUrl);
        return;
      }
      this.showsErrorPage = frame.unreachableUrl !== undefined;
      this.tracker.handleCommit(frame.loaderId, frame.url + (frame.urlFragment ?? ''), frame.unreachableUrl);
      this.updatePort();
    });
    on('Page.navigatedWithinDocument', ({ frameId }) => {
      if (frameId === ownFrameId) this.url = this.page.port.urlOfFrame(frameId);
    });
    on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === HISTORY_BINDING) this.onHistoryStep(JSON.parse(payload));
    });
    on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (frameId !== ownFrameId) return;
      if (name === 'DOMContentLoaded') this.tracker.handleDomReady(loaderId);
      if (name === 'load') this.tracker.handleFinish(loaderId);
      if (name === 'firstContentfulPaint') this.page.resolveFirstPicture();
    });
    on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === ownFrameId) this.tracker.handleStop();
      this.updatePort();
    });
    on('Network.requestWillBeSent', ({ requestId }) => {
      if (requestId === this.openLoadId) this.requestedLoadId = requestId;
    });
    on('Network.loadingFailed', ({ requestId, type, errorText }) => {
      if (type === 'Document') this.tracker.handleRequestFailure(requestId, errorText);
    });
  }

  /** Treats a document as shown that the engine has loaded but not announced. */
  handleUnannouncedDocument({ loaderId, url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame): void {
    if (!this.isWaitingForDocument || this.openLoadId !== loaderId) return;
    this.tracker.handleCommit(loaderId, url + urlFragment, unreachableUrl);
    this.updatePort();
  }

  /**
   * Stops scripts of nested frames that keep the page from being left. The engine first asks each frame
   * ("beforeunload"), and waits for the answer without end.
   */
  private async stopBlockingFrames(loadId: string): Promise<void> {
    for (;;) {
      await delay(FRAME_LIMIT_MS, undefined, { ref: false });
      if (!this.isWaitingForDocument || this.openLoadId !== loadId || this.requestedLoadId === loadId) return;
      await this.page.stopHangingFrames(FRAME_LIMIT_MS);
    }
  }

  private onNestedLoadFailed(loadId: string, url: string): void {
    this.onFailed({ ...describeError(this.tracker.errorTextOf(loadId)), url, isMainFrame: false });
  }

  private onLoadStarted({ loaderId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    const isReserved = url.startsWith(`https://${RESERVED_HOST}/`) && url !== EMPTY_PAGE_ADDRESS;
    this.goesBackWithOtherFrame = navigationType === 'historyDifferentDocument';
    if (/sameDocument$/i.test(navigationType) || this.goesBackWithOtherFrame || isReserved) return;
    this.isReloading = navigationType === 'reload';
    this.tracker.handleStart(loaderId, url);
    inBackground(this.stopBlockingFrames(loaderId));
    this.updatePort();
  }

  private updatePort(): void {
    this.page.port.setWaitingForDocument(this.isWaitingForDocument);
  }

  /** What the page's scripts did to its history. */
  private onHistoryStep(step: HistoryStep): void {
    if (step.is === 'leaving') this.history.shouldReplace = step.replaces;
    // A double-click on "back" leads one page back. What a page adds to its history as it leaves doesn't count.
    else if (this.isGoingBack) return;
    else if (step.is === 'back') {
      if (step.leaves) this.goBack(step.steps);
      else this.history.stepBack(step.steps);
    } else {
      this.history.add(addressMap.fromEngine(step.url), step.is === 'replaced');
      this.updateHistoryLength();
    }
  }

  /**
   * The engine counts the steps of all pages in the window, and a page may close itself if it has none behind it. Scripts
   * that the document loads see the right number, because their requests pass the shell. One written into it may run earlier.
   */
  private updateHistoryLength(): void {
    const expression = `Reflect.defineProperty(History.prototype, 'length', { get: () => ${this.history.length} })`;
    this.page.session?.send('Runtime.evaluate', { expression }).catch(() => {});
  }

  onStarted(): void {
    this.isStarting = false;
    this.page.emit('did-start-loading');
  }

  onCommitted(url: string): void {
    clearTimeout(this.picturesTimer);
    this.isReadable = false;
    this.isGoingBack = false;
    this.url = url === EMPTY_PAGE_ADDRESS ? BLANK : addressMap.fromEngine(url);
    this.history.add(this.url);
    this.updateHistoryLength();
    this.page.onNewDocument();
    this.page.emit('did-navigate', this.url);
  }

  onDomReady(): void {
    this.picturesTimer = setTimeout(() => {
      this.isReadable = true;
      this.page.scripts.runWaiting();
    }, PICTURES_LIMIT_MS).unref();
    this.page.emit('dom-ready');
  }

  onFinished(): void {
    this.page.emit('did-finish-load');
  }

  onFailed(failure: LoadFailure): void {
    const url = addressMap.fromEngine(failure.url);
    if (failure.isMainFrame && failure.code === REFUSED_CODE && !this.isWorkerBypassed) {
      // Not a failure yet: `load` tries again. If the page has led there by itself, no load is open after the pause.
      const { lastLoadNumber } = this;
      setTimeout(() => {
        if (this.openLoadCount === 0 && lastLoadNumber === this.lastLoadNumber) this.loadInBackground(url);
      }, REFUSED_PAUSE_MS);
    } else this.page.emit('did-fail-load', { ...failure, url });
  }

  onStopped(): void {
    this.page.emit('did-stop-loading');
    this.page.scripts.runWaiting();
  }
}

/**
 * Refuses addresses that no page may lead to. A script ("javascript:") would run in the page that the frame shows. At
 * first that is the shell's own page, which can speak for all others. In a frame, some of the browser's own pages
 * ("chrome-untrusted://print") crash the whole browser.
 */
function refuseUnsafeAddress(url: string): void {
  const isUnsafe =
    URL.canParse(url) && /^(javascript|chrome(-untrusted)?|devtools):$/.test(new URL(url).protocol);
  if (isUnsafe) throw createLoadError('net::ERR_DISALLOWED_URL_SCHEME', url);
}

function createLoadError(text: string, url: string): ShellError {
  const { description, code } = describeError(text);
  return new ShellError('load-failed', `${description} (${code}) loading '${url}'`, { code, url });
}

const createMovedError = () => new ShellError('load-failed', 'the page has moved to another window');

/** Starts a load, and repeats it when the engine has lost it because its network process crashed at that moment. */
async function startNavigation(
  session: EngineSession,
  params: { url: string; frameId: string },
): Promise<Protocol.Page.NavigateResponse> {
  let isUnderway = false;
  const stopListening = session.on('Fetch.requestPaused', ({ frameId, resourceType }) => {
    isUnderway ||= frameId === params.frameId && resourceType === 'Document';
  });
  try {
    for (let attempt = 1; ; attempt++) {
      const whenAnswered = session.send('Page.navigate', params);
      const waitForAnswer = () => within(whenAnswered, LOST_LIMIT_MS);
      // A busy browser is only late. Sent again, the load would replace newer ones, and while the page's process starts, it may
      // crash the whole browser.
      const response =
        (await waitForAnswer()) ?? (await session.send('Browser.getVersion').then(waitForAnswer));
      if (response || isUnderway || attempt === MAX_LOAD_ATTEMPTS) return response ?? (await whenAnswered);
      whenAnswered.catch(() => {});
    }
  } finally {
    stopListening();
  }
}
