import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';
import { keepLatest } from '../tools/keep-latest';
import type { RequestDetails } from '../types';
import type { AnswerCookies } from './answer-cookies';
import type { InterceptionParts } from './interception';
import type { PausedRequest } from './paused-request';
import type { SentForm } from './sent-form';

/** A request between its first pause and its end. */
export interface OpenRequest {
  details: RequestDetails;
  /** The session that will tell of its end, unless its document moves to another process. */
  session: EngineSession;
  status: number;
  fromCache: boolean;
  /**
   * Whether the connection goes to this computer or to one in its private network. Set only for requests that must
   * not go there.
   */
  whenNearbyKnown?: Promise<boolean>;
  finishNearbyCheck?(isNearby: boolean): void;
  /** Whether it was sent with cookies. If not, the page may have left them out. */
  hasCookies: boolean;
  /** If a hook has moved the request: the address whose cookies it has brought along. */
  cookieUrl?: string;
  /** The cookies of its answer on their way into the store. */
  whenCookiesStored?: Promise<void>;
  /** A form that has not been sent yet, because a hook has redirected the request. */
  form?: SentForm;
  /** The last server outside the service that has redirected this document. It counts as the initiator. */
  redirectingUrl?: string;
}

/** "Local" is this computer to older engines, and the network around it to newer ones. */
const NEARBY_ADDRESS_SPACES = ['Loopback', 'Local', 'Private'];

/** The requests of pages that haven't ended yet, with what the engine reports of them until then. */
export class OpenRequests {
  private readonly requests = new Map<string, OpenRequest>();

  constructor(
    private readonly parts: Pick<InterceptionParts, 'hooks' | 'onCertificateRefused'>,
    private readonly answerCookies: AnswerCookies,
  ) {}

  follow(session: EngineSession): void {
    session.onClosed(() => this.forgetClosedPages());
    session.on('Network.responseReceivedExtraInfo', event => this.onHeadersReceived(event));
    session.on('Network.responseReceived', event => this.onResponseReceived(event));
    session.on('Network.loadingFinished', event => this.onLoadingFinished(event));
    session.on('Network.loadingFailed', event => this.onLoadingFailed(event));
  }

  add(id: string, details: RequestDetails, session: EngineSession, hasCookies: boolean): void {
    // A redirected request keeps its place and its id.
    keepLatest(this.requests, id, { details, session, status: 0, fromCache: false, hasCookies });
  }

  /** Requests of workers have no `networkId`, and aren't remembered. */
  of({ networkId }: PausedRequest): OpenRequest | undefined {
    return networkId === undefined ? undefined : this.requests.get(networkId);
  }

  /**
   * Forgets requests of closed pages. The engine doesn't report their end, and each would keep its page's whole
   * window in memory.
   */
  private forgetClosedPages(): void {
    for (const [id, { details, session }] of this.requests) {
      if (session.isClosed && details.page?.isDestroyed) this.requests.delete(id);
    }
  }

  /**
   * Reads where the connection of a response goes, and its "Set-Cookie" lines. The paused response has neither; the
   * engine pauses it shortly before or after this event.
   */
  private onHeadersReceived(event: Protocol.Network.ResponseReceivedExtraInfoEvent): void {
    const request = this.requests.get(event.requestId);
    if (!request) return;
    request.finishNearbyCheck?.(NEARBY_ADDRESS_SPACES.includes(event.resourceIPAddressSpace));
    const { details, hasCookies, cookieUrl = details.url } = request;
    request.whenCookiesStored = this.answerCookies
      .store(details, hasCookies, event)
      .then(() => this.answerCookies.endForFirstHost(details, cookieUrl, event))
      .catch(error => console.warn(`cookies of ${details.url} were not stored:`, error));
  }

  private onResponseReceived({ requestId, response }: Protocol.Network.ResponseReceivedEvent): void {
    const request = this.requests.get(requestId);
    if (!request) return;
    request.status = response.status;
    request.fromCache = Boolean(response.fromDiskCache || response.fromPrefetchCache);
  }

  private onLoadingFinished({ requestId }: Protocol.Network.LoadingFinishedEvent): void {
    const request = this.requests.get(requestId);
    if (!request) return;
    this.requests.delete(requestId);
    this.parts.hooks.reportCompletion(request.details, request.status, request.fromCache);
  }

  private onLoadingFailed({ requestId, errorText }: Protocol.Network.LoadingFailedEvent): void {
    const request = this.requests.get(requestId);
    if (!request) return;
    this.requests.delete(requestId);
    const error = errorText || 'net::ERR_FAILED';
    this.parts.hooks.reportFailure(request.details, error, request.fromCache);
    if (error.startsWith('net::ERR_CERT_')) this.parts.onCertificateRefused(request.details, error);
  }
}
