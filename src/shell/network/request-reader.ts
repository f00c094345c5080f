import type { EngineSession } from '../engine/session';
import type { RequestDetails, RequestingFrame, ResourceType } from '../types';
import { showsPage } from './frame-pages';
import type { InterceptionParts } from './interception';
import type { OpenRequests } from './open-requests';
import type { PausedRequest } from './paused-request';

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

/** Works out what a paused request asks for, and who has sent it. The hooks decide by that. */
export class RequestReader {
  /** When the latest worker of a page was started. */
  private readonly workerStarts = new WeakMap<EngineSession, number>();

  constructor(
    private readonly parts: Pick<InterceptionParts, 'map' | 'finder' | 'isTrustedUrl'>,
    private readonly requests: OpenRequests,
  ) {}

  follow({ target, parent }: EngineSession): void {
    if (target.type === 'worker' && parent) this.workerStarts.set(parent, Date.now());
  }

  /** `documentUrl`: the address of the frame's next document, if the request is for that. */
  read(event: PausedRequest, session: EngineSession, documentUrl?: string): RequestDetails {
    const { map, finder } = this.parts;
    const requester = event.requester ?? finder.findRequester(event.frameId, session, documentUrl);
    const { url, method, headers } = event.request;
    const isDocument = event.resourceType === 'Document';
    const frame = this.senderOf(event, session, requester);
    const documentType = frame?.isMainFrame ? 'mainFrame' : 'subFrame';
    const type = isDocument ? documentType : RESOURCE_TYPES[event.resourceType];
    return {
      // Requests of workers have no `networkId`. Each redirect of such a request is a new request, which names the last one.
      id: event.networkId ?? event.requestId,
      // Without the part behind "#", which redirects keep by themselves.
      url: map.fromEngine(url),
      method,
      resourceType: type ?? 'other',
      referrer: map.fromEngine(headers.Referer ?? headers.referer ?? ''),
      page: requester?.page ?? null,
      frame,
      isOfWorkerOrLeftPage: !isOfShownPage(event),
      isRedirected: isDocument && event.redirectedRequestId !== undefined,
      timestamp: Date.now(),
    };
  }

  /** The frame that has sent the request, with all pages from which the request may be. */
  senderOf(
    event: PausedRequest,
    session: EngineSession,
    requester = this.parts.finder.findRequester(event.frameId, session),
  ): RequestingFrame | null {
    const frame = requester?.frame ?? workerAsFrame(session);
    if (!frame) return null;
    const fromEngine = (address: string) => this.parts.map.fromEngine(address);
    const { frames } = this.parts.finder;
    const isDocument = event.resourceType === 'Document';
    const formerUrls = isOfShownPage(event)
      ? frames.findFormerUrlsForRequest(event.frameId, event.networkId)
      : frames.findFormerUrls(event.frameId, this.workerStarts.get(session));
    // Until the engine announces a frame's next page, a request may come from either of the two. If one is a stranger's, it
    // counts as the sender, and the other is one of `otherUrls`. Only links are sure to be the shown page's.
    const isLink = isDocument && event.request.method === 'GET';
    const nextUrl = isLink ? '' : frames.nextUrlIn(event.frameId);
    const isNextPageForeign = showsPage(nextUrl) && !this.parts.isTrustedUrl(nextUrl);
    const shownUrl = fromEngine(frame.url);
    const [senderUrl, otherUrl] = isNextPageForeign ? [nextUrl, shownUrl] : [shownUrl, nextUrl];
    // A redirect within the service doesn't change who navigates the frame.
    const openRequest = isDocument ? this.requests.of(event) : undefined;
    const initiatorUrl = openRequest?.redirectingUrl ?? openRequest?.details.frame?.url;
    return {
      ...frame,
      url: initiatorUrl ?? senderUrl,
      otherUrls: [otherUrl, ...frame.otherUrls, ...formerUrls].filter(Boolean).map(fromEngine),
    };
  }
}

/** Requests without a `networkId` come from the page's workers, or from a page that has just left the frame. */
const isOfShownPage = ({ networkId, resourceType }: PausedRequest): boolean =>
  networkId !== undefined || resourceType === 'Document';

function workerAsFrame({ target }: EngineSession): RequestingFrame | null {
  if (!target.type.endsWith('worker')) return null;
  return { isMainFrame: false, url: target.url ?? '', otherUrls: [] };
}
