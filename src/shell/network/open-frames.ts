import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';
import { addressMap } from './address-map';
import { processSiteOf } from './process-site';
import type { SentForm } from './sent-form';

/** A navigation that the frame's own page hasn't started: a server has redirected the frame, or a nested page navigates it. */
interface OutsideNavigation {
  /** The address of a server that has redirected the frame, or of a page nested in it. */
  fromUrl: string;
  toUrl: string;
  form?: SentForm;
}

interface ShownPage {
  /** "" while nothing has been loaded. */
  url: string;
  /** The session that reports the page. When it ends, the frame is gone, or another session reports it. */
  session: EngineSession;
}

interface OpenFrame extends ShownPage {
  parentId: string;
  /** What the frame showed before, in which process, and until when. */
  formerPages: (ShownPage & { processId?: string; leftAt: number })[];
  navigation?: OutsideNavigation;
}

/** The origin of an address. An address without one ("null") stands for itself, so that it equals no other. */
const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin.replace(/^null$/, url) : url);

/** The address as the client writes it, and without the part behind "#", which isn't sent. */
const toRequestUrl = (address: string): string =>
  addressMap.fromEngine(addressMap.toEngine(address)).replace(/#.*$/s, '');

/** The ids of a page's requests begin with the id of its process: "9152.7". */
export const processIdOf = (requestId = '') => /^\d+(?=\.)/.exec(requestId)?.[0];

/**
 * Whether the page that has left a frame may share the process of the page that is shown there now. Pages of one site do. A
 * page without a site runs in another page's process: a "data:" page in that of its opener, the engine's page for a failed load in
 * that of the page that is then loaded again.
 */
const mayShareProcess = (leftUrl: string, shownUrl: string) =>
  ['', processSiteOf(shownUrl)].includes(processSiteOf(leftUrl));

/**
 * How long a frame's former pages are remembered. They still send requests and messages after they have been left, which
 * must not be taken for those of the next page, or of no page at all.
 */
const FORMER_PAGES_KEPT_MS = 5000;

/** The addresses of all frames, in the engine's form, and which lies in which. */
export class OpenFrames {
  private readonly frames = new Map<string, OpenFrame>();
  /**
   * Documents that the engine was given and hasn't announced yet, by their frames. Their addresses are as the client writes
   * them.
   */
  private readonly expectedDocuments = new Map<string, { documentId: string; url: string }>();
  /** The process of the page that a session reports, once that page has sent a request. */
  private readonly processIds = new WeakMap<EngineSession, string>();

  follow(session: EngineSession): void {
    // Also comes for a frame that goes on in the process of the page around it.
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) =>
      this.setPage(session, frameId, '', parentFrameId),
    );
    session.on('Page.frameNavigated', ({ frame }) => {
      this.onNavigated(session, frame);
      this.forgetFramesWithin(frame.id, session);
    });
    session.on('Network.requestWillBeSent', ({ requestId }) => {
      const processId = processIdOf(requestId);
      if (processId) this.processIds.set(session, processId);
    });
    // Also comes for a document that the frame doesn't show after all.
    session.on('Network.loadingFailed', ({ requestId }) => {
      for (const [id, { documentId }] of this.expectedDocuments)
        if (documentId === requestId) this.expectedDocuments.delete(id);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.frames.get(frameId);
      // Without web security a page can show any address as its own. Only a change within the loaded origin counts.
      if (frame && originOf(url) === originOf(frame.url)) frame.url = url;
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.forgetSoon(frameId);
    });
    session.onClosed(() => {
      for (const [id, frame] of this.frames) if (frame.session === session) this.forgetSoon(id);
    });
  }

  private setPage(session: EngineSession, id: string, url: string, parentId = ''): void {
    const previous = this.frames.get(id);
    const processId = previous && this.processIds.get(previous.session);
    const leftPages = previous
      ? [{ url: previous.url, session: previous.session, processId, leftAt: Date.now() }]
      : [];
    const formerPages = [...leftPages, ...this.findRecentFormerPages(id)];
    this.frames.set(id, { url, parentId, session, formerPages });
  }

  private onNavigated(session: EngineSession, frame: Protocol.Page.Frame): void {
    this.setPage(session, frame.id, this.documentUrlOf(frame), frame.parentId);
    this.expectedDocuments.delete(frame.id);
    if (frame.id === session.target.id) this.processIds.delete(session);
  }

  expectDocument(id: string, documentId: string, url: string): void {
    this.expectedDocuments.set(id, { documentId, url });
  }

  /** The address of the document that the frame is about to show; "" if there is none. */
  nextUrlIn(id: string): string {
    return this.expectedDocuments.get(id)?.url ?? '';
  }

  /** Treats the frame's document as shown, although the engine hasn't announced it. */
  handleUnannouncedDocument(session: EngineSession, frame: Protocol.Page.Frame): void {
    const expectedDocument = this.expectedDocuments.get(frame.id);
    // Not the engine's address: without web security the page may show any other as its own by now.
    if (expectedDocument?.documentId === frame.loaderId)
      this.onNavigated(session, { ...frame, url: addressMap.toEngine(expectedDocument.url) });
  }

  /**
   * Forgets the frames of the last document, whose end the engine doesn't report. Those that another session reports are
   * forgotten when it closes, and may already belong to the next document.
   */
  private forgetFramesWithin(id: string, session: EngineSession): void {
    for (const [innerId, frame] of this.frames)
      if (frame.session === session && innerId !== id && this.isWithin(innerId, id)) this.forgetSoon(innerId);
  }

  private forgetSoon(id: string): void {
    const frame = this.frames.get(id);
    setTimeout(() => {
      if (this.frames.get(id) !== frame) return;
      this.frames.delete(id);
      this.expectedDocuments.delete(id);
    }, FORMER_PAGES_KEPT_MS).unref();
  }

  private findRecentFormerPages(id: string) {
    return (
      this.frames.get(id)?.formerPages.filter(({ leftAt }) => leftAt > Date.now() - FORMER_PAGES_KEPT_MS) ??
      []
    );
  }

  /** The session that reports the frame, or did so until the frame was removed. */
  sessionOf(id: string): EngineSession | undefined {
    return this.frames.get(id)?.session;
  }

  /** Whether the frame shows a page that shares the process of the page around it, and the request comes from that process. */
  isFromParentProcess(id: string, requestId: string | undefined): boolean {
    const session = this.sessionOf(id);
    const rootId = session?.target.id ?? '';
    // Of a frame within a page that has been left, the session may be that page's.
    if (!session || rootId === id || this.sessionOf(rootId) !== session) return false;
    const processId = processIdOf(requestId);
    return processId !== undefined && processId === this.processIds.get(session);
  }

  /**
   * The addresses of the pages that have left the frame, or one around it, within the last seconds, and from whose process the
   * request comes: the engine may report a page's last requests when the frame already shows the next one. Pages of the site
   * that is shown now don't count, because they share its process.
   */
  findFormerUrlsForRequest(id: string, requestId: string | undefined, shownUrl = this.urlOf(id)): string[] {
    const processId = processIdOf(requestId);
    const frame = this.frames.get(id);
    if (!processId || !frame || processId === this.processIds.get(frame.session)) return [];
    const leftPages = this.findRecentFormerPages(id).filter(
      page => page.processId === processId && !mayShareProcess(page.url, shownUrl),
    );
    return [
      ...leftPages.map(({ url }) => url),
      ...this.findFormerUrlsForRequest(frame.parentId, requestId, shownUrl),
    ];
  }

  /**
   * The addresses of the pages that have left the frame, or one around it, within the last seconds. Of those whose session goes
   * on, only the ones that were left later than `leftAfter`.
   */
  findFormerUrls(id: string, leftAfter = 0): string[] {
    const parentId = this.frames.get(id)?.parentId;
    // Around all others is the host page.
    if (!parentId) return [];
    const leftPages = this.findRecentFormerPages(id).filter(
      ({ leftAt, session }) => leftAt > leftAfter || session.isClosed,
    );
    return [...leftPages.map(({ url }) => url), ...this.findFormerUrls(parentId, leftAfter)];
  }

  /** Whether the frame shows a page of this origin, or did so within the last seconds. */
  hasShown(id: string, origin: string): boolean {
    return [this.urlOf(id), ...this.findFormerUrls(id)].some(url => originOf(url) === origin);
  }

  /**
   * The address of a frame's document. For an empty page ("about:blank") it is that of the page before, which has
   * opened it, and whose site can still run scripts in it.
   */
  private documentUrlOf({ id, url, urlFragment = '' }: Protocol.Page.Frame): string {
    return /^about:blank\b/.test(url) ? this.urlOf(id) : url + urlFragment;
  }

  /** Notes what has the frame load its next document. Returns a function that forgets it again. */
  noteNavigation(id: string, outsideNavigation: OutsideNavigation): () => void {
    const frame = this.frames.get(id);
    const navigation: OutsideNavigation = {
      ...outsideNavigation,
      toUrl: toRequestUrl(outsideNavigation.toUrl),
    };
    if (frame) frame.navigation = navigation;
    return () => {
      if (frame?.navigation === navigation) frame.navigation = undefined;
    };
  }

  /**
   * The address of what navigates the frame to `address`: its last outside navigation if that leads there, or else the page in the
   * frame. All other requests of the frame count as those of that page.
   */
  initiatorUrlOf(id: string, address: string): string {
    const { url = '', navigation } = this.frames.get(id) ?? {};
    return navigation?.toUrl === address ? navigation.fromUrl : url;
  }

  /** The form with which the frame loads this address. Returned only once. */
  takeForm(id: string, address: string): SentForm | undefined {
    const navigation = this.frames.get(id)?.navigation;
    if (navigation?.toUrl !== address) return undefined;
    const { form } = navigation;
    navigation.form = undefined;
    return form;
  }

  urlOf(id: string): string {
    return this.frames.get(id)?.url ?? '';
  }

  /** Whether a frame is this other one, or lies in it. */
  isWithin(id: string, outerId: string): boolean {
    const parentId = this.frames.get(id)?.parentId;
    return id === outerId || (parentId ? this.isWithin(parentId, outerId) : false);
  }

  /** The addresses of the frames around it, the nearest first, up to and with the page's own frame. */
  findUrlsAround(id: string, isPageRoot: (id: string) => boolean): string[] {
    const urls: string[] = [];
    for (let frameId = id; !isPageRoot(frameId); ) {
      const parentId = this.frames.get(frameId)?.parentId;
      if (!parentId) break;
      urls.push(this.urlOf(parentId));
      frameId = parentId;
    }
    return urls;
  }
}
