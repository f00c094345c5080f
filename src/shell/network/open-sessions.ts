import type { Engine, EngineSession } from '../engine/session';

const WITH_DOCUMENT = new Set(['page', 'iframe', 'other']);

/** The sessions of pages and frames that are open now, by the engine's name of their target. */
export class OpenSessions {
  private readonly sessions = new Map<string, EngineSession>();

  attach(engine: Engine): void {
    engine.onSession(session => {
      const { id, type } = session.target;
      if (!WITH_DOCUMENT.has(type)) return;
      this.sessions.set(id, session);
      session.onClosed(() => {
        // A frame that is replaced gets a new session under its old name.
        if (this.sessions.get(id) === session) this.sessions.delete(id);
      });
    });
  }

  /** A frame in its own process has a session under its own name. */
  ofFrame(frameId: string): EngineSession | undefined {
    return this.sessions.get(frameId);
  }

  anyPage(): EngineSession | undefined {
    return [...this.sessions.values()].find(session => session.target.type === 'page');
  }
}
