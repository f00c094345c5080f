import { setTimeout as delay } from 'node:timers/promises';
import type { Engine, EngineSession } from '../engine/session';
import type { AddressMap } from './address-map';
import { schemeOf } from './address-map';
import type { OpenSessions } from './open-sessions';

const MAX_ATTEMPTS = 25;
const PAUSE_MS = 20;

/**
 * Loads addresses of the client's schemes in frames. Pages navigate there by links, forms and scripts, but the engine
 * can load them only when the shell asks for it.
 */
export class SchemeNavigation {
  /** Frames whose latest navigation leads to an address of the client's schemes. */
  private readonly frameIdsUnderway = new Set<string>();

  constructor(
    private readonly map: AddressMap,
    private readonly sessions: OpenSessions,
  ) {}

  attach(engine: Engine): void {
    engine.onSession(async session => {
      if (session.target.type !== 'page' && session.target.type !== 'iframe') return;
      session.on('Page.frameRequestedNavigation', ({ url, frameId, disposition }) => {
        if (disposition === 'currentTab' && this.hasClientScheme(url)) this.navigate(session, frameId, url);
      });
      session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
        if (this.hasClientScheme(url)) this.frameIdsUnderway.add(frameId);
        else this.frameIdsUnderway.delete(frameId);
      });
      session.on('Page.frameDetached', ({ frameId }) => this.frameIdsUnderway.delete(frameId));
      await session.send('Page.enable');
    });
  }

  private hasClientScheme(url: string): boolean {
    return this.map.declaredSchemes.includes(schemeOf(url));
  }

  navigate(session: EngineSession, frameId: string, address: string): void {
    this.load(session, frameId, address).catch(error => {
      if (!session.isClosed) console.error(`the frame did not get to ${address}:`, error);
    });
  }

  private async load(session: EngineSession, frameId: string, address: string): Promise<void> {
    // A frame with a process of its own is reached through its own session only.
    const frameSession = this.sessions.ofFrame(frameId) ?? session;
    const url = this.map.toEngine(address);
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      const { errorText } = await frameSession.send('Page.navigate', { url, frameId });
      if (errorText !== 'net::ERR_ABORTED') return;
      await delay(PAUSE_MS);
      // The engine's own attempt to load the address fails, and aborts this one if it comes later: then try again. If
      // the frame has gone elsewhere since, the newer navigation counts.
      if (!this.frameIdsUnderway.has(frameId)) return;
    }
  }
}
