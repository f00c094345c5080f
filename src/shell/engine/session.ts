import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { Unsubscribe } from '../../vocabulary/emitter';

/** The engine's protocol, as its makers publish it. Only the compiler reads their package. */
export type EngineCalls = ProtocolMapping.Commands;
export type EngineEvents = ProtocolMapping.Events;

export interface EngineTarget {
  readonly id: string;
  readonly type: 'page' | 'iframe' | 'worker' | 'shared_worker' | 'service_worker' | 'browser' | 'other';
  /** The address with which a worker has begun; pages and frames begin without one. */
  readonly url?: string;
  /** The frame whose script has opened it as a window. */
  readonly opener?: string;
}

/** One conversation with the engine about one target; ends with it. */
export interface EngineSession {
  readonly id: string;
  readonly target: EngineTarget;
  /** The session through which this one was attached; a view's parent is its window's host page. */
  readonly parent: EngineSession | null;
  readonly isClosed: boolean;
  /** Rejects with a `ShellError`: "closed" when the target has gone, else "refused" with the engine's text. */
  send<Method extends keyof EngineCalls>(
    method: Method,
    ...params: EngineCalls[Method]['paramsType']
  ): Promise<EngineCalls[Method]['returnType']>;
  on<Name extends keyof EngineEvents>(
    event: Name,
    listener: (params: EngineEvents[Name][0]) => void,
  ): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
}

export interface Engine {
  readonly browser: EngineSession;
  /**
   * `step` runs for every session that is attached from now on, before the target's first request and first script.
   * The target doesn't wait until the step settles, only until the engine has handled what the step has sent before
   * its first `await`.
   */
  onSession(step: (session: EngineSession) => Promise<void> | void): Unsubscribe;
  /** Attaches to what the browser shows, and from then on to all that it opens. Called once, when all steps are in place. */
  followTargets(): Promise<void>;
}
