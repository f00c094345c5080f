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
 *
 * A reset leads from "starting" to "away", too. After a reset, an update opens the same activity again. The lesson's pages
 * come back with any update.
 */
import { inBackground } from '../base/log/background';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { ContainerLog } from '../base/log/logger';
import { createDeferred, type Deferred } from '../base/tools/deferred';
import { messageOf } from '../base/tools/failures';
import { within } from '../shell/tools/time-limit';
import { type ClassSignal, ContainerState, Hooks, permanentContainerSourceType } from '../vocabulary';
import type { Container } from './container';
import { CONTAINER_TIMEOUT_TIME, nextStateMap } from './container-config';
import { ActivityOverError, ContainerTaskError, LentView, type Placement } from './lent-view';

/**
 * How long a page has for its DESTROY hook when the next activity waits for its place in the window. It is a little more
 * than the time in which a page that hangs is found.
 */
const DESTROY_LIMIT_MS = 2500;
/**
 * An activity that was reopened ends if it loses its page again within this time. Afterwards, reloads of the page have all
 * their retries again. The time is long because a hang is noticed late.
 */
const MIN_LIFE_MS = 40_000;

type Params = Record<string, unknown>;

export interface StartParams extends Placement {
  params?: Params;
}

/** Cancels work that waits for an activity. `cancelReason` is empty until the work is cancelled. */
export interface CancelToken {
  cancelReason: string;
}

/**
 * The latest change that was asked of an activity. The next change, a reset and the end of the activity cancel it, also
 * while it is tried again. It stays when its page dies or reloads.
 */
export interface RequestedChange extends CancelToken {
  /** Signals that came while its package was on the way. They are meant for what it will show. */
  waitingSignals?: unknown[];
}

type Stage =
  | { name: 'away' }
  /** Without a view the activity waits for its package, or for another try. */
  | { name: 'starting'; view?: LentView }
  | { name: 'open' | 'changing' | 'ending'; view: LentView };

/** The activity's stage and the container's state while the page carries out a hook. */
const STAGE_DURING_HOOK = {
  LOAD: ['starting', ContainerState.LOADING],
  BOOTSTRAP: ['starting', ContainerState.BOOTSTRAPPING],
  UPDATE: ['changing', ContainerState.UPDATING],
  PAUSE: ['changing', ContainerState.PAUSING],
  RESUME: ['changing', ContainerState.ACTIVE],
  RESET: ['changing', ContainerState.RESETTING],
  DESTROY: ['ending', ContainerState.DESTROYED],
} as const satisfies Record<Hooks, readonly [Stage['name'], ContainerState]>;

/** Repeats work that fails, as often as the activity's owner allows. */
type WithRetries = (work: () => Promise<Hooks>) => Promise<Hooks>;

/** What the owner does when the page of an open activity reloads or dies. */
export interface Restorer {
  /** All work that the returned function gets shares one number of retries. */
  createRetries(activity: Activity): WithRetries;
  /** The activity gets another page when its page dies, or hangs, while it has nothing to do. */
  readonly reopens: boolean;
}

/** A piece of work that the page is doing or has yet to do, and the signals that came after it and wait for its end. */
interface Turn {
  signals: unknown[];
  done: Deferred<void>;
}

export class Activity {
  state: ContainerState = ContainerState.NONE;
  startParams: StartParams = {};
  /** Cancelled and replaced when the activity is closed, reset or ended. */
  cancelToken: CancelToken = { cancelReason: '' };
  whenOpen: Promise<Hooks> | undefined;

  private stage: Stage = { name: 'away' };
  private requestedChange: RequestedChange | undefined;
  private readonly packageReady = createDeferred();
  private whenPlaceFree: Promise<unknown> = Promise.resolve();
  private startWithRetries: WithRetries = work => work();
  /** Shared by reloads in quick succession, so that a page that crashes on each of them is given up. */
  private restoreWithRetries: WithRetries = work => work();
  private restoredAt = 0;
  private reopenedAt = 0;
  private readonly turns: Turn[] = [];
  /** The last change that the page was told, and the signals since then. A page that replaces it gets them again. */
  private lastChange: { hook?: Hooks; params?: Params; signals: unknown[] } = { signals: [] };
  /** Signals for a page that pauses. */
  private readonly missedSignals: unknown[] = [];
  /** The page has gone while a reset had left it nothing to show. The next update opens another. */
  private opensAtUpdate = false;

