import type { EngineRecord, EngineSession } from '../engine/session';

interface OpenFrame {
  /** "" while nothing has been loaded. */
  url: string;
  parent: string;
  /** What the frame showed before, and until when. */
  former: { url: string; leftAt: number }[];
  /** A server has answered the frame's request by sending it on. */
  sentOn?: { by: string; to: string };
  /** The session that tells of the frame; when it ends, the frame has gone or has another one. */
  session: EngineSession;
}

/** Addresses without an origin ("null") are like no other. */
const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin.replace(/^null$/, url) : url);

/** Milliseconds. A page that has left still sends what it has to say: it may not pass for the next one, nor for nobody. */
const LAST_WORDS = 5000;

/** The addresses of all frames, in the engine's form, and which lies in which. */
export class OpenFrames {
  private readonly frames = new Map<string, OpenFrame>();

  follow(session: EngineSession): void {
    const note = (id: string, url: string, parent = '', former = this.frames.get(id)?.former ?? []) =>
      this.frames.set(id, { url, parent, session, former });
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => note(frameId, '', parentFrameId));
    session.on('Page.frameNavigated', ({ frame }) => {
      const former = [{ url: this.urlOf(frame.id), leftAt: Date.now() }, ...this.lately(frame.id)];
      note(frame.id, this.addressOf(frame), frame.parentId, former);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = this.frames.get(frameId);
      // Without web security a page may give itself any address; it stays what the engine has loaded.
      if (frame && originOf(url) === originOf(frame.url)) note(frameId, url, frame.parent);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.forget(frameId);
    });
    session.onClosed(() => {
      for (const [id, frame] of this.frames) if (frame.session === session) this.forget(id);
    });
  }

  private forget(id: string): void {
    const frame = this.frames.get(id);
    setTimeout(() => this.frames.get(id) === frame && this.frames.delete(id), LAST_WORDS).unref();
  }

  private lately(id: string) {
    return this.frames.get(id)?.former.filter(({ leftAt }) => leftAt > Date.now() - LAST_WORDS) ?? [];
  }

  /** The addresses of pages that have left the frame a moment ago, and after that time. */
  justLeft(id: string, after = 0): string[] {
    return this.lately(id).flatMap(({ url, leftAt }) => (leftAt > after ? url : []));
  }

  /** An empty page counts as the one that was there before: it has led there, and others of its site can speak from there. */
  private addressOf({ id, url, urlFragment = '' }: EngineRecord): string {
    return /^about:blank\b/.test(url) ? this.urlOf(id) : url + urlFragment;
  }

  sentOn(id: string, by: string, to: string): void {
    const frame = this.frames.get(id);
    if (frame) frame.sentOn = { by, to };
  }

  /** Who has the frame go there: the server that has sent it on, or the page in it. That one still speaks for itself alone. */
  leadsTo(id: string, address: string): string {
    const { url = '', sentOn } = this.frames.get(id) ?? {};
    return sentOn?.to === address ? sentOn.by : url;
  }

  urlOf(id: string): string {
    return this.frames.get(id)?.url ?? '';
  }

  /** The addresses of the frames around it, the nearest first, up to and with the page's own frame. */
  around(id: string, isPageRoot: (id: string) => boolean): string[] {
    const urls: string[] = [];
    for (let at = id; !isPageRoot(at); ) {
      const parent = this.frames.get(at)?.parent;
      if (!parent) break;
      urls.push(this.urlOf(parent));
      at = parent;
    }
    return urls;
  }
}
