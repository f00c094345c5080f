import { randomUUID } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import type { EngineRecord, EngineSession } from '../engine/session';
import { ShellError } from '../errors';
import { Events } from '../events';
import type { MessageRegistry } from '../messages/messages';
import { valueCodec } from '../messages/value-codec';
import { addressMap } from '../network/address-map';
import type {
  LoadFileOptions,
  MessageEvent,
  Page,
  PageEvents,
  PageOptions,
  Picture,
  Rectangle,
  Transferable,
  Window,
} from '../types';
import type { Host } from '../windows/host';
import { ANSWER_ADDRESS } from '../windows/host-page';
import type { BlockingAnswers } from './blocking-answers';
import { type LoadListener, LoadTracker } from './load-tracker';
import { PageHistory } from './page-history';
import { PageLink, type Question } from './page-link';
import { makePortConfig, type PageNews, pageScript } from './port-script';

/** Where a page lives: a frame in some window's host page. */
export interface Seat {
  readonly host: Host;
  readonly frameId: string;
}

export interface PageSurroundings {
  readonly messages: MessageRegistry;
  readonly blockingAnswers: BlockingAnswers;
  readonly defaultUserAgent: string;
  windowOf(page: ShellPage): Window | null;
  /** A view that is shown nowhere yet waits in some window, out of sight. */
  seat(page: ShellPage): Promise<Seat>;
  capture(page: ShellPage, rectangle?: Rectangle): Promise<Picture>;
  zoomChanged(page: ShellPage): void;
  drag(page: ShellPage, news: Extract<PageNews, { is: 'drag' }>): void;
}

const BINDING = 'velmoraCarry';

export class ShellPage extends Events<PageEvents> implements Page, LoadListener {
  url = '';
  title = '';
  isDestroyed = false;
  isResponsive = true;
  session: EngineSession | null = null;

  private link: PageLink | null = null;
  private readonly secret = randomUUID();
  private readonly loads = new LoadTracker(this);
  private readonly history = new PageHistory();
  private agent: string;
  private zoom = 1;
  private hasFocus = false;
  private hasCrashed = false;
  private hasLoaded = false;
  /** Scripts that wait until the page has stopped loading, in order. */
  private waiting: (() => void)[] = [];
  private openWindow: (url: string) => void = () => {};

  constructor(
    readonly id: number,
    readonly kind: 'window' | 'view',
    private readonly options: PageOptions,
    private readonly surroundings: PageSurroundings,
  ) {
    super();
    this.agent = options.userAgent ?? '';
  }

  get window(): Window | null {
    return this.surroundings.windowOf(this);
  }

  get isLoading(): boolean {
    return this.loads.isLoading;
  }

  // --- loading

  async loadURL(url: string): Promise<void> {
    this.checkAlive();
    this.url = url;
    this.hasLoaded = true;
    const seat = await this.surroundings.seat(this);
    this.checkAlive();
    const id = await this.navigate(seat, addressMap.toEngine(url));
    if (id) await this.loads.outcome(id);
  }

  loadFile(path: string, { query, search, hash }: LoadFileOptions = {}): Promise<void> {
    const address = pathToFileURL(path);
    address.search = search ?? String(new URLSearchParams(query));
    address.hash = hash ?? '';
    return this.loadURL(address.href);
  }

  /** Answers the load's id; none for a step within the document. */
  private async navigate(seat: Seat, url: string): Promise<string | undefined> {
    if (this.hasCrashed) {
      this.hasCrashed = false;
      const next = this.loads.nextStart();
      await seat.host.call('restart', this.id, url);
      return next;
    }
    const session = this.session ?? seat.host.session;
    const { loaderId, errorText } = await session.send('Page.navigate', { url, frameId: seat.frameId });
    if (errorText) this.loads.fail(loaderId, errorText, this.url);
    return loaderId;
  }

  reload(): void {
    if (!this.hasLoaded) return;
    this.loadURL(this.url).catch(() => {});
  }

  stop(): void {
    this.session?.send('Page.stopLoading').catch(() => {});
  }

  canGoBack(): boolean {
    return this.history.canGoBack;
  }

  goBack(): void {
    const url = this.history.back();
    if (url !== undefined) this.loadURL(url).catch(() => {});
  }

  onStarted(): void {
    this.emit('did-start-loading');
  }

  onCommitted(url: string): void {
    this.url = addressMap.fromEngine(url);
    this.history.arrived(this.url);
    this.emit('did-navigate', this.url);
  }

  onDomReady(): void {
    this.emit('dom-ready');
  }

  onFinished(): void {
    this.emit('did-finish-load');
  }

  onFailed(failure: PageEvents['did-fail-load'][0]): void {
    this.emit('did-fail-load', { ...failure, url: addressMap.fromEngine(failure.url) });
  }

  onStopped(): void {
    this.emit('did-stop-loading');
    for (const run of this.waiting.splice(0)) run();
  }

  // --- the engine's side

  whenSeated(): Promise<Seat> {
    return this.surroundings.seat(this);
  }

