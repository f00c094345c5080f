import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { inBackground } from '../base/log/background';
import { ContainerLog } from '../base/log/logger';
import { AsyncSeriesTask } from '../base/tools/tasks';
import { network } from '../shell';
import type { Page, Rectangle } from '../shell/types';
import { ContainerState, ContainerType, Hooks } from '../vocabulary';
import type { HookReport } from '../vocabulary/contracts/second-generation';
import {
  CONTAINER_TIMEOUT_TIME,
  type ContainerConfig,
  type ContainerLoad,
  nextStateMap,
} from './container-config';
import { LentView } from './lent-view';

export type LoadParams = Partial<Rectangle> & Pick<ContainerLoad, 'zIndex' | 'urlSearch' | 'parentBVName'>;

export interface StartParams extends LoadParams {
  params?: Record<string, unknown>;
}

/** Why a hook has failed. */
export class ContainerTaskError extends Error {
  override readonly name: string;
  constructor(
    { containerName, sourceType }: ContainerConfig,
    readonly task: Hooks,
    message: string,
    readonly timeout = false,
  ) {
    super(message);
    this.name = containerName;
    this.sourceType = sourceType;
  }
  readonly sourceType: number;
}

/** The view was ended from outside: what it was to show is not wanted any more. */
class TakenAway extends Error {}

/** A promise and its two ends. */
interface Pending<T> {
  promise: Promise<T>;
  resolve(value: T): void;
  reject(error: Error): void;
}

function pending<T>(): Pending<T> {
  let ends!: Omit<Pending<T>, 'promise'>;
  const promise = new Promise<T>((resolve, reject) => {
    ends = { resolve, reject };
  });
  // Whoever waits hears of a failure; not everyone waits.
  promise.catch(() => {});
  return { promise, ...ends };
}

type StateHandler = (container: Container) => void;
/** Answers whether the hook is done or waits for the page's report. */
type HookWork = () => Promise<'done' | 'waits'>;

/**
 * One courseware package in a view of a window. Its page is driven by hooks, one at a time, each of which it has to
 * acknowledge; signals wait until it is active. A page that fails costs its own hook and nothing else.
 */
export class Container {
  readonly type = ContainerType.WEBVIEW;
  readonly containerName: string;
  readonly sourceType: number;
  state: ContainerState = ContainerState.NONE;
  startParams: StartParams | undefined;

  private readonly tasks = new AsyncSeriesTask();
  private readonly stateHandlerMap = new Map<ContainerState, StateHandler[]>();
  private blockSignals: unknown[] = [];
  private recoverSignals: unknown[] = [];
  /** The hook that waits for its page. */
  private running: Pending<void> | undefined;
  private starting: Pending<Hooks> | undefined;
  /** Loads that wait for their turn: the page of an earlier one is not worth starting. */
  private waitingLoads = 0;
  private recovering: Pending<void> | undefined;
  private readonly view: LentView;

  constructor(
    readonly id: string,
    readonly config: ContainerConfig,
  ) {
    this.containerName = config.containerName;
    this.sourceType = config.sourceType;
    this.view = new LentView(config, {
      reported: report => this.takeReport(report),
      gone: () => this.onPageGone(),
      takenAway: () => {
        this.running?.reject(new TakenAway(`${this.containerName} 被外部关闭`));
        this.endView(ContainerState.NONE);
      },
    });
  }

  get active(): boolean {
    return this.state === ContainerState.ACTIVE;
  }

  get viewInstanceID(): number | undefined {
    return this.view.page?.id;
  }

  // --- hooks; each answers its name, or fails with a `ContainerTaskError`

  loadAsync(options: LoadParams = {}): Promise<Hooks> {
    this.waitingLoads++;
    return this.queue(Hooks.LOAD, () => {
      this.waitingLoads--;
      return this.load(options);
    });
  }

  /** Goes before all that came while the page was loading: nothing else means anything to a page without parameters. */
  bootstrapAsync({ params }: { params?: Record<string, unknown> } = {}): Promise<Hooks> {
    const work = this.hookWork(Hooks.BOOTSTRAP, ContainerState.BOOTSTRAPPING, params ?? {});
    return this.queue(Hooks.BOOTSTRAP, work, 'next');
  }

  updateAsync({ params }: { params?: Record<string, unknown> } = {}): Promise<Hooks> {
    return this.queueHook(Hooks.UPDATE, ContainerState.UPDATING, params ?? {});
  }

  pauseAsync(): Promise<Hooks> {
    return this.queueHook(Hooks.PAUSE, ContainerState.PAUSING);
  }

  /** Active at once: what has waited reaches the page before the page has answered. */
  resumeAsync(): Promise<Hooks> {
    return this.queueHook(Hooks.RESUME, ContainerState.ACTIVE);
  }

  resetAsync(): Promise<Hooks> {
    return this.queueHook(Hooks.RESET, ContainerState.RESETTING);
  }

  /** The view goes whether or not its page has answered. */
  async destroyAsync(): Promise<Hooks> {
    return this.queue(Hooks.DESTROY, async () => {
      if (!this.view.page) return 'done';
      this.changeState(ContainerState.DESTROYED);
      this.trigger(Hooks.DESTROY);
      return 'waits';
    });
  }

