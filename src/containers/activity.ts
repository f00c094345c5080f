/**
 * What a container shows: a question, the lesson's pages, a game. An activity lasts from the request for it to its end.
 *
 *            begun             its page is there           something new
 *    away ──────────► starting ─────────────────► open ◄───────────────► changing
 *     ▲                │    ▲                     │  │                   │  │
 *     │ closed, or no  │    │    its page died    │  │      closed       │  │
 *     ├── more tries ──┘    └─────────────────────┴──┼───────────────────┘  │
 *     │                                              ▼                      │
 *     └─────────────────────────────────────────── ending ◄─────────────────┘
 *
 * Another start, the end of the class and the removal of the view lead from every state to "away" at once, except that
 * another start gives a page that is "ending" a moment to finish. Work that waits for an activity (for its package, its
 * page or a retry) is cancelled when the activity ends, so that it can't reach the next activity.
 */
import { dropped } from '../base/log/dropped';
import { ContainerLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { type Pending, pending } from '../base/tools/pending';
import { within } from '../shell/tools/time-limit';
import { type ClassSignal, ContainerState, Hooks, permanentContainerSourceType } from '../vocabulary';
import type { Container } from './container';
import { CONTAINER_TIMEOUT_TIME, nextStateMap } from './container-config';
import { ActivityOver, ContainerTaskError, LentView, type Placement } from './lent-view';

/**
 * Milliseconds that a page has for its DESTROY hook when the next activity waits for its place in the window. It is a
 * little more than the time in which a page that hangs is found.
 */
const DESTROY_LIMIT = 2500;

type Params = Record<string, unknown>;

export interface StartParams extends Placement {
  params?: Params;
}

/** Cancels work that waits for an activity. `cancelled` is empty, or says why the work was cancelled. */
export interface CancelToken {
  cancelled: string;
}

type Stage =
  | { at: 'away' }
  /** Without a view the activity waits for its package, or for another try. */
  | { at: 'starting'; view?: LentView }
  | { at: 'open' | 'changing' | 'ending'; view: LentView };

/** The activity's stage while its page carries out a hook, and the container's state. */
const DURING = {
  LOAD: ['starting', ContainerState.LOADING],
  BOOTSTRAP: ['starting', ContainerState.BOOTSTRAPPING],
  UPDATE: ['changing', ContainerState.UPDATING],
  PAUSE: ['changing', ContainerState.PAUSING],
  RESUME: ['changing', ContainerState.ACTIVE],
  RESET: ['changing', ContainerState.RESETTING],
  DESTROY: ['ending', ContainerState.DESTROYED],
} as const satisfies Record<Hooks, readonly [Stage['at'], ContainerState]>;

/** Repeats work that fails, as often as the activity's owner allows. */
type Tries = (work: () => Promise<Hooks>) => Promise<Hooks>;

/** A piece of work that the page is doing or has yet to do, and the signals that came after it and wait for its end. */
interface Turn {
  signals: unknown[];
  done: Pending<void>;
}

export class Activity {
  state: ContainerState = ContainerState.NONE;
  startParams: StartParams = {};
  /** Cancelled and replaced when the activity is closed, reset or ended. */
  cancelToken: CancelToken = { cancelled: '' };
  /** Settles when the activity can be seen. */
  opened: Promise<Hooks> | undefined;
  /** Brings the activity back after its page has died or hung while it had nothing to do. */
  onLost: (() => void) | undefined;

  private stage: Stage = { at: 'away' };
  /** Cancels the last change while it waits for its package, and its further tries. */
  private awaitedChange: CancelToken = { cancelled: '' };
  /** Signals that came after that change, and wait for it: they are meant for what it will show. */
  private forAwaited: unknown[] | undefined;
  private readonly ready = pending();
  /** Settles when the place in the window is free. */
  private free: Promise<unknown> = Promise.resolve();
  private tries: Tries = work => work();
  private readonly turns: Turn[] = [];
  /** The last change, and in `heard` the signals since then. A page that replaces the current one gets them again. */
  private lastChange: { hook: Hooks; params?: Params } | undefined;
  private heard: unknown[] = [];
  /** Signals for a page that pauses. */
  private readonly missed: unknown[] = [];

  constructor(private readonly container: Container) {}

  get view(): LentView | undefined {
    return 'view' in this.stage ? this.stage.view : undefined;
  }

  /** The page has died or hasn't become ready, so the next attempt must load a new one. */
  get needsPage(): boolean {
    return this.stage.at === 'starting';
  }

  private enter(stage: Stage, state = this.state, why = ''): void {
    const { at } = this.stage;
    const reason = why && ` (${why})`;
    if (stage.at !== at) ContainerLog.info(`${this.container.containerName}: ${at} → ${stage.at}${reason}`);
    this.stage = stage;
    this.state = state;
    this.container.entered(this);
  }

  // --- from its start to its end

  /** Starts the activity before its package is there, which may take a minute. Signals that follow wait for it. */
  begin(free: Promise<unknown>): void {
    this.free = free;
    this.enter({ at: 'starting' });
    this.inTurn(() => Promise.all([this.ready.promise, free])).catch(() => {});
    this.opened = this.inTurn(() => this.tries(() => this.show()));
    this.opened.catch(() => {});
  }

  /** Ends this activity in favour of the next one, and settles when its place in the window is free. */
  async giveWay(): Promise<void> {
    if (this.stage.at === 'ending') await within(this.turns.at(-1)!.done.promise, DESTROY_LIMIT);
    else if (this.stage.at === 'open') this.view?.trigger(Hooks.RESET).catch(() => {});
    this.end('another start has taken its place');
    await this.free;
  }

  /** The package is there, so the page may load. */
  open(startParams: StartParams, tries = this.tries): Promise<Hooks> {
    ContainerLog.info('容器启动: params ', JSON.stringify(startParams.params));
    this.startParams = startParams;
    this.tries = tries;
    this.ready.resolve();
    return this.opened!;
  }

  comeBack(): Promise<Hooks> {
    return this.inTurn(() => this.tries(() => this.show()));
  }

  /** Loads a new page and restores the state of the last one in it. */
  async show(): Promise<Hooks> {
    this.view?.end(new ActivityOver('another page comes'));
    const catchUp = () => this.catchUp();
    // A slow computer needs as long for the next page as for the one before.
    const limit = (this.container.isSlow ? 2 : 1) * CONTAINER_TIMEOUT_TIME;
    const view = new LentView(this.container.config, limit, {
      lost: why => this.losePage(why),
      // Without `onLost` no other page would come, and the last picture of the hung page is better than none.
      hangs: why => this.onLost && this.turns.length === 0 && this.losePage(why),
      takenAway: () => this.end('its view was taken away'),
      reloaded: () => (this.turns.length > 0 ? catchUp() : this.inTurn(() => this.tries(catchUp))),
    });
    this.enter({ at: 'starting', view });
    await this.carryOut(Hooks.LOAD, () => view.load(this.startParams));
    return this.catchUp();
  }

  private async catchUp(): Promise<Hooks> {
    const { lastChange, heard } = this;
    await this.trigger(Hooks.BOOTSTRAP, this.startParams.params ?? {});
    if (lastChange) await this.trigger(lastChange.hook, lastChange.params);
    if (heard.length > 0) this.view?.tell(heard);
    return Hooks.BOOTSTRAP;
  }

  /** Gives up a page that has died or hangs. If a turn is under way, its retries may load another page. */
  private losePage(why: string): void {
    const { stage, view } = this;
    if (stage.at === 'ending') {
      this.end(why);
      return;
    }
    this.enter({ at: 'starting' }, ContainerState.NONE, why);
    view?.end(new Error(why));
    if (this.turns.length > 0) return;
    if (this.lastChange?.hook === Hooks.RESET) this.end('it showed nothing');
    else if (this.onLost) this.onLost();
    else this.end('its page has died');
  }

  /** Runs the DESTROY hook of an open page. A page that is still starting is removed at once. */
  async close(): Promise<Hooks> {
    const why = 'it was closed';
    const { at } = this.stage;
    if (at === 'ending') await this.turns.at(-1)?.done.promise;
    else if (at === 'open' || at === 'changing') {
      this.interrupt(why);
      this.enter({ at: 'ending', view: this.stage.view }, ContainerState.DESTROYED);
      // The activity ends within this turn, so that the next turn doesn't begin on a page that is about to go.
      const end = () => this.end(why, ContainerState.DESTROYED);
      await this.inTurn(() => this.trigger(Hooks.DESTROY).finally(end));
    } else this.end(why, ContainerState.DESTROYED);
    return Hooks.DESTROY;
  }

  /** Ends the activity at once, without a DESTROY hook. */
  end(why: string, state?: ContainerState): void {
    this.interrupt(why);
    this.leave(why, state);
  }

  private leave(why: string, state: ContainerState = ContainerState.NONE): void {
    const { view } = this;
    this.logDropped(this.missed.splice(0), why);
    this.enter({ at: 'away' }, state, why);
    view?.end(new ActivityOver(why));
  }

  // --- what its page is asked for

  /** Records the change before it begins, so that a page that dies of it is restored with it. */
  change(hook: 'UPDATE' | 'RESET', params?: Params): Promise<Hooks> {
    this.lastChange = { hook, params };
    this.heard = [];
    return this.trigger(hook, params);
  }

  async reset(): Promise<Hooks> {
    const why = 'it was reset';
    this.forgetAwaited(why);
    for (const signals of [this.missed, ...this.turns.map(turn => turn.signals)]) {
      this.logDropped(signals.splice(0), why);
    }
    if (!permanentContainerSourceType.includes(this.container.sourceType)) {
      const { at } = this.stage;
      // An activity that isn't open has no first state to go back to, so it is closed.
      if (at === 'starting' || at === 'ending') return this.close().then(() => Hooks.RESET);
      this.interrupt(why);
    }
    return this.inTurn(() => this.change(Hooks.RESET));
  }

  trigger(hook: Hooks, params?: Params): Promise<Hooks> {
    return this.carryOut(hook, view => view.trigger(hook, params));
  }

  private async carryOut(hook: Hooks, ask: (view: LentView) => Promise<string>): Promise<Hooks> {
    const { view } = this;
    if (!view) throw new ContainerTaskError(this.container.config, hook, '容器实例不存在');
    const [at, during] = DURING[hook];
    // When the hook fails, the activity goes back to the stage that it was in.
    let [next, state] = [this.stage, during as ContainerState];
    const stage: Stage = { at, view };
    this.enter(stage, during);
    try {
      const finished = await ask(view);
      if (Object.hasOwn(nextStateMap, finished)) state = nextStateMap[finished as Hooks];
      ContainerLog.info(
        `hookFinished - 容器: ${this.container.id}, ${finished} 生命周期结束，进入: ${state}`,
      );
      next = { at: hook === Hooks.LOAD ? 'starting' : 'open', view };
      return hook;
    } catch (error) {
      if (hook !== Hooks.DESTROY && error instanceof ContainerTaskError && error.timeout)
        this.container.isSlow = true;
      throw error;
    } finally {
      if (this.stage === stage && at !== 'ending') this.enter(next, state);
    }
  }

  // --- what comes while the page is busy

  /** Runs `work` after all earlier work has finished. Rejects without running it if it was cancelled meanwhile. */
  async inTurn<T>(work: () => Promise<T>): Promise<T> {
    const { cancelToken } = this;
    const before = this.turns.at(-1);
    const turn: Turn = { signals: [], done: pending() };
    this.turns.push(turn);
    try {
      await before?.done.promise;
      if (cancelToken.cancelled) throw new ActivityOver(cancelToken.cancelled);
      return await work();
    } catch (error) {
      if (!cancelToken.cancelled && this.stage.at === 'starting') this.leave(messageOf(error));
      throw error;
    } finally {
      this.turns.shift();
      if (cancelToken.cancelled) this.logDropped(turn.signals, cancelToken.cancelled);
      else this.tell(turn.signals);
      turn.done.resolve();
    }
  }

  receiveSignal(signals: unknown[]): void {
    const waiting = this.forAwaited ?? this.turns.at(-1)?.signals;
    if (waiting) {
      ContainerLog.info(`blockSignals push (${JSON.stringify(signals)})`);
      waiting.push(...signals);
    } else this.tell(signals);
  }

  private tell(signals: unknown[]): void {
    if (signals.length === 0) return;
    if (!this.view) this.logDropped(signals, 'nothing is open');
    else if (this.state === ContainerState.INACTIVE) this.missed.push(...signals);
    else {
      this.heard.push(...signals);
      this.view.tell(signals);
    }
  }

  /** Resumes the page, and sends it the signals that it has missed, without waiting for its report of the hook. */
  resume(): Promise<Hooks> {
    return this.inTurn(() => {
      const resumed = this.trigger(Hooks.RESUME);
      this.tell(this.missed.splice(0));
      return resumed;
    });
  }

  logDropped(signals: unknown[], why: string): void {
    const { containerName } = this.container;
    for (const signal of signals) dropped(containerName, signal as Partial<ClassSignal>, why);
  }

  /**
   * Returns the token of a change, which may have to wait for its package. The next change, a reset and the end cancel it.
   * Signals that come meanwhile wait with it.
   */
  awaitChange(): CancelToken {
    this.forgetAwaited('a later change has come');
    this.forAwaited = [];
    return this.awaitedChange;
  }

  /** Called when the package of this change has come, and the change has begun. */
  awaitedComes(change: CancelToken): void {
    if (change !== this.awaitedChange) return;
    const signals = this.takeForAwaited();
    if (signals.length > 0) this.receiveSignal(signals);
  }

  private forgetAwaited(why: string): void {
    this.awaitedChange.cancelled ||= why;
    this.awaitedChange = { cancelled: '' };
    this.logDropped(this.takeForAwaited(), why);
  }

  private takeForAwaited(): unknown[] {
    const { forAwaited = [] } = this;
    this.forAwaited = undefined;
    return forAwaited;
  }

  /** Cancels everything that was asked of the activity until now. */
  private interrupt(why: string): void {
    this.cancelToken.cancelled ||= why;
    this.cancelToken = { cancelled: '' };
    this.forgetAwaited(why);
    this.ready.reject(new ActivityOver(why));
    this.view?.cancelHook(new ActivityOver(why));
  }
}
