import type { EngineSession } from '../engine/session';

interface OpenFrame {
  /** "" while nothing has been loaded. */
  url: string;
  parent: string;
  /** Tells of the frame; when it ends, the frame has gone or has another one. */
  session: EngineSession;
}

/** The addresses of all frames, in the engine's form, and which lies in which. */
export class OpenFrames {
  private readonly frames = new Map<string, OpenFrame>();

  follow(session: EngineSession): void {
    const note = (id: string, url: string, parent = '') =>
      this.frames.set(id, { url: url === 'about:blank' ? '' : url, parent, session });
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => note(frameId, '', parentFrameId));
    session.on('Page.frameNavigated', ({ frame }) =>
      note(frame.id, frame.url + (frame.urlFragment ?? ''), frame.parentId),
    );
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
      note(frameId, url, this.frames.get(frameId)?.parent),
    );
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.frames.delete(frameId);
    });
    session.onClosed(() => {
      for (const [id, frame] of this.frames) if (frame.session === session) this.frames.delete(id);
    });
  }

  /** A server sends the frame on before it has shown anything: where it goes now, it goes for that server. */
  sentOn(id: string, url: string): void {
    const frame = this.frames.get(id);
    if (frame) frame.url = url;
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
