/**
 * The `stage` of a page's load:
 *
 *              navigation           document                    load event
 *               started            committed
 *    starting ───────────► awaited ──────────► arriving ────────────────────────────► complete
 *       ▲                     ▲                   │                                    ▲ │ │
 *       │                     │                   │ PICTURES_LIMIT_MS                  │ │ │
 *       │                     │                   │ after DOMContentLoaded  load event │ │ │
 *       │                     │                   └───────────────► readable ──────────┘ │ │
 *       │                     └───────────── the page itself navigates ──────────────────┘ │
 *       └─────────────────────────── the client loads an address ──────────────────────────┘
 *
 * The two lowest arrows also start at "arriving" and "readable". Until the commit, the page shows its previous document. If
 * no new document comes, as after a download, the stage is again that of the previous document. A crash leads to "complete".
 *
 * `PageLoading` keeps the page's address and the client's last load, `PageLoad` whether that load is starting, and
 * `LoadTracker` the awaited document and the shown one with its stage.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { EMPTY_PAGE_ADDRESS, NO_CONTENT_ADDRESS, RESERVED_HOST } from '../engine/reserved-addresses';
import type { EngineEvents, EngineSession } from '../engine/session';
import { HISTORY_BINDING } from '../in-page/own-history';
import { addressMap } from '../network/address-map';
import { LOAD_ABORTED, type ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type { LoadFailure, LoadFileOptions } from '../types';
import { describeError } from './engine-errors';
import { type LoadListener, LoadTracker } from './load-tracker';
import type { ShellPage } from './page';
import { PageHistory } from './page-history';
import {
  BLANK,
  BUSY_LIMIT_MS,
  createMovedError,
  endIfStuck,
  PageLoad,
  REFUSED_CODE,
  REFUSED_PAUSE_MS,
} from './page-load';

/** After this time, scripts no longer wait for the last pictures of a page, which may never come. */
const PICTURES_LIMIT_MS = 3000;
/** A nested frame that is busy for twice as long no longer holds up the next page. */
const FRAME_LIMIT_MS = 1500;

/** What a page shows and what it is about to show. Begins the client's loads, and follows all that the engine reports. */
export class PageLoading implements LoadListener {
  url = '';
  readonly history: PageHistory;
  private readonly tracker = new LoadTracker(this);
  /** The client's last load, until it is over. */
  private clientLoad: PageLoad | null = null;
  /** Stops listening to the window that the page was in. */
  unfollowHost: () => void = () => {};
  /**
   * Whether the engine takes the page back to an earlier one. Pages and shell never go back that way: a nested frame has
   * gone back in the history that all frames of a window share.
   */
  goesBackWithOtherFrame = false;

  constructor(private readonly page: ShellPage) {
    this.history = new PageHistory(page);
  }

  /** See the diagram at the top. */
  private get stage(): 'starting' | 'awaited' | 'arriving' | 'readable' | 'complete' {
    if (this.tracker.nextDocument) return 'awaited';
    return this.clientLoad?.isStarting ? 'starting' : this.tracker.shownDocument.stage;
  }

  get isLoading(): boolean {
    return this.stage !== 'complete';
  }

  get openLoadId(): string | null {
    return this.tracker.openLoadId;
  }

  /** True while the engine holds messages to the frame back. */
  get isWaitingForDocument(): boolean {
    return this.stage === 'awaited';
  }

  /**
   * Whether scripts have to wait for the document that they are meant for. `clientLoad` counts as well, because the page
   * stops loading for a moment when a load replaces another one.
   */
  get isIncomplete(): boolean {
    return (this.isLoading || this.clientLoad !== null) && this.stage !== 'readable';
  }

