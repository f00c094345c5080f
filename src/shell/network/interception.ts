import type { Protocol } from 'devtools-protocol';
import { HOST_NAME } from '../engine/host-server';
import type { Engine, EngineSession } from '../engine/session';
import { keepLatest } from '../tools/keep-latest';
import { within } from '../tools/time-limit';
import type { RequestDetails, RequestingFrame, ResourceType } from '../types';
import type { AddressMap } from './address-map';
import { schemeOf } from './address-map';
import { AnswerCookies } from './answer-cookies';
import type { CookieStore } from './cookie-store';
import { DocumentAnswers } from './document-answers';
import type { HeaderList } from './document-headers';
import { pagesOf, showsPage } from './frame-pages';
import { forbidsFraming, frameableIn } from './framing';
import { MovedRequests } from './moved-requests';
import type { Asker, PageFinder, ReservedHandler } from './page-finder';
import {
  answerWith,
  BLOCK,
  CONTINUE,
  type Decision,
  type OpenRequest,
  type Paused,
  STAY,
} from './paused-request';
import type { HookChain } from './request-hooks';
import { addForm, readForm, type SentForm } from './sent-form';

export interface InterceptionParts {
  map: AddressMap;
  hooks: HookChain;
  cookies: CookieStore;
  finder: PageFinder;
  /** Where the engine gets the body of an own address. */
  bodyOf(address: string): string;
  reserved: ReadonlyMap<string, ReservedHandler>;
  /** Loads an own address in a frame; the engine itself cannot navigate there. */
  navigate(session: EngineSession, frameId: string, address: string): void;
  isOwnPage(url: string): boolean;
  certificateRefused(details: RequestDetails, error: string): void;
}

/** The page that has sent a request, and the session that reported the page at that time. */
interface Sender {
  session: EngineSession;
  asker: Asker;
}

const RESOURCE_TYPES: Record<string, ResourceType> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  Media: 'media',
  WebSocket: 'webSocket',
};

const WITH_REQUESTS = new Set(['page', 'iframe', 'service_worker', 'shared_worker']);

