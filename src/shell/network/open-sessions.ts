import type { Engine, EngineSession } from '../engine/session';

const TYPES_WITH_DOCUMENT = new Set(['page', 'iframe', 'other']);

/** The sessions of pages and frames that are open now, by the id of their target. */
export class OpenSessions {
  private readonly sessions = new Map<string, EngineSession>();

  attach(engine: Engine): void {
    engine.onSession(session => {
      const { id, type } = session.target;
      if (!TYPES_WITH_DOCUMENT.has(type)) return;
      this.sessions.set(id, session);
      session.onClosed(() => {
        // A frame that is replaced gets a new session under its old id.
        if (this.sessions.get(id) === session) this.sessions.delete(id);
      });
    });
  }

  /** The session of a frame that has a process of its own. Other frames have none. */
  ofFrame(frameId: string): EngineSession | undefined {
    return this.sessions.get(frameId);
  }

  ofAnyPage(): EngineSession | undefined {
    return [...this.sessions.values()].find(session => session.target.type === 'page');
  }
}
