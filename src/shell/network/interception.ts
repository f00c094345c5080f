import type { Protocol } from 'devtools-protocol';
import { HOST_PAGE_HOSTNAME } from '../engine/host-server';
import type { EngineSession } from '../engine/session';
import { within } from '../tools/time-limit';
import type { Page, RequestDetails } from '../types';
import type { AddressMap } from './address-map';
import { schemeOf } from './address-map';
import { AnswerCookies } from './answer-cookies';
import type { CookieStore } from './cookie-store';
import { DocumentAnswers } from './document-answers';
import type { HeaderList } from './document-headers';
import { addFrameAncestor, forbidsFraming } from './framing';
import type { HookChain } from './hook-chain';
import { MovedRequests } from './moved-requests';
import { OpenRequests } from './open-requests';
import type { PageFinder, ReservedHandler } from './page-finder';
import { answerWith, BLOCK, CONTINUE, type Decision, type PausedRequest, STAY } from './paused-request';
import { RequestReader } from './request-reader';
import { RequestsWhileLeaving } from './requests-while-leaving';
import { addForm, readForm, type SentForm } from './sent-form';

export interface InterceptionParts {
  browser: EngineSession;
  map: AddressMap;
  hooks: HookChain;
  cookies: CookieStore;
  finder: PageFinder;
  /** Where the engine gets the body of an address that the client itself answers. */
  bodyUrlOf(address: string): string;
  reservedHandlers: ReadonlyMap<string, ReservedHandler>;
  /** Loads such an address in a frame; the engine itself cannot navigate there. */
  navigate(session: EngineSession, frameId: string, address: string): void;
  isTrustedUrl(url: string): boolean;
  onCertificateRefused(details: RequestDetails, error: string): void;
}

const TYPES_WITH_REQUESTS = new Set(['page', 'iframe', 'service_worker', 'shared_worker']);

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

/**
 * The engine reports the headers shortly before or after it pauses the response, and not at all for a response from the
 * cache.
 */
const HEADERS_LIMIT_MS = 500;

/**
 * Every request of every page passes here before it leaves (`decideOnRequest`), and its answer before the page sees it
 * (`decideOnAnswer`).
 */
export class Interception {
  private readonly movedRequests: MovedRequests;
  private readonly answerCookies: AnswerCookies;
  private readonly requests: OpenRequests;
  private readonly reader: RequestReader;
  private readonly documentAnswers: DocumentAnswers;
  private readonly requestsWhileLeaving: RequestsWhileLeaving;

  constructor(private readonly parts: InterceptionParts) {
    this.movedRequests = new MovedRequests(parts.cookies);
    this.answerCookies = new AnswerCookies(parts);
    this.requests = new OpenRequests(parts, this.answerCookies);
    this.reader = new RequestReader(parts, this.requests);
    this.documentAnswers = new DocumentAnswers(parts, this.requests);
    this.requestsWhileLeaving = new RequestsWhileLeaving(
      parts,
      this.reader,
      this.requests,
      (session, event, reporter) => this.onPaused(session, event, reporter),
    );
  }

  async follow(session: EngineSession): Promise<void> {
    this.reader.follow(session);
    if (!TYPES_WITH_REQUESTS.has(session.target.type)) return;
    this.requests.follow(session);
    this.movedRequests.follow(session);
    session.on('Fetch.requestPaused', event => void this.onPaused(session, event));
    session.on('Fetch.authRequired', event => this.onPasswordWanted(session, event));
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

  /** `reporter`: the session that has reported the request. It isn't always that of the page. */
  private async onPaused(session: EngineSession, event: PausedRequest, reporter = session): Promise<void> {
    const { requestId, request, responseStatusCode, responseErrorReason } = event;
    const isAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined;
    try {
      const whenDecided = isAnswer
        ? this.decideOnAnswer(session, event)
        : this.decideOnRequest(session, event);
      const [method, params, then] = await whenDecided;
      await reporter.send(method, { requestId, ...params });
      then?.();
    } catch (error) {
      // The page gave the request up meanwhile, or has gone itself.
      if (reporter.isClosed || /Invalid InterceptionId/i.test(String(error))) return;
      console.error(`a request to ${request.url} could not be handled:`, error);
      reporter.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {});
    }
  }

  /** Reserved hosts come first, then what the frame and the address demand. The hooks decide about the rest. */
  private async decideOnRequest(session: EngineSession, paused: PausedRequest): Promise<Decision> {
    const event = this.withForm(paused);
    const reservedHandler = this.parts.reservedHandlers.get(hostOf(event.request.url));
    if (reservedHandler) return this.answerReserved(reservedHandler, session, event);
    return this.decideWithoutHooks(session, event) ?? this.askHooks(session, event);
  }

  /** The paused request, with the form that a nested frame sends by it. */
  private withForm(event: PausedRequest): PausedRequest {
    if (event.resourceType !== 'Document') return event;
    const { map, finder } = this.parts;
    const redirectedForm = this.requests.of(event)?.form;
    const form = redirectedForm ?? finder.frames.takeForm(event.frameId, map.fromEngine(event.request.url));
    return form ? addForm(event, form) : event;
  }