const PATTERNS: Protocol.Fetch.RequestPattern[] = [
  { urlPattern: '*' },
  // An answer waits until its cookies are stored: the script that gets it may read them at once.
  { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
  // Calls by `fetch` are among these.
  { urlPattern: '*', resourceType: 'XHR', requestStage: 'Response' },
];

/**
 * A service worker may answer with a document that it has fetched, even days ago, and that answer isn't paused. So the
 * document's headers are changed when the worker fetches it.
 */
const PATTERNS_OF_SERVICE_WORKERS: Protocol.Fetch.RequestPattern[] = [
  { urlPattern: '*' },
  { urlPattern: '*', requestStage: 'Response' },
];

/** "Local" is this computer to older engines, and the network around it to newer ones. */
const NEARBY_SPACES = ['Loopback', 'Local', 'Private'];

/**
 * Milliseconds. The engine reports the headers shortly before or after it pauses the response, and not at all for a
 * response from the cache.
 */
const HEADERS_LIMIT = 500;

/**
 * Every request of every page passes here before it leaves (`decideOnRequest`), and its answer before the page sees it
 * (`decideOnAnswer`).
 */
export class Interception {
  private readonly open = new Map<string, OpenRequest>();
  private readonly moves: MovedRequests;
  /** When the latest worker of a page was started. */
  private readonly workers = new WeakMap<EngineSession, number>();
  /** Senders of the latest requests of strangers' pages, by the id that the browser's own session gives to a request. */
  private readonly strangers = new Map<string, Sender>();
  /** Called when the first stranger's page is loaded. */
  private watchAll = () => {};
  private readonly answerCookies: AnswerCookies;
  private readonly documents: DocumentAnswers;

  constructor(private readonly parts: InterceptionParts) {
    this.moves = new MovedRequests(parts.cookies);
    this.answerCookies = new AnswerCookies(parts);
    this.documents = new DocumentAnswers(parts, event => this.openFor(event));
  }

  attach(engine: Engine): void {
    engine.onSession(session => this.follow(session));
    this.followBrowser(engine.browser);
  }

  /**
   * Follows the last requests of a stranger's page and its workers: those sent while their frame is removed, or while it
   * gets a page that shares the process of the page around it. Only the browser's own session reports them. It reports all
   * other requests, too, most of them for the second time, and delays each. So it does this only from the first stranger's
   * page on.
   */
  private followBrowser(browser: EngineSession): void {
    browser.on('Fetch.requestPaused', event => this.pausedAgain(browser, event));
    this.watchAll = () => {
      browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }).catch(() => {});
      this.watchAll = () => {};
    };
  }

  /**
   * Decides about a stranger's request once more, because the first decision misses two cases: the page's own session has
   * ended before it, or a server redirects the request when the frame already shows another page. That session then takes
   * the other page for the sender.
   */
  private pausedAgain(browser: EngineSession, event: Paused): void {
    // A server's redirect counts as sent by the page that has asked that server.
    const sender = this.strangers.get(event.redirectedRequestId ?? '') ?? this.strangerBehind(event);
    if (sender) keepLatest(this.strangers, event.requestId, sender);
    // The first decision sends requests for own addresses to the client's server. No page can send them there itself.
    const isForBody = event.request.url.startsWith(this.parts.bodyOf(''));
    if (sender && !isForBody) void this.paused(sender.session, { ...event, asker: sender.asker }, browser);
    else browser.send('Fetch.continueRequest', { requestId: event.requestId }).catch(() => {});
  }

  /** The sender, if a stranger's page has a hand in the request. */
  private strangerBehind(event: Paused): Sender | undefined {
    const { finder } = this.parts;
    const session = finder.frames.sessionOf(event.frameId);
    if (!session || event.resourceType === 'Document') return undefined;
    // If the page's own session hasn't decided about the request, the page has left the frame, or shares the process of the
    // page around it. `frameBehind` takes a request without a `networkId` for one of a page that has left.
    const isFromAround = finder.frames.isFromAround(event.frameId, event.networkId);
    const asked = isFromAround ? event : { ...event, networkId: undefined };
    const open = this.openFor(event);
    const frame = open
      ? open.details.frame
      : this.frameBehind(asked, session, finder.findAsker(event.frameId, session));
    const isStrangers = frame && pagesOf(frame).some(url => this.isStranger(url));
    // Each sender is kept for long, and would keep its page's whole window in memory.
    return isStrangers ? { session, asker: { page: null, frame } } : undefined;
  }

  private isStranger(url: string): boolean {
    return showsPage(url) && !this.parts.isOwnPage(url);
  }

  private async follow(session: EngineSession): Promise<void> {
    if (session.target.type === 'worker' && session.parent) this.workers.set(session.parent, Date.now());
    if (!WITH_REQUESTS.has(session.target.type)) return;
    session.onClosed(() => this.forgetLost());
    session.on('Fetch.requestPaused', event => void this.paused(session, event));
    session.on('Fetch.authRequired', event => this.passwordWanted(session, event));
    session.on('Network.responseReceivedExtraInfo', event => this.headersReceived(event));
    session.on('Network.responseReceived', event => this.responseReceived(event));
    session.on('Network.loadingFinished', event => this.completed(event));
    session.on('Network.loadingFailed', event => this.failed(event));
    await Promise.all([
      // The shell never calls `Network.getResponseBody`, so the engine keeps no bodies.
      session.send('Network.enable', {
        maxTotalBufferSize: 0,
        maxResourceBufferSize: 0,
        // 0 would mean no limit.
        maxPostDataSize: 1,
      }),
      session.send('Fetch.enable', {
        patterns: isServiceWorker(session) ? PATTERNS_OF_SERVICE_WORKERS : PATTERNS,
        handleAuthRequests: true,
      }),
    ]);
  }

  /** `teller` has reported the request, which isn't always the session of the page. */
  private async paused(session: EngineSession, event: Paused, teller = session): Promise<void> {
    const { requestId, request, responseStatusCode, responseErrorReason } = event;
    const isAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined;
    try {
      const decision = isAnswer ? this.decideOnAnswer(session, event) : this.decideOnRequest(session, event);
      const [method, params, then] = await decision;
      await teller.send(method, { requestId, ...params });
      then?.();
    } catch (error) {
      // The page gave the request up meanwhile, or has gone itself.
      if (teller.isClosed || /Invalid InterceptionId/i.test(String(error))) return;
      console.error(`a request to ${request.url} could not be handled:`, error);
      teller.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {});
    }
  }

  /**
   * Lets only the service, and a proxy, have the browser ask for a password. Its question covers the whole window, and
   * any picture of a stranger's page could have it asked again and again.
   */
  private passwordWanted(session: EngineSession, event: Protocol.Fetch.AuthRequiredEvent): void {
    const { url, frame } = this.describe(event, session, this.parts.finder.findAsker(event.frameId, session));
    const pages = [url, frame?.url ?? '', ...(frame?.around ?? [])].filter(Boolean);
    const isAllowed = event.authChallenge.source === 'Proxy' || pages.every(this.parts.isOwnPage);
    const response = isAllowed ? 'Default' : 'CancelAuth';
    // The page may have given the request up meanwhile.
    session
      .send('Fetch.continueWithAuth', { requestId: event.requestId, authChallengeResponse: { response } })
      .catch(() => {});
  }

  /** Reserved hosts come first, then what the frame and the address demand. The hooks decide about the rest. */
  private async decideOnRequest(session: EngineSession, paused: Paused): Promise<Decision> {
    const event = this.withForm(paused);
    const reserved = this.parts.reserved.get(hostOf(event.request.url));
    if (reserved) return this.answerReserved(reserved, session, event);
    return this.decideWithoutHooks(session, event) ?? this.askHooks(session, event);
  }

  /** The paused request, with the form that a nested frame sends by it. */
  private withForm(event: Paused): Paused {
    if (event.resourceType !== 'Document') return event;
    const { map, finder } = this.parts;
    const redirected = this.openFor(event)?.form;
    const form = redirected ?? finder.frames.takeForm(event.frameId, map.fromEngine(event.request.url));
    return form ? addForm(event, form) : event;
  }

  /** Undefined if the hooks are to decide. */
  private decideWithoutHooks(session: EngineSession, event: Paused): Decision | undefined {
    const { finder, map } = this.parts;
    const { request, frameId, resourceType } = event;
    // A player that seeks sends its next requests to the address where the first one ended up. It can't do that for
    // an unknown scheme, so it gets the mapped address.
    if (resourceType === 'Media' && map.declared.includes(schemeOf(request.url)))
      return this.redirect(request.url);
    if (resourceType !== 'Document') return undefined;
    if (finder.isHostFrame(frameId)) return finder.isHostPage(request.url) ? CONTINUE : STAY;
    if (finder.isTakenBack(frameId)) return STAY;
    const form = readForm(event);
    if (form) {
      finder.navigateTop(session, frameId, request.url, form);
      return STAY;
    }
    // A page names the plain host of a scheme in the addresses of its frames, but each folder of the disk has a host
    // of its own.
    const address = map.toEngineWithin(this.viewAround(session, frameId), map.fromEngine(request.url));
    return hostOf(address) === hostOf(request.url) ? undefined : this.redirect(address);
  }

  /**
   * The address of the page around this frame, if that page lies in a view. One that fills its window may be a
   * classroom, which must stay out of its frames' reach.
   */
  private viewAround(session: EngineSession, frameId: string): string {
    const asker = this.parts.finder.findAsker(frameId, session);
    const isNested = asker?.page?.kind === 'view' && !asker.frame.isMainFrame;
    return (isNested && asker.frame.around[0]) || '';
  }

  private async askHooks(session: EngineSession, event: Paused): Promise<Decision> {
    const { request, frameId } = event;
    const isDocument = event.resourceType === 'Document';
    const goesTo = isDocument ? this.parts.map.fromEngine(request.url) : undefined;
    const asker = event.asker ?? this.parts.finder.findAsker(frameId, session, goesTo);
    const details = this.describe(event, session, asker);
    if (isDocument && !this.parts.isOwnPage(details.url)) this.watchAll();
    const move = this.moves.moveOf(details, event.networkId ?? event.redirectedRequestId ?? '');
    // The engine leaves out the cookies of a moved request, and the client adds them.
    const hasCookies = Boolean(move ?? request.headers.Cookie);
    if (event.networkId && !event.asker) this.remember(event.networkId, details, session, hasCookies);
    const open = this.openFor(event);
    const added: Record<string, string> = { ...(!isDocument && this.originOf(details)), ...move?.identity };
    const headers: Record<string, string> = { ...added, ...request.headers };
    // The engine makes "null" of an added one when a server redirects the call to another host. Many servers refuse that.
    if (!isDocument && headers.Origin === 'null') delete headers.Origin;
    if (added.Cookie !== undefined)
      headers.Cookie = await this.moves.withOwnCookies(added.Cookie, details.url);
    const departure = await this.parts.hooks.depart(details, headers);
    const { cancel, redirectURL, requestHeaders } = departure;
    // Only the page's own session tells where the connection goes.
    const onlyAfar = departure.onlyAfar && !event.asker;
    if (cancel) return BLOCK;
    if (redirectURL) {
      await this.moves.add(details, headers, redirectURL);
      if (open) open.form = event.form;
      return this.redirect(redirectURL);
    }
    if (open && onlyAfar) {
      open.isNearby = new Promise(tell => {
        open.tellNearby = tell;
      });
    }
    await this.answerCookies.whenStored(details.url);
    const sent = requestHeaders ?? (Object.keys(added).length > 0 ? headers : undefined);
    const changed = isDocument ? withUserAgent(sent ?? headers, asker) : sent;
    const isOwn = this.parts.map.isOwn(details.url);
    const more = {
      ...(isOwn && { url: this.parts.bodyOf(details.url) }),
      // The client's own answers bring no cookies to wait for.
      ...(isOwn && !isDocument && { interceptResponse: false }),
      ...(onlyAfar && { interceptResponse: true }),
      ...(event.form && { method: 'POST', postData: event.form.postData }),
      ...(changed && { headers: listOf(changed, event.form) }),
    };
    return ['Fetch.continueRequest', more];
  }

  /**
   * Many servers refuse a call that changes something if it doesn't name the site of its page. The engine leaves that out,
   * because pages may call everywhere. Calls from or to the service that go to another host stay without: servers there may
   * refuse sites that they don't know.
   */
  private originOf(request: RequestDetails): { Origin: string } | undefined {
    const { url, referrer, frame, isOfWorker } = request;
    if (/^(GET|HEAD)$/.test(request.method)) return undefined;
    // The frame's address may already be the next page's, and doesn't tell whether a nested page is kept apart from its site
    // ("sandbox"). The referrer is right, but some pages hide it. Then the address does for calls to the page's own server.
    const page = referrer || (frame?.isMainFrame && !isOfWorker ? frame.url : '');
    const origin = URL.canParse(page) ? new URL(page).origin : 'null';
    const isBetweenStrangers = referrer !== '' && ![referrer, url].some(this.parts.isOwnPage);
    const isExpected = origin === new URL(url).origin || isBetweenStrangers;
    return isExpected && origin !== 'null' ? { Origin: origin } : undefined;
  }

  /**
   * Redirects a request and keeps its method and body. The page learns the new address, so relative addresses in the
   * response are resolved against it.
   */
  private redirect(address: string): Decision {
    const responseHeaders = [
      { name: 'location', value: this.parts.map.toEngine(address) },
      { name: 'access-control-allow-origin', value: '*' },
    ];
    return ['Fetch.fulfillRequest', { responseCode: 307, responseHeaders }];
  }

  private async answerReserved(
    handler: ReservedHandler,
    session: EngineSession,
    { request, frameId }: Paused,
  ): Promise<Decision> {
    const { method, headers } = request;
    const url = new URL(request.url);
    const answer = await handler({ url, method, headers, frameId, session });
    const all = { 'access-control-allow-origin': '*', 'cache-control': 'no-store', ...answer.headers };
    const responseHeaders = Object.entries(all).map(([name, value]) => ({ name, value }));
    const body = Buffer.from(answer.body).toString('base64');
    return ['Fetch.fulfillRequest', { responseCode: answer.status ?? 200, responseHeaders, body }];
  }

  private describe(event: Paused, session: EngineSession, asker: Asker | null): RequestDetails {
    const { map } = this.parts;
    const { url, method, headers } = event.request;
    const isDocument = event.resourceType === 'Document';
    const frame = this.frameBehind(event, session, asker);
    const documentType = frame?.isMainFrame ? 'mainFrame' : 'subFrame';
    const type = isDocument ? documentType : RESOURCE_TYPES[event.resourceType];
    return {
      id: idOf(event),
      // Without the part behind "#", which redirects keep by themselves.
      url: map.fromEngine(url),
      method,
      resourceType: type ?? 'other',
      referrer: map.fromEngine(headers.Referer ?? headers.referer ?? ''),
      page: asker?.page ?? null,
      frame,
      isOfWorker: !isOfShownPage(event),
      isRedirected: isDocument && event.redirectedRequestId !== undefined,
      timestamp: Date.now(),
    };
  }

  /** The frame that has sent the request, with all pages from which the request may be. */
  private frameBehind(event: Paused, session: EngineSession, asker: Asker | null): RequestingFrame | null {
    const frame = asker?.frame ?? workerAsFrame(session);
    if (!frame) return null;
    const read = (address: string) => this.parts.map.fromEngine(address);
    const { frames } = this.parts.finder;
    const isDocument = event.resourceType === 'Document';
    const left = isOfShownPage(event) ? [] : frames.justLeft(event.frameId, this.workers.get(session));
    // The engine may announce a new page later than the page's first requests. Until then each request counts as one of both
    // pages; if one of them is a stranger's, as sent by that one. A link is always sent by the page that is shown.
    const isLink = isDocument && event.request.method === 'GET';
    const next = isLink ? '' : frames.nextIn(event.frameId);
    const shown = read(frame.url);
    const [asking, other] = this.isStranger(next) ? [next, shown] : [shown, next];
    const around = [other, ...frame.around, ...left].filter(Boolean).map(read);
    // A redirect within the service doesn't change who navigates the frame.
    const last = isDocument ? this.openFor(event) : undefined;
    const initiator = last?.redirectedBy ?? last?.details.frame?.url;
    return { ...frame, url: initiator ?? asking, around };
  }

  /** Requests of workers have no `networkId`, and aren't remembered. */
  private openFor({ networkId }: Paused): OpenRequest | undefined {
    return networkId === undefined ? undefined : this.open.get(networkId);
  }

  private remember(id: string, details: RequestDetails, session: EngineSession, hasCookies: boolean): void {
    // A redirected request keeps its place and its id.
    keepLatest(this.open, id, { details, session, status: 0, fromCache: false, hasCookies });
  }

  /**
   * Forgets requests of closed pages. The engine doesn't report their end, and each would keep its page's whole
   * window in memory.
   */
  private forgetLost(): void {
    for (const [id, { details, session }] of this.open) {
      if (session.isClosed && details.page?.isDestroyed) this.open.delete(id);
    }
  }

  /**
   * Reads where the connection of a response goes, and its "Set-Cookie" lines. The paused response has neither; the
   * engine pauses it shortly before or after this event.
   */
  private headersReceived(event: Protocol.Network.ResponseReceivedExtraInfoEvent): void {
    const request = this.open.get(event.requestId);
    if (!request) return;
    request.tellNearby?.(NEARBY_SPACES.includes(event.resourceIPAddressSpace));
    const { details, hasCookies } = request;
    request.cookies = this.answerCookies
      .store(details, hasCookies, event)
      .catch(error => console.warn(`cookies of ${details.url} were not stored:`, error));
  }

  private async decideOnAnswer(session: EngineSession, event: Paused): Promise<Decision> {
    const { responseStatusCode: status = 0, responseHeaders = [] } = event;
    const open = this.openFor(event);
    // The engine may report the cookies just after it has paused the answer, but does so before it answers a later call.
    if (open && !open.cookies) await session.send('Target.getTargetInfo');
    await open?.cookies;
    if (open?.isNearby && (await within(open.isNearby, HEADERS_LIMIT))) return BLOCK;
    if (event.resourceType !== 'Document') {
      if (!isServiceWorker(session) || !forbidsFraming(responseHeaders)) return CONTINUE;
      return answerWith(status, frameableIn(`http://${HOST_NAME}:*`, responseHeaders));
    }
    return this.documents.decide(session, event, open);
  }

  private responseReceived({ requestId, response }: Protocol.Network.ResponseReceivedEvent): void {
    const request = this.open.get(requestId);
    if (!request) return;
    request.status = response.status;
    request.fromCache = Boolean(response.fromDiskCache || response.fromPrefetchCache);
  }

  private completed({ requestId }: Protocol.Network.LoadingFinishedEvent): void {
    this.moves.forget(requestId);
    const request = this.open.get(requestId);
    if (!request) return;
    this.open.delete(requestId);
    this.parts.hooks.completed(request.details, request.status, request.fromCache);
  }

  private failed({ requestId, errorText }: Protocol.Network.LoadingFailedEvent): void {
    this.moves.forget(requestId);
    const request = this.open.get(requestId);
    if (!request) return;
    this.open.delete(requestId);
    const error = errorText || 'net::ERR_FAILED';
    this.parts.hooks.failed(request.details, error, request.fromCache);
    if (error.startsWith('net::ERR_CERT_')) this.parts.certificateRefused(request.details, error);
  }
}