  /** In the engine's form; "" where it is not known. */
  engineUrlOf(frameId: string): string {
    return this.link?.urlOfFrame(frameId) ?? '';
  }

  /** A frame's first document is announced by its window's page. */
  followHost(host: EngineSession, frameId: string): void {
    const stops = [
      host.on('Page.frameStartedNavigating', event => event.frameId === frameId && this.loadStarted(event)),
      host.on('Page.frameStoppedLoading', event => {
        if (event.frameId === frameId && !this.session) this.loads.stopped();
      }),
    ];
    this.once('destroyed', () => stops.forEach(stop => stop()));
  }

  private loadStarted({ loaderId, url, navigationType }: EngineRecord): void {
    if (navigationType === 'sameDocument') return;
    this.loads.started(loaderId, url);
    this.link?.setHeldUp(this.loads.isWaitingForDocument);
  }

  /** Prepares the conversation with the page's own process, before its first script runs. */
  async takeSession(session: EngineSession): Promise<void> {
    this.session = session;
    this.hasCrashed = false;
    const own = session.target.id;
    session.onClosed(() => {
      if (this.session === session) this.session = null;
    });
    session.on('Page.frameStartedNavigating', event => event.frameId === own && this.loadStarted(event));
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== own) return;
      this.loads.committed(frame.loaderId, frame.url + (frame.urlFragment ?? ''), frame.unreachableUrl);
      this.link?.setHeldUp(this.loads.isWaitingForDocument);
    });
    session.on(
      'Page.navigatedWithinDocument',
      ({ frameId, url }) => frameId === own && this.movedWithin(url),
    );
    session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (frameId !== own) return;
      if (name === 'DOMContentLoaded') this.loads.domReady(loaderId);
      if (name === 'load') this.loads.finished(loaderId);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === own) this.loads.stopped();
      this.link?.setHeldUp(this.loads.isWaitingForDocument);
    });
    session.on('Network.loadingFailed', ({ requestId, type, errorText }) => {
      if (type === 'Document') this.loads.failedRequest(requestId, errorText);
    });
    session.on('Page.windowOpen', ({ url }) => this.openWindow(addressMap.fromEngine(url)));
    session.on('Inspector.targetCrashed', () => this.crashed());
    session.on('Runtime.consoleAPICalled', event => this.consoleLine(event));
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
      const text = `Uncaught ${details.exception?.description ?? details.text}`;
      this.emit('console-message', {
        level: 'error',
        text,
        source: details.url ?? '',
        line: details.lineNumber + 1,
      });
    });
    this.link = this.makeLink(session, true);
    await this.prepare(session);
  }

  /** A nested frame with a process of its own. */
  async takeNested(session: EngineSession): Promise<void> {
    if (this.options.bridge?.nestedFrames) {
      this.makeLink(session, false);
      await this.prepare(session);
    } else if (this.agent) await session.send('Emulation.setUserAgentOverride', { userAgent: this.agent });
  }

  private makeLink(session: EngineSession, isPageRoot: boolean): PageLink {
    return new PageLink(session, isPageRoot, {
      binding: BINDING,
      secret: this.secret,
      onQuestion: question => this.answer(question),
      onNews: news => this.hear(news),
      passBy: message => {
        this.surroundings
          .seat(this)
          .then(({ host }) => host.call('post', this.id, message))
          .catch(() => {});
      },
    });
  }

  private async prepare(session: EngineSession): Promise<void> {
    const { bridge } = this.options;
    const config = makePortConfig({
      binding: BINDING,
      secret: this.secret,
      blockingAddress: ANSWER_ADDRESS,
      pageId: this.id,
      windowId: this.window?.id ?? 0,
      hasBridge: bridge !== undefined,
      nestedFrames: bridge?.nestedFrames ?? false,
      asksStart: bridge?.start !== undefined,
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable'),
      // The port's blocking requests must pass whatever the page's own policy says.
      session.send('Page.setBypassCSP', { enabled: true }),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScript(config, bridge?.source ?? ''),
      }),
      this.agent && session.send('Emulation.setUserAgentOverride', { userAgent: this.agent }),
    ]);
  }

  private movedWithin(url: string): void {
    this.url = addressMap.fromEngine(url);
    this.history.arrived(this.url);
    this.emit('did-navigate-in-page', this.url);
  }

  private consoleLine({ type, args, stackTrace }: EngineRecord): void {
    if (args[0]?.value === this.secret) return;
    const level =
      ({ debug: 'debug', warning: 'warning', error: 'error', assert: 'error' } as const)[type as string] ??
      'info';
    const text = args.map((arg: EngineRecord) => String(arg.value ?? arg.description ?? arg.type)).join(' ');
    const place = stackTrace?.callFrames[0];
    this.emit('console-message', {
      level,
      text,
      source: place?.url ?? '',
      line: (place?.lineNumber ?? -1) + 1,
    });
  }

  /** Its frame stays and can load again. */
  crashed(reason: PageEvents['process-gone'][0]['reason'] = 'crashed'): void {
    if (this.hasCrashed || this.isDestroyed) return;
    this.hasCrashed = true;
    this.loads.abandon(new ShellError('crashed', `the process of page ${this.id} has gone`));
    this.emit('process-gone', { reason });
  }

  // --- messages

  send(channel: string, ...args: Transferable[]): void {
    if (this.isDestroyed) console.warn(`"${channel}" was not sent: page ${this.id} has gone`);
    else this.link?.push(channel, args);
  }

  private answer({ kind, key, channel, args, frame, answer }: Question): void {
    const { messages, blockingAnswers } = this.surroundings;
    const event: MessageEvent = {
      page: this,
      window: this.window,
      frame: { ...frame, url: addressMap.fromEngine(frame.url) },
      reply: (replyChannel, ...values) => this.send(replyChannel, ...values),
    };
    if (kind === 'send') return messages.tell(event, channel, args);
    if (kind === 'ask') {
      messages
        .ask(event, channel, args)
        .then(value => answer('answer', valueCodec.encode(value)))
        .catch(error => answer('failure', messageOf(error)));
      return;
    }
    try {
      const value =
        kind === 'start' ? this.options.bridge?.start?.() : messages.askSync(event, channel, args);
      blockingAnswers.settle(key, { body: valueCodec.encode(value) });
    } catch (error) {
      blockingAnswers.settle(key, { status: 500, body: messageOf(error) });
    }
  }

  private hear(news: PageNews): void {
    switch (news.is) {
      case 'focus':
        this.setFocused(news.on);
        break;
      case 'full-screen':
        this.emit(news.on ? 'enter-html-full-screen' : 'leave-html-full-screen');
        break;
      case 'title':
        this.title = news.title;
        this.emit('title-updated', news.title);
        break;
      case 'bridge-error':
        this.emit('bridge-error', this.options.bridge?.name ?? '', news.error);
        break;
      case 'drag':
        this.surroundings.drag(this, news);
    }
  }

  private setFocused(on: boolean): void {
    if (on === this.hasFocus) return;
    this.hasFocus = on;
    this.emit(on ? 'focus' : 'blur');
  }

  // --- what the client does with a page

  async executeJavaScript<T = Transferable>(code: string, userGesture = false): Promise<T> {
    this.checkAlive();
    if (!this.hasLoaded || this.isLoading || this.waiting.length > 0) {
      await new Promise<void>(resolve => this.waiting.push(resolve));
    }
    return this.evaluate(code, { userGesture, awaitPromise: true, returnByValue: true }).then(
      result => result.value,
    );
  }

  /** Runs at once, or as soon as the next document is there. */
  private async evaluate(expression: string, options: EngineRecord): Promise<EngineRecord> {
    this.checkAlive();
    if (!this.session) throw new ShellError('closed', `page ${this.id} shows nothing`);
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      ...options,
    });
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails;
      throw new ShellError('page-error', exception?.description ?? String(exception?.value ?? text));
    }
    return result;
  }

  private readonly styleSheets = new Map<string, string>();

  async insertCSS(css: string): Promise<string> {
    const expression = `(() => {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(${JSON.stringify(css)});
      document.adoptedStyleSheets.push(sheet);
      return sheet;
    })()`;
    const { objectId } = await this.evaluate(expression, {});
    const key = randomUUID();
    this.styleSheets.set(key, objectId);
    return key;
  }

  async removeInsertedCSS(key: string): Promise<void> {
    const objectId = this.styleSheets.get(key);
    this.styleSheets.delete(key);
    const functionDeclaration = `function () {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== this);
    }`;
    // After a navigation the sheet has gone with its document.
    await this.session?.send('Runtime.callFunctionOn', { objectId, functionDeclaration }).catch(() => {});
  }

  get userAgent(): string {
    return this.agent || this.surroundings.defaultUserAgent;
  }

  set userAgent(userAgent: string) {
    this.agent = userAgent;
    this.session?.send('Emulation.setUserAgentOverride', { userAgent }).catch(() => {});
  }

  get zoomFactor(): number {
    return this.zoom;
  }

  set zoomFactor(factor: number) {
    this.zoom = factor;
    this.surroundings.zoomChanged(this);
  }

  focus(): void {
    this.surroundings
      .seat(this)
      .then(({ host }) => host.call('focus', this.id))
      .catch(() => {});
  }

  isFocused(): boolean {
    return this.hasFocus;
  }

  capture(rectangle?: Rectangle): Promise<Picture> {
    return this.surroundings.capture(this, rectangle);
  }

  setWindowOpenHandler(handler: (url: string) => void): void {
    this.openWindow = handler;
  }

  openDevTools(): void {}

  closeDevTools(): void {}

  isDevToolsOpen(): boolean {
    return false;
  }

  async getOSProcessId(): Promise<number> {
    return 0;
  }

  /** Called by the window or view that owns it. */
  end(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.loads.abandon(new ShellError('closed', `page ${this.id} has gone`));
    for (const run of this.waiting.splice(0)) run();
    this.setFocused(false);
    this.emit('destroyed');
    this.removeAll();
  }

  private checkAlive(): void {
    if (this.isDestroyed) throw new ShellError('closed', `page ${this.id} has gone`);
  }
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