  private queueHook(hook: Hooks, state: ContainerState, params?: Record<string, unknown>): Promise<Hooks> {
    return this.queue(hook, this.hookWork(hook, state, params));
  }

  private hookWork(hook: Hooks, state: ContainerState, params?: Record<string, unknown>): HookWork {
    const text = params && JSON.stringify(params);
    return async () => {
      if (!this.view.page) throw new Error('容器实例不存在');
      this.changeState(state);
      this.trigger(hook, text);
      return 'waits';
    };
  }

  private queue(hook: Hooks, work: HookWork, place: 'last' | 'next' = 'last'): Promise<Hooks> {
    const outcome = pending<Hooks>();
    const task = async () => {
      try {
        await this.runTask(hook, work);
        outcome.resolve(hook);
      } catch (error) {
        outcome.reject(error as Error);
      }
    };
    if (place === 'next') this.tasks.addNext(hook, task);
    else this.tasks.add(hook, task);
    void this.tasks.run();
    return outcome.promise;
  }

  private async runTask(hook: Hooks, work: HookWork): Promise<void> {
    const running = pending<void>();
    const timer = setTimeout(() => running.reject(this.timedOut(hook)), CONTAINER_TIMEOUT_TIME);
    this.running = running;
    try {
      if ((await Promise.race([work(), running.promise])) === 'waits') {
        timer.refresh();
        await running.promise;
      }
    } catch (error) {
      throw error instanceof ContainerTaskError || error instanceof TakenAway
        ? error
        : new ContainerTaskError(this.config, hook, (error as Error).message);
    } finally {
      clearTimeout(timer);
      this.running = undefined;
      if (hook === Hooks.DESTROY) this.endView(ContainerState.DESTROYED);
    }
  }

  private timedOut(hook: Hooks): ContainerTaskError {
    const message = `容器任务超时 name=${this.containerName} task=${hook}`;
    return new ContainerTaskError(this.config, hook, message, true);
  }

  /** Runs a hook in the page. Whether it has worked is told by the page's report. */
  private trigger(hook: Hooks, params = ''): void {
    ContainerLog.info(
      `sourceType=${this.sourceType} __CONTAINER_SDK__.triggerHook('${hook}',${params || undefined})`,
    );
    this.view.run(
      `if (typeof __CONTAINER_SDK__ === 'undefined') console.warn('__CONTAINER_SDK__不存在, 生命周期${hook}处理失败');
else void __CONTAINER_SDK__.triggerHook('${hook}'${params && `, ${params}`});`,
      '生命周期',
    );
  }

  // --- the view

  private async load(options: LoadParams): Promise<'waits'> {
    const { containerName, rootPath, resourcePath, hostWindow } = this.config;
    const entry = join(rootPath, 'index.html');
    ContainerLog.debug('Hooks.LOAD  conf =', JSON.stringify({ ...this.config, hostWindow: undefined }));
    const isAlive = hostWindow.checkAlive(containerName);
    ContainerLog.info(`Hooks.LOAD name=${containerName} isAlive=${isAlive} url=${entry}`);
    try {
      if (isAlive) await this.endOldView();
      this.changeState(ContainerState.LOADING);
      await access(entry).catch(() => {
        throw new Error(`name=${containerName} entry is not exist ${entry}`);
      });
      network.allowFiles(rootPath);
      if (resourcePath) network.allowFiles(resourcePath);
      const task = this.running;
      await this.view.borrow(
        { ...this.placement(options), name: containerName, sourceType: this.sourceType, url: entry },
        () => {
          if (task === this.running) return 'keep';
          // The load has timed out, and unless another task runs nobody wants the view.
          return this.running || this.view.page ? 'leave' : 'remove';
        },
      );
      return 'waits';
    } catch (error) {
      ContainerLog.error(`Hooks.LOAD error ${(error as Error).message} `);
      throw error;
    }
  }

  /** What its page still reports is no longer heard. */
  private async endOldView(): Promise<void> {
    this.changeState(ContainerState.RESETTING);
    this.trigger(Hooks.RESET);
    this.view.forget();
    this.stopRecovering();
    await this.config.hostWindow.destroyBrowserView(this.containerName);
  }

  private placement(options: LoadParams) {
    const { location, zIndex, urlSearch, parentBVName } = this.config;
    return {
      x: options.x ?? (location.x || 0),
      y: options.y ?? (location.y || 0),
      width: options.width ?? (location.width || 1280),
      height: options.height ?? (location.height || 720),
      zIndex: options.zIndex ?? zIndex,
      urlSearch: options.urlSearch ?? urlSearch,
      parentBVName: options.parentBVName ?? parentBVName,
    };
  }

  private onPageGone(): void {
    ContainerLog.error(`容器页面进程丢失 name=${this.containerName}`);
    this.abandon('容器页面进程丢失');
  }

