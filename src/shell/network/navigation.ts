import { setTimeout as delay } from 'node:timers/promises';
import type { Engine, EngineSession } from '../engine/session';
import type { AddressMap } from './address-map';
import { schemeOf } from './address-map';
import type { OpenSessions } from './open-sessions';

const ATTEMPTS = 25;
const PAUSE = 20;

/** Pages go to own addresses by links, forms, scripts and frames; the engine can only be sent there from outside. */
export class OwnNavigation {
  constructor(
    private readonly map: AddressMap,
    private readonly sessions: OpenSessions,
  ) {}

  attach(engine: Engine): void {
    engine.onSession(async session => {
      if (session.target.type !== 'page' && session.target.type !== 'iframe') return;
      session.on('Page.frameRequestedNavigation', ({ url, frameId, disposition }) => {
        if (disposition === 'currentTab' && this.map.declared.includes(schemeOf(url))) {
          this.navigate(session, frameId, url);
        }
      });
      await session.send('Page.enable');
    });
  }

  navigate(session: EngineSession, frameId: string, address: string): void {
    this.load(session, frameId, address).catch(error => {
      if (!session.isClosed) console.error(`the frame did not get to ${address}:`, error);
    });
  }

  private async load(session: EngineSession, frameId: string, address: string): Promise<void> {
    // A frame with a process of its own is reached through its own session only.
    const owner = this.sessions.ofFrame(frameId) ?? session;
    const url = this.map.toEngine(address);
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const { errorText } = await owner.send('Page.navigate', { url, frameId });
      // The engine's own attempt to go there may still be ending and takes this one with it.
      if (errorText !== 'net::ERR_ABORTED') return;
      await delay(PAUSE);
    }
  }
}