  /** Undefined if the hooks are to decide. */
  private decideWithoutHooks(session: EngineSession, event: PausedRequest): Decision | undefined {
    const { finder, map } = this.parts;
    const { request, frameId, resourceType } = event;
    // A player that seeks sends its next requests to the address where the first one ended up. It can't do that for
    // an unknown scheme, so it gets the mapped address.
    if (resourceType === 'Media' && map.declaredSchemes.includes(schemeOf(request.url)))
      return this.redirect(request.url);
    if (resourceType !== 'Document') return undefined;
    if (finder.isHostFrame(frameId)) return finder.isHostPage(request.url) ? CONTINUE : STAY;
    if (finder.goesBackWithOtherFrame(frameId)) return STAY;
    const form = readForm(event);
    if (form) {
      finder.navigateTop(session, frameId, request.url, form);
      return STAY;
    }
    // A page names the plain host of a scheme in the addresses of its frames, but each folder of the disk has a host
    // of its own.
    const address = map.toEngineWithin(this.findViewUrlAround(session, frameId), map.fromEngine(request.url));
    return hostOf(address) === hostOf(request.url) ? undefined : this.redirect(address);
  }

  /**
   * The address of the page around this frame, if that page lies in a view. One that fills its window may be a
   * classroom, which must stay out of its frames' reach.
   */
  private findViewUrlAround(session: EngineSession, frameId: string): string {
    const requester = this.parts.finder.findRequester(frameId, session);
    const isNested = requester?.page?.kind === 'view' && !requester.frame.isMainFrame;
    return (isNested && requester.frame.otherUrls[0]) || '';
  }

  /** Asks the hooks, which may block the request, redirect it, or change its headers. */
  private async askHooks(session: EngineSession, event: PausedRequest): Promise<Decision> {
    const { details, openRequest, move, addedHeaders, headers } = this.noteRequest(session, event);
    if (move?.cookieUrl) {
      await this.answerCookies.whenStored(details.url);
      headers.Cookie = await this.movedRequests.readCookies(move.cookieUrl, details.url);
      // Some servers refuse an empty header.
      if (headers.Cookie === '') delete headers.Cookie;
    }
    const hookDecision = await this.parts.hooks.runRequestHooks(details, headers);
    if (hookDecision.cancel) return BLOCK;
    if (hookDecision.redirectURL) {
      this.movedRequests.add(details, headers, hookDecision.redirectURL);
      if (openRequest) openRequest.form = event.form;
      return this.redirect(hookDecision.redirectURL);
    }
    // Only the page's own session tells where the connection goes.
    const refuseNearby = hookDecision.refuseNearby && !event.requester;
    if (openRequest && refuseNearby) {
      openRequest.whenNearbyKnown = new Promise(resolve => {
        openRequest.finishNearbyCheck = resolve;
      });
    }
    await this.answerCookies.whenStored(details.url);
    const isChanged =
      event.resourceType === 'Document' || Boolean(move?.cookieUrl) || Object.keys(addedHeaders).length > 0;
    const newHeaders = hookDecision.requestHeaders ?? (isChanged ? headers : undefined);
    // Strangers' pages send no cookies. What a server then ends has nothing to do with the student.
    if (openRequest && newHeaders?.Cookie) openRequest.cookieUrl = move?.cookieUrl;
    return this.sendOn(event, details, newHeaders, refuseNearby);
  }

  /** Notes the request until it ends, and adds the headers that the engine has left out. */
  private noteRequest(session: EngineSession, event: PausedRequest) {
    const { request, networkId, redirectedRequestId } = event;
    const isDocument = event.resourceType === 'Document';
    const documentUrl = isDocument ? this.parts.map.fromEngine(request.url) : undefined;
    const details = this.reader.read(event, session, documentUrl);
    if (isDocument && !this.parts.isTrustedUrl(details.url)) this.requestsWhileLeaving.watch();
    const move = this.movedRequests.takeMove(details, networkId ?? redirectedRequestId ?? '');
    // The engine leaves out the cookies of a moved request, and the client adds them.
    const hasCookies = Boolean(move ?? request.headers.Cookie);
    if (networkId && !event.requester) this.requests.add(networkId, details, session, hasCookies);
    const addedHeaders: Record<string, string> = {
      ...(!isDocument && this.createOriginHeader(details)),
      ...move?.authorization,
    };
    const headers: Record<string, string> = { ...addedHeaders, ...request.headers };
    // When a server redirects a call to another host, the engine makes "null" of an added "Origin". Many servers refuse that.
    if (!isDocument && headers.Origin === 'null') delete headers.Origin;
    return { details, openRequest: this.requests.of(event), move, addedHeaders, headers };
  }

