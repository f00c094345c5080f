import type { Readable, Writable } from 'node:stream';
import { Events, type Unsubscribe } from '../../vocabulary/emitter';
import { ShellError } from '../tools/errors';
import { type EngineRecord, MessagePipe } from './pipe';
import type { EngineSession, EngineTarget } from './session';

type SessionStep = (session: EngineSession) => Promise<void> | void;

interface PendingCall {
  method: string;
  resolve: (result: EngineRecord) => void;
  reject: (error: Error) => void;
}

class Session implements EngineSession {
  readonly pendingCalls = new Map<number, PendingCall>();
  private readonly events = new Events<Record<string, [EngineRecord]>>();
  private readonly closeEvents = new Events<{ closed: [] }>();
  isClosed = false;

  constructor(
    private readonly connection: Connection,
    readonly id: string,
    readonly target: EngineTarget,
    readonly parent: Session | null,
  ) {}

  send(method: string, params: EngineRecord = {}): Promise<EngineRecord> {
    if (this.isClosed) return Promise.reject(createClosedError(method));
    return new Promise((resolve, reject) => {
      const id = this.connection.post(this.id, method, params);
      this.pendingCalls.set(id, { method, resolve, reject });
    });
  }

  on(event: string, listener: (params: EngineRecord) => void): Unsubscribe {
    return this.events.on(event, listener);
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.closeEvents.once('closed', listener);
  }

  settleCall(response: EngineRecord): void {
    const call = this.pendingCalls.get(response.id);
    if (!call) return;
    this.pendingCalls.delete(response.id);
    if (response.error) call.reject(createCallError(call.method, response.error.message));
    else call.resolve(response.result);
  }

  emit(event: string, params: EngineRecord): void {
    this.events.emit(event, params);
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const call of this.pendingCalls.values()) call.reject(createClosedError(call.method));
    this.pendingCalls.clear();
    this.closeEvents.emit('closed');
    this.closeEvents.removeAll();
    this.events.removeAll();
  }
}

/** The target has gone, or its document has, and the next one isn't there yet. */
const GONE_ERROR =
  /^(Inspected target navigated or closed|No (target|session) with given id|Cannot find default execution context)/;

/** Errors of the engine can be told apart only by their text. */
function createCallError(method: string, text: string): ShellError {
  if (text === 'Target crashed') return new ShellError('crashed', `${method}: ${text}`);
  return new ShellError(GONE_ERROR.test(text) ? 'closed' : 'refused', `${method}: ${text}`);
}

const createClosedError = (method: string) => new ShellError('closed', `${method}: the target has gone`);

/** All conversations with one browser: the browser's own and one for each target that it shows or runs. */
export class Connection {
  readonly browser: EngineSession;
  private readonly sessions = new Map<string, Session>();
  private steps: SessionStep[] = [];
  private readonly pipe: MessagePipe;
  private lastId = 0;

  constructor(output: Writable, input: Readable) {
    this.pipe = new MessagePipe(
      output,
      input,
      message => this.receive(message),
      () => this.end(),
    );
    this.browser = this.openSession('', { id: '', type: 'browser' }, null);
  }

  onSession(step: SessionStep): Unsubscribe {
    this.steps = [...this.steps, step];
    return () => {
      this.steps = this.steps.filter(other => other !== step);
    };
  }

  followTargets(): Promise<void> {
    return followTargets(this.browser);
  }

  post(sessionId: string, method: string, params: EngineRecord): number {
    this.lastId += 1;
    this.pipe.write({ id: this.lastId, method, params, ...(sessionId && { sessionId }) });
    return this.lastId;
  }

  private openSession(id: string, target: EngineTarget, parent: Session | null): Session {
    const session = new Session(this, id, target, parent);
    this.sessions.set(id, session);
    session.on('Target.attachedToTarget', event => void this.attach(session, event));
    session.on('Target.detachedFromTarget', event => this.detach(event.sessionId));
    return session;
  }

  private async attach(parent: Session, event: EngineRecord): Promise<void> {
    const { targetId: id, type, url, openerFrameId: opener } = event.targetInfo;
    const session = this.openSession(event.sessionId, { id, type, url, opener }, parent);
    // Workers start others, which have to be prepared as well.
    const mayHaveTargets = type === 'page' || type === 'iframe' || type.endsWith('worker');
    const steps = mayHaveTargets ? [followTargets, ...this.steps] : this.steps;
    const whenPrepared = Promise.allSettled(steps.map(async step => step(session)));
    // The engine handles messages in order, so the target doesn't go on before it has handled those that the steps
    // have sent.
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    const results = await whenPrepared;
    for (const result of results) {
      if (result.status === 'rejected' && !session.isClosed) {
        console.error(`preparing a ${type} failed:`, result.reason);
      }
    }
  }

  private detach(sessionId: string): void {
    const session = this.sessions.get(sessionId);
    if (!session) return;
    this.sessions.delete(sessionId);
    for (const child of [...this.sessions.values()]) {
      if (child.parent === session) this.detach(child.id);
    }
    session.close();
  }

  private receive(message: EngineRecord): void {
    const session = this.sessions.get(message.sessionId ?? '');
    if (!session) return;
    if (message.id === undefined) session.emit(message.method, message.params);
    else session.settleCall(message);
  }

  private end(): void {
    for (const session of this.sessions.values()) session.close();
    this.sessions.clear();
  }
}

/** New targets below this one are held until they are prepared. */
async function followTargets(session: EngineSession): Promise<void> {
  await session.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
  });
}