  /** Nothing is asked of the page any more: its window ends, or it has gone by itself. */
  abandon(reason: string): void {
    this.running?.reject(new Error(reason));
    this.endView(ContainerState.NONE);
  }

  private endView(state: ContainerState): void {
    this.view.end();
    this.stopRecovering();
    if (this.state !== state) this.changeState(state);
  }

  private stopRecovering(): void {
    this.recovering?.reject(new Error('容器实例不存在'));
  }

  // --- start

  /**
   * Loads the package and hands it its parameters. A start that fails leaves nothing on the screen; one that is
   * overtaken by another ends as that one does.
   */
  async start(record: StartParams): Promise<Hooks> {
    const overtaken = this.starting;
    const starting = pending<Hooks>();
    this.starting = starting;
    if (overtaken) starting.promise.then(overtaken.resolve, overtaken.reject);
    this.startParams = record;
    ContainerLog.info('容器启动: params ', JSON.stringify(record.params));
    this.loadAsync(record).catch(error => {
      if (this.starting === starting) starting.reject(error);
    });
    try {
      return await starting.promise;
    } catch (error) {
      if (this.starting === starting) this.endView(ContainerState.NONE);
      throw error;
    } finally {
      if (this.starting === starting) this.starting = undefined;
    }
  }

  /** As the last start, but for what is given. */
  restart(changes: StartParams = {}): Promise<Hooks> {
    return this.start({ ...this.startParams, ...changes });
  }

  /** The page's SDK is ready: it gets the parameters of the last start, after a reload of its own too. */
  private bootstrapLoaded(): void {
    const starting = this.starting;
    this.bootstrapAsync({ params: this.startParams?.params }).then(
      hook => starting?.resolve(hook),
      error => starting?.reject(error),
    );
  }

  // --- what the page reports

  /** Every report of every page may be handed in; only the own page's counts. */
  hookFinished(sender: Pick<Page, 'id'>, report: HookReport | undefined): void {
    this.view.hear(sender, report);
  }

  private takeReport({ hookName = '' }: HookReport): void {
    if (hookName === Hooks.LOAD && this.isBootstrapping) return;
    // A hook that nobody knows ends the one that runs, and leaves the container where it is.
    const state = Object.hasOwn(nextStateMap, hookName) ? nextStateMap[hookName as Hooks] : this.state;
    ContainerLog.info(`hookFinished - 容器: ${this.id}, ${hookName} 生命周期结束，进入: ${state}`);
    this.changeState(state);
    if (hookName === Hooks.LOAD && this.waitingLoads === 0) this.bootstrapLoaded();
    this.running?.resolve();
  }

  /** A second report of the load would hand over the parameters twice. */
  private get isBootstrapping(): boolean {
    return this.state === ContainerState.LOADED || this.state === ContainerState.BOOTSTRAPPING;
  }

  // --- signals

  /** What waits is about a question that has ended. */
  forgetSignals(): void {
    this.blockSignals = [];
  }

  receiveSignal(signals: unknown[]): void {
    const text = JSON.stringify(signals);
    if (this.active) {
      ContainerLog.info(`receiveSignal(${text})`);
      this.view.run(`void receiveSignal(${text})`, '信令');
    } else {
      ContainerLog.info(`blockSignals push (${text})`);
      this.blockSignals.push(...signals);
    }
  }

  /** Settles when the page has caught up; at once when the signals have to wait for the page. */
  async recover(signals: unknown[]): Promise<void> {
    if (!this.active) {
      this.recoverSignals = signals;
      return;
    }
    this.recovering = pending();
    this.view.run(`void signalRecover(${JSON.stringify(signals)})`, '信令');
    await this.recovering.promise;
  }

  recoverFinished(sender: Pick<Page, 'id'>): void {
    if (sender.id === this.viewInstanceID) this.recovering?.resolve();
  }

  // --- states

  private changeState(state: ContainerState): void {
    this.state = state;
    for (const handler of this.getStateHandlers(state)) handler(this);
    if (state === ContainerState.RESETTING || state === ContainerState.DESTROYED) {
      ContainerLog.info(`clear blockSignals ${this.blockSignals.length}`);
      this.blockSignals = [];
    }
    if (state === ContainerState.ACTIVE) this.deliverWaiting();
  }

  private deliverWaiting(): void {
    const { recoverSignals, blockSignals } = this;
    this.recoverSignals = [];
    this.blockSignals = [];
    if (recoverSignals.length > 0) {
      inBackground(`recovery of ${this.containerName}`, this.recover(recoverSignals));
    }
    if (blockSignals.length > 0) this.receiveSignal(blockSignals);
  }

  addStateHandler(state: ContainerState, handler: StateHandler): void {
    this.stateHandlerMap.set(state, [...this.getStateHandlers(state), handler]);
  }

  /** Without a handler, all of them. */
  removeStateHandler(state: ContainerState, handler?: StateHandler): void {
    const left = handler ? this.getStateHandlers(state).filter(one => one !== handler) : [];
    this.stateHandlerMap.set(state, left);
  }

  getStateHandlers(state: ContainerState): StateHandler[] {
    return this.stateHandlerMap.get(state) ?? [];
  }
}
