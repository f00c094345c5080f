import { createDeferred } from '../base/tools/deferred';
import type { Page } from '../shell/types';
import { ContainerState, ContainerType, Hooks } from '../vocabulary';
import type { HookReport } from '../vocabulary/contracts/second-generation';
import { Activity, type Restorer, type StartParams } from './activity';
import type { ContainerConfig } from './container-config';

type StateHandler = (container: Container) => void;
type HookOptions = { params?: Record<string, unknown> };

/** One courseware package in a view of a window. Its state is that of the activity which it shows. */
export class Container {
  readonly type = ContainerType.WEBVIEW;
  readonly containerName: string;
  readonly sourceType: number;
  /** The latest activity, even if it has ended. */
  activity: Activity;
  /** The latest earlier activity that had a page. The page may still be running its DESTROY hook. */
  private previousActivity: Activity | undefined;
  private recovery = createDeferred();
  /** The latest signals for `recover` that came while the container wasn't active. */
  private recoverSignals: unknown[] | undefined;
  /** One of its pages has exceeded the time limit of a hook. */
  isSlow = false;
  private readonly stateHandlerMap = new Map<ContainerState, StateHandler[]>();

  constructor(
    readonly id: string,
    readonly config: ContainerConfig,
  ) {
    this.containerName = config.containerName;
    this.sourceType = config.sourceType;
    this.activity = new Activity(this);
  }

  get state(): ContainerState {
    return this.activity.state;
  }

  get active(): boolean {
    return this.state === ContainerState.ACTIVE;
  }

  get viewInstanceID(): number | undefined {
    return this.activity.view?.page?.id;
  }

  get startParams(): StartParams {
    return this.activity.startParams;
  }

  // --- starting

  /** Begins the next activity, and ends the one that was there. */
  begin(restorer?: Restorer): Activity {
    if (this.activity.view) this.previousActivity = this.activity;
    const whenPlaceFree = this.activity.giveWay();
    this.activity = new Activity(this, restorer);
    this.activity.begin(whenPlaceFree);
    return this.activity;
  }

  /** Loads the package and hands it its parameters. If a later start replaces this one, both settle alike. */
  async start(startParams: StartParams): Promise<Hooks> {
    const activity = this.begin();
    try {
      return await activity.open(startParams);
    } catch (error) {
      if (activity === this.activity || !this.activity.whenOpen) throw error;
      return this.activity.whenOpen;
    }
  }

  // --- hooks; each resolves to its name, or rejects with a `ContainerTaskError` or `ActivityOverError`

  resetAsync(): Promise<Hooks> {
    return this.activity.reset();
  }

  destroyAsync(): Promise<Hooks> {
    return this.activity.close();
  }

  /** Ends the activity without a DESTROY hook, because its window closes or its page has gone. */
  abandon(reason: string): void {
    this.activity.end(reason);
  }

  /** Takes a hook report of any page, and ignores it unless it is from this container's own page. */
  hookFinished(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    for (const activity of [this.previousActivity, this.activity])
      activity?.view?.receiveReport(sender, report);
  }

  private async sendRecovered(signals: unknown[]): Promise<void> {
    await this.activity.view?.run(`void signalRecover(${JSON.stringify(signals)})`, '信令');
  }

  recoverFinished(sender: Pick<Page, 'id'>): void {
    if (sender.id === this.viewInstanceID) this.recovery.resolve();
  }

  // --- states

  /** Reports the states of the current activity only, not those of an earlier activity that is still ending. */
  onStageChange(activity: Activity): void {
    if (activity !== this.activity) return;
    if (!activity.view) this.recovery.reject(new Error('容器实例不存在'));
    if (this.active && this.recoverSignals) {
      void this.sendRecovered(this.recoverSignals);
      this.recoverSignals = undefined;
    }
    for (const handler of this.getStateHandlers(this.state)) handler(this);
  }

  getStateHandlers(state: ContainerState): StateHandler[] {
    return this.stateHandlerMap.get(state) ?? [];
  }

  // --- called only by code that is added to the client; the hooks settle like those above

  /** Starts with the parameters of the last start, overridden by `changes`. */
  restart(changes: StartParams = {}): Promise<Hooks> {
    return this.start({ ...this.startParams, ...changes });
  }

  async loadAsync(options: StartParams = {}): Promise<Hooks> {
    await this.restart(options);
    return Hooks.LOAD;
  }

  bootstrapAsync({ params = {} }: HookOptions = {}): Promise<Hooks> {
    return this.activity.runInTurn(() => this.activity.trigger(Hooks.BOOTSTRAP, params));
  }

  updateAsync({ params = {} }: HookOptions = {}): Promise<Hooks> {
    return this.activity.runInTurn(() => this.activity.change(Hooks.UPDATE, params));
  }

  pauseAsync(): Promise<Hooks> {
    return this.activity.runInTurn(() => this.activity.trigger(Hooks.PAUSE));
  }

  resumeAsync(): Promise<Hooks> {
    return this.activity.resume();
  }

  receiveSignal(signals: unknown[]): void {
    this.activity.receiveSignal(signals);
  }

  /**
   * Resolves when the page has processed the recovered signals; rejects when the page goes before that. While the
   * container isn't active, it resolves at once, and the page gets the signals as soon as it is.
   */
  async recover(signals: unknown[]): Promise<void> {
    if (!this.active) {
      this.recoverSignals = signals;
      return;
    }
    this.recovery = createDeferred();
    await this.activity.runInTurn(() => this.sendRecovered(signals));
    await this.recovery.promise;
  }

  addStateHandler(state: ContainerState, handler: StateHandler): void {
    this.stateHandlerMap.set(state, [...this.getStateHandlers(state), handler]);
  }

  /** Without a handler, removes all handlers of the state. */
  removeStateHandler(state: ContainerState, handler?: StateHandler): void {
    const remainingHandlers = handler
      ? this.getStateHandlers(state).filter(registered => registered !== handler)
      : [];
    this.stateHandlerMap.set(state, remainingHandlers);
  }
}
