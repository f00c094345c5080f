/**
 * What a container shows, from the moment in which it is asked for to its end: a question, the lesson's pages, a game.
 *
 *            asked             its page is there           something new
 *    away ──────────► starting ─────────────────► open ◄───────────────► changing
 *     ▲                │    ▲                     │  │                   │  │
 *     │ closed, or no  │    │    its page died    │  │      closed       │  │
 *     ├── more tries ──┘    └─────────────────────┴──┼───────────────────┘  │
 *     │                                              ▼                      │
 *     └─────────────────────────────────────────── ending ◄─────────────────┘
 *
 * Another start, the end of the class and whoever takes the view away lead from everywhere to "away", at once. What
 * waits for a question (for its package, its page, another try) ends with it: nothing of it reaches the next one.
 */
import { dropped } from '../base/log/dropped';
import { ContainerLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { type Pending, pending } from '../base/tools/pending';
import { within } from '../shell/tools/time-limit';
import { type ClassSignal, ContainerState, Hooks, permanentContainerSourceType } from '../vocabulary';
import type { Container } from './container';
import { nextStateMap } from './container-config';
import { ContainerTaskError, LentView, type Placement, QuestionOver } from './lent-view';

/**
 * Milliseconds that a page has to say good-bye when the next question waits for its place in the window. By then it is
 * known whether it hangs.
 */
const FAREWELL = 2500;

type Params = Record<string, unknown>;

export interface StartParams extends Placement {
  params?: Params;
}

/** Taken along by whoever waits for a question: `over` is empty as long as that makes sense, and then says why not. */
export interface Wish {
  over: string;
}

type Stage =
  | { at: 'away' }
  /** Without a view the question waits for its package, or for another try. */
  | { at: 'starting'; view?: LentView }
  | { at: 'open' | 'changing' | 'ending'; view: LentView };

/** The question's stage while its page carries out a hook, and the container's state. */
const DURING = {
  LOAD: ['starting', ContainerState.LOADING],
  BOOTSTRAP: ['starting', ContainerState.BOOTSTRAPPING],
  UPDATE: ['changing', ContainerState.UPDATING],
  PAUSE: ['changing', ContainerState.PAUSING],
  RESUME: ['changing', ContainerState.ACTIVE],
  RESET: ['changing', ContainerState.RESETTING],
  DESTROY: ['ending', ContainerState.DESTROYED],
} as const satisfies Record<Hooks, readonly [Stage['at'], ContainerState]>;

/** Repeats work that fails, as often as the question's owner allows. */
type Tries = (work: () => Promise<Hooks>) => Promise<Hooks>;

/** One thing that the page does while later ones wait, and the signals that came after it. */
interface Turn {
  signals: unknown[];
  done: Pending<void>;
}

export class Question {
  state: ContainerState = ContainerState.NONE;
  startParams: StartParams = {};
  /** Renewed by a close, a reset and the end. */
  wish: Wish = { over: '' };
  /** Settles when the question can be seen. */
  opened: Promise<Hooks> | undefined;
  /** Brings the question back whose page has died, or hangs, while nothing was asked of it. */
  onLost: (() => void) | undefined;

  private stage: Stage = { at: 'away' };
  private awaitedChange: Wish = { over: '' };
  private readonly ready = pending();
  /** Settles when the place in the window is free. */
  private free: Promise<unknown> = Promise.resolve();
  private tries: Tries = work => work();
  private readonly turns: Turn[] = [];
  /** The last change and the signals since: a page that takes the place of this one gets them, too. */
  private lastChange: { hook: Hooks; params?: Params } | undefined;
  private heard: unknown[] = [];
  /** Signals for a page that pauses. */
  private readonly missed: unknown[] = [];

  constructor(private readonly container: Container) {}

  get view(): LentView | undefined {
    return 'view' in this.stage ? this.stage.view : undefined;
  }

  /** The page has died and may be loaded again. */
  get isWithoutPage(): boolean {
    return this.stage.at === 'starting' && !this.stage.view;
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

  /** The question counts from now on, although its package may take a minute: signals that follow wait for it. */
  ask(free: Promise<unknown>): void {
    this.free = free;
    this.enter({ at: 'starting' });
    this.inTurn(() => Promise.all([this.ready.promise, free])).catch(() => {});
    this.opened = this.inTurn(() => this.tries(() => this.show()));
    this.opened.catch(() => {});
  }

  /** The next question needs the place in the window, which the one before may still have. */
  async giveWay(): Promise<void> {
    if (this.stage.at === 'ending') await within(this.turns.at(-1)!.done.promise, FAREWELL);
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

  /** Loads a new page and makes it what the last one was. */
  async show(): Promise<Hooks> {
    this.view?.end(new QuestionOver('another page comes'));
    const catchUp = () => this.catchUp();
    const view = new LentView(this.container.config, {
      lost: why => this.losePage(why),
      // Where no other page would come, the last picture is better than none.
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

  /** The page has died, or hangs. A turn that waits for it may load another. */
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

  /** An open page may say good-bye; one that is still starting is not waited for. */
  async close(): Promise<Hooks> {
    const why = 'it was closed';
    const { at } = this.stage;
    if (at === 'ending') await this.turns.at(-1)?.done.promise;
    else if (at === 'open' || at === 'changing') {
      this.interrupt(why);
      this.enter({ at: 'ending', view: this.stage.view }, ContainerState.DESTROYED);
      // The end belongs to the turn: what has waited for it is void.
      const end = () => this.end(why, ContainerState.DESTROYED);
      await this.inTurn(() => this.trigger(Hooks.DESTROY).finally(end));
    } else this.end(why, ContainerState.DESTROYED);
    return Hooks.DESTROY;
  }

  /** Ends it at once, without a good-bye. */
  end(why: string, state?: ContainerState): void {
    this.interrupt(why);
    this.leave(why, state);
  }

  private leave(why: string, state: ContainerState = ContainerState.NONE): void {
    const { view } = this;
    this.drop(this.missed.splice(0), why);
    this.enter({ at: 'away' }, state, why);
    view?.end(new QuestionOver(why));
  }

  // --- what its page is asked for

  /** A change is noted when it begins: a page that dies of it comes back with it. */
  change(hook: 'UPDATE' | 'RESET', params?: Params): Promise<Hooks> {
    this.lastChange = { hook, params };
    this.heard = [];
    return this.trigger(hook, params);
  }

  async reset(): Promise<Hooks> {
    const why = 'it was reset';
    this.awaitChange(why);
    if (!permanentContainerSourceType.includes(this.container.sourceType)) {
      const { at } = this.stage;
      // A question that isn't there yet has nothing to go back to.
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
    // A question whose hook fails is where it was.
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
    } finally {
      if (this.stage === stage && at !== 'ending') this.enter(next, state);
    }
  }

  // --- what comes while the page is busy

  /** Does one thing after the other, and leaves out what the question has outlived meanwhile. */
  async inTurn<T>(work: () => Promise<T>): Promise<T> {
    const { wish } = this;
    const before = this.turns.at(-1);
    const turn: Turn = { signals: [], done: pending() };
    this.turns.push(turn);
    try {
      await before?.done.promise;
      if (wish.over) throw new QuestionOver(wish.over);
      return await work();
    } catch (error) {
      if (!wish.over && this.stage.at === 'starting') this.leave(messageOf(error));
      throw error;
    } finally {
      this.turns.shift();
      if (wish.over) this.drop(turn.signals, wish.over);
      else this.tell(turn.signals);
      turn.done.resolve();
    }
  }

  receiveSignal(signals: unknown[]): void {
    const last = this.turns.at(-1);
    if (last) {
      ContainerLog.info(`blockSignals push (${JSON.stringify(signals)})`);
      last.signals.push(...signals);
    } else this.tell(signals);
  }

  private tell(signals: unknown[]): void {
    if (signals.length === 0) return;
    if (!this.view) this.drop(signals, 'nothing is open');
    else if (this.state === ContainerState.INACTIVE) this.missed.push(...signals);
    else {
      this.heard.push(...signals);
      this.view.tell(signals);
    }
  }

  /** A page that resumes gets what has waited at once, before it has answered. */
  resume(): Promise<Hooks> {
    return this.inTurn(() => {
      const resumed = this.trigger(Hooks.RESUME);
      this.tell(this.missed.splice(0));
      return resumed;
    });
  }

  drop(signals: unknown[], why: string): void {
    const { containerName } = this.container;
    for (const signal of signals) dropped(containerName, signal as Partial<ClassSignal>, why);
  }

  /** For a change that has to wait for its package: the next such change, a reset and the end make it void. */
  awaitChange(why = 'a later change has come'): Wish {
    this.awaitedChange.over ||= why;
    this.awaitedChange = { over: '' };
    return this.awaitedChange;
  }

  /** Ends all waiting for what was asked until now. */
  private interrupt(why: string): void {
    this.wish.over ||= why;
    this.wish = { over: '' };
    this.awaitChange(why);
    this.ready.reject(new QuestionOver(why));
    this.view?.overtake(new QuestionOver(why));
  }
}
