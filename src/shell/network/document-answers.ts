import { HOST_PAGE_HOSTNAME } from '../engine/host-server';
import type { EngineSession } from '../engine/session';
import { schemeOf } from './address-map';
import { asAttachment, type HeaderList, MAX_DOCUMENT_BYTES, readDocumentHeaders } from './document-headers';
import { showsPage } from './frame-pages';
import { allowsFramingBy, forbidsFraming, toFrameableHeaders } from './framing';
import type { InterceptionParts } from './interception';
import type { OpenRequest, OpenRequests } from './open-requests';
import { answerWith, BLOCK, CONTINUE, type Decision, type PausedRequest } from './paused-request';

const STRANGERS_POLICY = ['camera', 'microphone', 'clipboard-read', 'clipboard-write']
  .map(name => `${name}=()`)
  .join(', ');

/** Replaces `MAX_DOCUMENT_BYTES` for a stranger's document in a nested frame. */
const MAX_FRAME_DOCUMENT_BYTES = 8 * 1024 * 1024;
const PIECE_SIZE = 256 * 1024;

/** Decides what becomes of a document that a server has sent: it is shown in a frame, saved, or leads elsewhere. */
export class DocumentAnswers {
  constructor(
    private readonly parts: Pick<InterceptionParts, 'map' | 'finder' | 'navigate' | 'isTrustedUrl'>,
    private readonly requests: OpenRequests,
  ) {}

  /** `openRequest`: the request, even if its load has been given up since the answer came. */
  async decide(session: EngineSession, event: PausedRequest, openRequest?: OpenRequest): Promise<Decision> {
    const { responseStatusCode: status = 0, responseHeaders = [] } = event;
    const { redirectTarget, isAttachment, isPdf, isSaved } = readDocumentHeaders(status, responseHeaders);
    // A plain http address of the service leads on to the same one by https.
    if (
      redirectTarget &&
      openRequest &&
      !this.parts.isTrustedUrl(openRequest.details.url.replace(/^http:/, 'https:'))
    )
      openRequest.redirectingUrl = openRequest.details.url;
    // The engine crashes when a document is redirected to a scheme that it blocks.
    if (this.parts.map.declaredSchemes.includes(schemeOf(redirectTarget))) {
      const initiatorUrl =
        openRequest?.redirectingUrl ?? openRequest?.details.frame?.url ?? event.request.url;
      const loadTarget = () => {
        this.parts.finder.frames.noteNavigation(event.frameId, {
          fromUrl: initiatorUrl,
          toUrl: redirectTarget,
        });
        this.parts.navigate(session, event.frameId, redirectTarget);
      };
      return ['Fetch.failRequest', { errorReason: 'Aborted' }, loadTarget];
    }
    // A view is a frame only to the engine. In a stranger's page a frame is one, and may be a trap for clicks.
    const otherUrls = openRequest?.details.frame?.otherUrls ?? [];
    const strangerUrls = otherUrls.filter(url => showsPage(url) && !this.parts.isTrustedUrl(url));
    const mayBeFramed = allowsFramingBy(responseHeaders, event.request.url, strangerUrls);
    if (forbidsFraming(responseHeaders) && mayBeFramed && !isSaved && !redirectTarget && status >= 200)
      return this.answerFrameable(session, event);
    if (!isSaved && !redirectTarget) await this.announceDocument(event);
    const changedHeaders = isPdf ? asAttachment(responseHeaders) : this.withPermissionsPolicy(event);
    // The headers of an attachment stay as they are: they come as text, which may have damaged the file's name.
    const isChanged = !isAttachment && changedHeaders !== responseHeaders && status >= 200;
    return isChanged ? answerWith(status, changedHeaders) : CONTINUE;
  }

  private async announceDocument(event: PausedRequest): Promise<void> {
    const { finder } = this.parts;
    await finder.onDocumentArrives(event.frameId);
    // The document of a load that has been given up meanwhile won't come, and nothing would end the wait.
    const openRequest = this.requests.of(event);
    if (openRequest)
      finder.frames.expectDocument(event.frameId, openRequest.details.id, openRequest.details.url);
  }

  /** The headers of a document, with a line that keeps a stranger's page from the student's camera and the like. */
  private withPermissionsPolicy(event: PausedRequest): HeaderList {
    const { request, responseHeaders = [] } = event;
    // The client's own pages and courseware are fetched from another address than the one that they have.
    const details = this.requests.of(event)?.details;
    const url = details?.url ?? this.parts.map.fromEngine(request.url);
    // A nested frame has the permissions that the page around it passes on.
    const isNested = details?.resourceType === 'subFrame';
    // The host page needs all permissions, because frames can't have one that the page around them lacks.
    const isHostPage = new URL(request.url).hostname === HOST_PAGE_HOSTNAME;
    if (isNested || isHostPage || this.parts.isTrustedUrl(url)) return responseHeaders;
    // The engine reads all lines as one, and ignores it if any of them is invalid.
    const otherHeaders = responseHeaders.filter(h => h.name.toLowerCase() !== 'permissions-policy');
    return [...otherHeaders, { name: 'permissions-policy', value: STRANGERS_POLICY }];
  }

  /** Views are frames: pages that refuse to be framed are handed over without the refusal. */
  private async answerFrameable(session: EngineSession, event: PausedRequest): Promise<Decision> {
    const { requestId, responseStatusCode: responseCode = 200 } = event;
    const details = this.requests.of(event)?.details;
    const isStrangersFrame = details?.resourceType === 'subFrame' && !this.parts.isTrustedUrl(details.url);
    const body = await readBody(
      session,
      requestId,
      isStrangersFrame ? MAX_FRAME_DOCUMENT_BYTES : MAX_DOCUMENT_BYTES,
    );
    if (!body) return BLOCK;
    await this.announceDocument(event);
    const responseHeaders = toFrameableHeaders(this.withPermissionsPolicy(event));
    return ['Fetch.fulfillRequest', { responseCode, responseHeaders, body: body.toString('base64') }];
  }
}

/** The unpacked body of a paused response; null when it is longer than the limit. */
async function readBody(session: EngineSession, requestId: string, maxBytes: number): Promise<Buffer | null> {
  const { stream: handle } = await session.send('Fetch.takeResponseBodyAsStream', { requestId });
  const pieces: Buffer[] = [];
  let length = 0;
  for (let isOver = false; !isOver && length <= maxBytes; ) {
    const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: PIECE_SIZE });
    const piece = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
    pieces.push(piece);
    length += piece.length;
    isOver = eof;
  }
  session.send('IO.close', { handle }).catch(() => {});
  return length <= maxBytes ? Buffer.concat(pieces) : null;
}