  async loadURL(url: string): Promise<void> {
    const load = new PageLoad(this.page, this.tracker, url);
    this.url = url;
    if (this.clientLoad) this.clientLoad.isReplaced = true;
    this.clientLoad = load;
    try {
      await load.run();
    } finally {
      if (this.clientLoad === load) this.clientLoad = null;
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

  reload(): void {
    if (!this.url) return;
    const { nextDocument, shownDocument } = this.tracker;
    const showsUrl = !this.clientLoad?.isStarting && (!nextDocument || nextDocument.isReload);
    if (showsUrl && !shownDocument.isErrorPage && this.url.includes('#')) inBackground(this.reloadDocument());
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
    if (!session || hasCrashed || (await endIfStuck(this.page))) this.loadInBackground(this.url);
    else {
      // Without the first step, the browser would send a form again that has led to this document. A page may have a global
      // `history` of its own.
      const keepState = `const { history } = window; history.replaceState(history.state, '', location.href)`;
      const expression = `try { ${keepState} } finally { location.reload() }`;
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

  /** A failure is announced; nobody waits for this load. */
  private loadInBackground(url: string): void {
    this.loadURL(url).catch(() => {});
  }

  /** The page is in another frame now, where nothing has been loaded yet. */
  onMoved(): void {
    this.tracker.abandon(createMovedError());
    if (this.clientLoad) this.clientLoad.isStarting = true;
    else if (this.url) this.loadInBackground(this.url);
  }

  /** Ends all waits. */
  abandon(error: ShellError): void {
    if (this.clientLoad) this.clientLoad.isStarting = false;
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
      this.tracker.handleCommit(frame.loaderId, frame.url + (frame.urlFragment ?? ''), frame.unreachableUrl);
      this.updatePort();
    });
    on('Page.navigatedWithinDocument', ({ frameId }) => {
      if (frameId === ownFrameId) this.url = this.page.port.urlOfFrame(frameId);
    });
    on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === HISTORY_BINDING) this.history.handleStep(JSON.parse(payload));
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
    on('Network.requestWillBeSent', ({ requestId }) => this.tracker.handleRequest(requestId));
    on('Network.loadingFailed', ({ requestId, type, errorText }) => {
      if (type !== 'Document') return;
      this.tracker.handleRequestFailure(requestId, errorText);
      this.updatePort();
      // After a download the page goes on as it was. If it lacks a picture, it doesn't stop loading.
      this.page.scripts.runWaiting();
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
  private async stopBlockingFrames(): Promise<void> {
    const { nextDocument } = this.tracker;
    for (;;) {
      await delay(FRAME_LIMIT_MS, undefined, { ref: false });
      if (!nextDocument || this.tracker.nextDocument !== nextDocument || nextDocument.isRequested) return;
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
    this.tracker.handleStart(loaderId, url, navigationType === 'reload');
    if (this.clientLoad) this.clientLoad.isStarting = false;
    inBackground(this.stopBlockingFrames());
    this.updatePort();
  }

  private updatePort(): void {
    this.page.port.setWaitingForDocument(this.isWaitingForDocument);
  }

  onStarted(): void {
    this.page.emit('did-start-loading');
  }

  onCommitted(url: string): void {
    this.url = url === EMPTY_PAGE_ADDRESS ? BLANK : addressMap.fromEngine(url);
    this.history.handleDocument(this.url);
    this.page.onNewDocument();
    this.page.emit('did-navigate', this.url);
  }

  onDomReady(): void {
    const { shownDocument } = this.tracker;
    setTimeout(() => {
      if (shownDocument.stage !== 'arriving') return;
      shownDocument.stage = 'readable';
      this.page.scripts.runWaiting();
    }, PICTURES_LIMIT_MS).unref();
    this.page.emit('dom-ready');
  }

  onFinished(): void {
    this.page.emit('did-finish-load');
  }

  onFailed(failure: LoadFailure): void {
    const url = addressMap.fromEngine(failure.url);
    if (failure.isMainFrame && failure.code === REFUSED_CODE && !this.clientLoad?.isPastWorker) {
      const { id } = this.tracker.latestDocument;
      // Not a failure yet: the client's load tries again. If the page has led there by itself, none is open after the pause.
      setTimeout(() => {
        if (!this.clientLoad && id === this.tracker.latestDocument.id) this.loadInBackground(url);
      }, REFUSED_PAUSE_MS);
    } else this.page.emit('did-fail-load', { ...failure, url });
  }

  onStopped(): void {
    this.page.emit('did-stop-loading');
    this.page.scripts.runWaiting();
  }
}