  /**
   * Sends the request to its server, or to the client's own if the client itself answers the address. Without `headers`, the
   * request keeps those that it has.
   */
  private sendOn(
    { resourceType, form }: PausedRequest,
    { url, page }: RequestDetails,
    headers: Record<string, string> | undefined,
    refuseNearby: boolean | undefined,
  ): Decision {
    const isDocument = resourceType === 'Document';
    const newHeaders = headers && isDocument ? withUserAgent(headers, page) : headers;
    const isClientAddress = this.parts.map.isClientAddress(url);
    const changes = {
      ...(isClientAddress && { url: this.parts.bodyUrlOf(url) }),
      // The client's own answers bring no cookies to wait for.
      ...(isClientAddress && !isDocument && { interceptResponse: false }),
      ...(refuseNearby && { interceptResponse: true }),
      ...(form && { method: 'POST', postData: form.postData }),
      ...(newHeaders && { headers: toHeaderList(newHeaders, form) }),
    };
    return ['Fetch.continueRequest', changes];
  }

  /**
   * Many servers refuse a call that changes something if it doesn't name the site of its page. The engine leaves that out,
   * because pages may call everywhere. Calls from or to the service that go to another host stay without: servers there may
   * refuse sites that they don't know.
   */
  private createOriginHeader(request: RequestDetails): { Origin: string } | undefined {
    const { url, referrer, frame, isOfWorkerOrLeftPage } = request;
    if (/^(GET|HEAD)$/.test(request.method)) return undefined;
    // The frame's address may already be the next page's, and doesn't tell whether a nested page is kept apart from its site
    // ("sandbox"). The referrer is right, but some pages hide it. Then the address does for calls to the page's own server.
    const pageUrl = referrer || (frame?.isMainFrame && !isOfWorkerOrLeftPage ? frame.url : '');
    const origin = URL.canParse(pageUrl) ? new URL(pageUrl).origin : 'null';
    const isBetweenStrangers = referrer !== '' && ![referrer, url].some(this.parts.isTrustedUrl);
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
    { request, frameId }: PausedRequest,
  ): Promise<Decision> {
    const { method, headers } = request;
    const url = new URL(request.url);
    const answer = await handler({ url, method, headers, frameId, session });
    const allHeaders = { 'access-control-allow-origin': '*', 'cache-control': 'no-store', ...answer.headers };
    const responseHeaders = Object.entries(allHeaders).map(([name, value]) => ({ name, value }));
    const body = Buffer.from(answer.body).toString('base64');
    return ['Fetch.fulfillRequest', { responseCode: answer.status ?? 200, responseHeaders, body }];
  }

  private async decideOnAnswer(session: EngineSession, event: PausedRequest): Promise<Decision> {
    const { responseStatusCode: status = 0, responseHeaders = [] } = event;
    const openRequest = this.requests.of(event);
    // The engine may report the cookies just after it has paused the answer, but does so before it answers a later call.
    if (openRequest && !openRequest.whenCookiesStored) await session.send('Target.getTargetInfo');
    await openRequest?.whenCookiesStored;
    if (openRequest?.whenNearbyKnown && (await within(openRequest.whenNearbyKnown, HEADERS_LIMIT_MS)))
      return BLOCK;
    if (event.resourceType !== 'Document') {
      if (!isServiceWorker(session) || !forbidsFraming(responseHeaders)) return CONTINUE;
      return answerWith(status, addFrameAncestor(`http://${HOST_PAGE_HOSTNAME}:*`, responseHeaders));
    }
    return this.documentAnswers.decide(session, event, openRequest);
  }

  /**
   * Lets only the service, and a proxy, have the browser ask for a password. Its question covers the whole window, and
   * any picture of a stranger's page could have it asked again and again.
   */
  private onPasswordWanted(session: EngineSession, event: Protocol.Fetch.AuthRequiredEvent): void {
    const { url, frame } = this.reader.read(event, session);
    const urls = [url, frame?.url ?? '', ...(frame?.otherUrls ?? [])].filter(Boolean);
    const isAllowed = event.authChallenge.source === 'Proxy' || urls.every(this.parts.isTrustedUrl);
    const response = isAllowed ? 'Default' : 'CancelAuth';
    // The page may have given the request up meanwhile.
    session
      .send('Fetch.continueWithAuth', { requestId: event.requestId, authChallengeResponse: { response } })
      .catch(() => {});
  }
}

const isServiceWorker = ({ target }: EngineSession): boolean => target.type === 'service_worker';

const hostOf = (url: string): string => /^https:\/\/([^/?#]+)/.exec(url)?.[1] ?? '';

/** The engine sends a view's first request with the user agent of its window. */
function withUserAgent(headers: Record<string, string>, page: Page | null): Record<string, string> {
  const name = Object.keys(headers).find(key => key.toLowerCase() === 'user-agent') ?? 'User-Agent';
  return page?.userAgent ? { ...headers, [name]: page.userAgent } : headers;
}

/**
 * The headers as the engine takes them. It adds the referrer by itself. Given here, it would be sent in full to each host to
 * which a server redirects the request, whatever the page's policy.
 */
const toHeaderList = (headers: Record<string, string>, form?: SentForm): HeaderList =>
  Object.entries(headers)
    .filter(([name]) => name !== 'Referer' || form)
    .map(([name, value]) => ({ name, value: String(value) }));
