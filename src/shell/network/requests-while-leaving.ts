import type { EngineSession } from '../engine/session';
import { keepLatest } from '../tools/keep-latest';
import { pageUrlsOf } from './frame-pages';
import type { InterceptionParts } from './interception';
import type { OpenRequests } from './open-requests';
import type { Requester } from './page-finder';
import type { PausedRequest } from './paused-request';
import type { RequestReader } from './request-reader';

/** The page that has sent a request, and the session that reported the page at that time. */
interface Sender {
  session: EngineSession;
  requester: Requester;
}

/**
 * Finds the last requests of strangers' pages and their workers: those sent while their frame is removed, or while it gets a
 * page that shares the process of the page around it. Only the browser's own session reports them. It also reports all
 * other requests, most of them for the second time, and delays each. So `watch` turns its reports on only when a stranger's
 * page is loaded.
 */
export class RequestsWhileLeaving {
  /** Senders of the latest requests of strangers' pages, by the id that the browser's own session gives to a request. */
  private readonly senders = new Map<string, Sender>();
  private isWatching = false;

  constructor(
    private readonly parts: Pick<InterceptionParts, 'browser' | 'finder' | 'bodyUrlOf' | 'isTrustedUrl'>,
    private readonly reader: RequestReader,
    private readonly requests: OpenRequests,
    private readonly decide: (
      sender: EngineSession,
      event: PausedRequest,
      reporter: EngineSession,
    ) => Promise<void>,
  ) {
    parts.browser.on('Fetch.requestPaused', event => this.onPaused(event));
  }

  /** Called when a stranger's page is loaded. */
  watch(): void {
    if (this.isWatching) return;
    this.isWatching = true;
    this.parts.browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }).catch(() => {});
  }

  /**
   * Has a stranger's request decided once more, because the first decision misses two cases: the page's own session has
   * ended before it, or a server redirects the request when the frame already shows another page. That session then takes
   * the other page for the sender.
   */
  private onPaused(event: PausedRequest): void {
    const { browser } = this.parts;
    // A server's redirect counts as sent by the page that has asked that server.
    const sender = this.senders.get(event.redirectedRequestId ?? '') ?? this.findStranger(event);
    if (sender) keepLatest(this.senders, event.requestId, sender);
    // The first decision sends requests for own addresses to the client's server. No page can send them there itself.
    const isForBody = event.request.url.startsWith(this.parts.bodyUrlOf(''));
    if (sender && !isForBody)
      void this.decide(sender.session, { ...event, requester: sender.requester }, browser);
    else browser.send('Fetch.continueRequest', { requestId: event.requestId }).catch(() => {});
  }

  /** The sender, if a stranger's page has a hand in the request. */
  private findStranger(event: PausedRequest): Sender | undefined {
    const { finder, isTrustedUrl } = this.parts;
    const session = finder.frames.sessionOf(event.frameId);
    if (!session || event.resourceType === 'Document') return undefined;
    // If the page's own session hasn't decided about the request, the page has left the frame, or shares the process of the
    // page around it. `senderOf` takes a request without a `networkId` for one of a page that has left.
    const isFromParentProcess = finder.frames.isFromParentProcess(event.frameId, event.networkId);
    const request = isFromParentProcess ? event : { ...event, networkId: undefined };
    const openRequest = this.requests.of(event);
    const frame = openRequest ? openRequest.details.frame : this.reader.senderOf(request, session);
    // Each sender is kept for long, and would keep its page's whole window in memory.
    return frame && !pageUrlsOf(frame).every(isTrustedUrl)
      ? { session, requester: { page: null, frame } }
      : undefined;
  }
}