  constructor(
    private readonly container: Container,
    private readonly restorer: Restorer = { createRetries: () => work => work(), reopens: false },
  ) {}

  get view(): LentView | undefined {
    return 'view' in this.stage ? this.stage.view : undefined;
  }

  private get isPermanent(): boolean {
    return permanentContainerSourceType.includes(this.container.sourceType);
  }

  /** The page has died or hasn't become ready, so the next attempt must load a new one. */
  get needsPage(): boolean {
    return this.stage.name === 'starting';
  }

  private enter(stage: Stage, state = this.state, why = ''): void {
    const { name } = this.stage;
    const reason = why && ` (${why})`;
    if (stage.name !== name)
      ContainerLog.info(`${this.container.containerName}: ${name} → ${stage.name}${reason}`);
    this.stage = stage;
    this.state = state;
    this.container.onStageChange(this);
  }

  // --- from its start to its end

  /** Starts the activity before its package is there, which may take a minute. Signals that follow wait for it. */
  begin(whenPlaceFree: Promise<unknown>): void {
    this.whenPlaceFree = whenPlaceFree;
    this.enter({ name: 'starting' });
    this.runInTurn(() => Promise.all([this.packageReady.promise, whenPlaceFree])).catch(() => {});
    this.whenOpen = this.runInTurn(() => this.startWithRetries(() => this.loadPage()));
    this.whenOpen.catch(() => {});
  }

  /** Ends this activity in favour of the next one, and settles when its place in the window is free. */
  async giveWay(): Promise<void> {
    if (this.stage.name === 'ending') await within(this.turns.at(-1)!.done.promise, DESTROY_LIMIT_MS);
    else if (this.stage.name === 'open') this.view?.trigger(Hooks.RESET).catch(() => {});
    this.end('another start has taken its place');
    await this.whenPlaceFree;
  }

  /** The package is there, so the page may load. */
  open(startParams: StartParams, withRetries = this.startWithRetries): Promise<Hooks> {
    ContainerLog.info('容器启动: params ', JSON.stringify(startParams.params));
    this.startParams = startParams;
    this.startWithRetries = withRetries;
    this.packageReady.resolve();
    return this.whenOpen!;
  }

  /** Opens another page in place of one that has died while it had nothing to do. */
  private async reopen(): Promise<void> {
    if (Date.now() - this.reopenedAt < MIN_LIFE_MS) return this.end('its page dies again and again');
    await this.restore(() => this.loadPage());
    this.reopenedAt = Date.now();
  }

  private restore(work: () => Promise<Hooks>): Promise<Hooks> {
    return this.runInTurn(async () => {
      if (Date.now() - this.restoredAt >= MIN_LIFE_MS)
        this.restoreWithRetries = this.restorer.createRetries(this);
      const finishedHook = await this.restoreWithRetries(work);
      this.restoredAt = Date.now();
      return finishedHook;
    });
  }

  /** Loads a new page and restores the state of the last one in it. */
  async loadPage(): Promise<Hooks> {
    this.view?.end(new ActivityOverError('another page comes'));
    const restoreState = () => this.restoreState();
    // A slow computer needs as long for the next page as for the one before.
    const limitMs = (this.container.isSlow ? 2 : 1) * CONTAINER_TIMEOUT_TIME;
    const view = new LentView(this.container.config, limitMs, {
      onLost: why => this.losePage(why),
      // If no other page would come, the last picture of the hung page is better than none.
      onHang: why => this.restorer.reopens && this.turns.length === 0 && this.losePage(why),
      onTakenAway: () => this.loseView('its view was taken away'),
      onReload: () => (this.turns.length > 0 ? restoreState() : this.restore(restoreState)),
    });
    this.enter({ name: 'starting', view });
    await this.carryOut(Hooks.LOAD, () => view.load(this.startParams));
    return this.restoreState();
  }

  private async restoreState(): Promise<Hooks> {
    const { lastChange } = this;
    await this.trigger(Hooks.BOOTSTRAP, this.startParams.params ?? {});
    if (lastChange.hook) await this.trigger(lastChange.hook, lastChange.params);
    if (lastChange.signals.length > 0) this.view?.sendSignals(lastChange.signals);
    return Hooks.BOOTSTRAP;
  }