/**
 * Requests of workers have no `networkId`. Each redirect of such a request is a new request, which names the last
 * one.
 */
const idOf = ({ networkId, requestId }: Paused): string => networkId ?? requestId;

/** Requests without a `networkId` come from the page's workers, or from a page that has just left the frame. */
const isOfShownPage = ({ networkId, resourceType }: Paused): boolean =>
  networkId !== undefined || resourceType === 'Document';

const isServiceWorker = ({ target }: EngineSession): boolean => target.type === 'service_worker';

const hostOf = (url: string): string => /^https:\/\/([^/?#]+)/.exec(url)?.[1] ?? '';

function workerAsFrame({ target }: EngineSession): RequestingFrame | null {
  if (!target.type.endsWith('worker')) return null;
  return { isMainFrame: false, url: target.url ?? '', around: [] };
}

/** The engine sends a view's first request with the user agent of its window. */
function withUserAgent(
  headers: Record<string, string>,
  asker: Asker | null,
): Record<string, string> | undefined {
  const name = Object.keys(headers).find(key => key.toLowerCase() === 'user-agent') ?? 'User-Agent';
  const userAgent = asker?.page?.userAgent;
  return userAgent ? { ...headers, [name]: userAgent } : headers;
}

/**
 * The headers as the engine takes them. It adds the referrer by itself. Given here, it would be sent in full to each host to
 * which a server redirects the request, whatever the page's policy.
 */
const listOf = (headers: Record<string, string>, form?: SentForm): HeaderList =>
  Object.entries(headers)
    .filter(([name]) => name !== 'Referer' || form)
    .map(([name, value]) => ({ name, value: String(value) }));