  /** Gives up a page that has died or hangs. If a turn is under way, its retries may load another page. */
  private losePage(why: string): void {
    const { stage, view } = this;
    if (stage.name === 'ending') {
      this.end(why);
      return;
    }
    this.enter({ name: 'starting' }, ContainerState.NONE, why);
    view?.end(new Error(why));
    if (this.turns.length > 0) return;
    if (this.lastChange.hook === Hooks.RESET) this.leave('it showed nothing');
    else if (this.restorer.reopens) inBackground('return of an activity', this.reopen());
    else this.end('its page has died');
  }

  /** The lesson's pages come back with their next change, even if it already waits for its package. */
  private loseView(why: string): void {
    if (this.isPermanent) {
      this.cancelTurns(why);
      this.leave(why);
    } else this.end(why);
  }

  /** Runs the DESTROY hook of an open page. A page that is still starting is removed at once. */
  async close(): Promise<Hooks> {
    const why = 'it was closed';
    const { name } = this.stage;
    if (name === 'ending') await this.turns.at(-1)?.done.promise;
    else if (name === 'open' || name === 'changing') {
      this.interrupt(why);
      this.enter({ name: 'ending', view: this.stage.view }, ContainerState.DESTROYED);
      // The activity ends within this turn, so that the next turn doesn't begin on a page that is about to go.
      const end = () => this.end(why, ContainerState.DESTROYED);
      await this.runInTurn(() => this.trigger(Hooks.DESTROY).finally(end));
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
    const isReset = this.lastChange.hook === Hooks.RESET && !this.isPermanent;
    this.opensAtUpdate = isReset && state !== ContainerState.DESTROYED;
    this.logDropped(this.missedSignals.splice(0), why);
    this.enter({ name: 'away' }, state, why);
    view?.end(new ActivityOverError(why));
  }

  // --- what its page is asked for

  /**
   * Records the change before it begins, so that a page that dies of it is restored with it. `startParams` are for the
   * page that an update opens after a reset.
   */
  change(hook: 'UPDATE' | 'RESET', params?: Params, startParams?: StartParams): Promise<Hooks> {
    this.lastChange = { hook, params, signals: [] };
    if (!this.opensAtUpdate || !startParams) return this.trigger(hook, params);
    this.opensAtUpdate = false;
    this.startParams = startParams;
    return this.loadPage();
  }

  async reset(): Promise<Hooks> {
    const why = 'it was reset';
    this.cancelRequestedChange(why);
    for (const signals of [this.missedSignals, ...this.turns.map(turn => turn.signals)]) {
      this.logDropped(signals.splice(0), why);
    }
    if (!this.isPermanent) {
      const { name } = this.stage;
      if (name === 'ending') return this.close().then(() => Hooks.RESET);
      if (name === 'starting') {
        // The page isn't open, so it has no first state to go back to.
        this.lastChange = { hook: Hooks.RESET, signals: [] };
        this.end(why);
        return Hooks.RESET;
      }
      // The page gets time for the hook that it is running, and is replaced if it needs longer: else it would finish the
      // hook after the reset, and show the result.
      this.cancelTurns(why);
      this.view?.whenHookIsSlow(() => this.losePage(why));
    }
    return this.runInTurn(() => this.resetPage(why));
  }

  /** Without a page there is nothing to reset, and the next update opens one. Not after a close, which ends the question. */
  private async resetPage(why: string): Promise<Hooks> {
    const wasClosed = !this.whenOpen || this.state === ContainerState.DESTROYED;
    if (this.view || this.isPermanent || wasClosed) return this.change(Hooks.RESET);
    this.lastChange = { hook: Hooks.RESET, signals: [] };
    this.leave(why);
    return Hooks.RESET;
  }

  trigger(hook: Hooks, params?: Params): Promise<Hooks> {
    return this.carryOut(hook, view => view.trigger(hook, params));
  }

  private async carryOut(hook: Hooks, runHook: (view: LentView) => Promise<string>): Promise<Hooks> {
    const { view } = this;
    if (!view) throw new ContainerTaskError(this.container.config, hook, '容器实例不存在');
    const [name, stateDuringHook] = STAGE_DURING_HOOK[hook];
    // When the hook fails, the activity goes back to the stage that it was in.
    let [nextStage, nextState] = [this.stage, stateDuringHook as ContainerState];
    const stage: Stage = { name, view };
    this.enter(stage, stateDuringHook);
    try {
      const finishedHook = await runHook(view);
      if (Object.hasOwn(nextStateMap, finishedHook)) nextState = nextStateMap[finishedHook as Hooks];
      ContainerLog.info(
        `hookFinished - 容器: ${this.container.id}, ${finishedHook} 生命周期结束，进入: ${nextState}`,
      );
      nextStage = { name: hook === Hooks.LOAD ? 'starting' : 'open', view };
      return hook;
    } catch (error) {
      if (hook !== Hooks.DESTROY && error instanceof ContainerTaskError && error.timeout)
        this.container.isSlow = true;
      throw error;
    } finally {
      if (this.stage === stage && name !== 'ending') this.enter(nextStage, nextState);
    }
  }

  // --- what comes while the page is busy

  /** Runs `work` after all earlier work has finished. Rejects without running it if it was cancelled meanwhile. */
  async runInTurn<T>(work: () => Promise<T>): Promise<T> {
    const { cancelToken } = this;
    const previousTurn = this.turns.at(-1);
    const turn: Turn = { signals: [], done: createDeferred() };
    this.turns.push(turn);
    try {
      await previousTurn?.done.promise;
      if (cancelToken.cancelReason) throw new ActivityOverError(cancelToken.cancelReason);
      return await work();
    } catch (error) {
      if (!cancelToken.cancelReason && this.stage.name === 'starting') this.leave(messageOf(error));
      throw error;
    } finally {
      this.turns.shift();
      if (cancelToken.cancelReason) this.logDropped(turn.signals, cancelToken.cancelReason);
      else this.deliver(turn.signals);
      turn.done.resolve();
    }
  }

  receiveSignal(signals: unknown[]): void {
    const waitingSignals = this.requestedChange?.waitingSignals ?? this.turns.at(-1)?.signals;
    if (waitingSignals) {
      ContainerLog.info(`blockSignals push (${JSON.stringify(signals)})`);
      waitingSignals.push(...signals);
    } else this.deliver(signals);
  }

  private deliver(signals: unknown[]): void {
    if (signals.length === 0) return;
    if (!this.view) this.logDropped(signals, 'nothing is open');
    else if (this.state === ContainerState.INACTIVE) this.missedSignals.push(...signals);
    else {
      this.lastChange.signals.push(...signals);
      this.view.sendSignals(signals);
    }
  }

  /** Resumes the page, and sends it the signals that it has missed, without waiting for its report of the hook. */
  resume(): Promise<Hooks> {
    return this.runInTurn(() => {
      const whenResumed = this.trigger(Hooks.RESUME);
      this.deliver(this.missedSignals.splice(0));
      return whenResumed;
    });
  }

  logDropped(signals: unknown[], why: string): void {
    const { containerName } = this.container;
    for (const signal of signals) logDroppedSignal(containerName, signal as Partial<ClassSignal>, why);
  }

  /** Announces a change, which may have to wait for its package. */
  expectChange(): RequestedChange {
    this.cancelRequestedChange('a later change has come');
    this.requestedChange = { cancelReason: '', waitingSignals: [] };
    return this.requestedChange;
  }

  /** Runs `work` when it is the turn of the change, whose package is there. The signals that have waited come next. */
  runChange(change: RequestedChange, work: () => Promise<Hooks>): Promise<Hooks> {
    const whenChanged = this.runInTurn(work);
    const { waitingSignals = [] } = change;
    change.waitingSignals = undefined;
    if (waitingSignals.length > 0) this.receiveSignal(waitingSignals);
    return whenChanged;
  }

  private cancelRequestedChange(why: string): void {
    const change = this.requestedChange;
    this.requestedChange = undefined;
    if (!change) return;
    change.cancelReason = why;
    this.logDropped(change.waitingSignals ?? [], why);
  }

  /** Cancels everything that waits for its turn, and further tries. */
  private cancelTurns(why: string): void {
    this.cancelToken.cancelReason ||= why;
    this.cancelToken = { cancelReason: '' };
  }

  /** Cancels everything that was asked of the activity until now. */
  private interrupt(why: string): void {
    this.cancelTurns(why);
    this.cancelRequestedChange(why);
    this.packageReady.reject(new ActivityOverError(why));
    this.view?.cancelHook(new ActivityOverError(why));
  }
}
