import { inBackground } from '../base/log/background';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { ContainerSetupLog, ContainerSignalManagerLog } from '../base/log/logger';
import { createDeferred } from '../base/tools/deferred';
import { messageOf } from '../base/tools/failures';
import { handleRetryContainer, IDGenerator } from '../base/tools/tasks';
import { type DispatchCounters, signInstance } from '../monitoring/reports/reports';
import { apmTool } from '../monitoring/senders/apm';
import { containerProtocol } from '../network';
import { within } from '../shell/tools/time-limit';
import type { Page } from '../shell/types';
import {
  ContainerName,
  ContainerSignalType,
  ContainerSignalTypeText,
  Hooks,
  IAPMToolPointName,
  SignLogCode,
} from '../vocabulary';
import type { HookReport } from '../vocabulary/contracts/second-generation';
import type { Activity } from './activity';
import type { Container } from './container';
import type { ContainerConfig } from './container-config';
import { type DispatchHook, executeHook } from './container-helpers';
import type { ContainerRegister } from './container-register';
import { createCommandDelivery, createSignalDelivery, type Delivery } from './delivery';
import { ContainerTaskError } from './lent-view';
import type { ClassSignal, Consumption, SignalConsumeConfig } from './signals';

/** The rest of a batch waits no longer for a slow page. */
const SLOW_PAGE_LIMIT_MS = 2000;

export interface ContainerHooks {
  beforeSignalHandled?: DispatchHook;
  afterSignalHandled?: DispatchHook;
  /** A start or update has failed for the last time. */
  errorSignalHandled?: DispatchHook<ContainerTaskError>;
}

/** The differences between the home window, the live classroom and the AI classroom. */
export interface DispatcherOptions {
  /** How often a start or update that fails is tried again. */
  retries?: number;
  /** Restarts the course container before each retry, even if its page is still there. */
  restartsCourse?: boolean;
  /**
   * Opens an activity again when its page has died, with the student's answer in it. The course container is excluded:
   * when its page dies, the whole classroom is opened again.
   */
  reopensActivities?: boolean;
  /** Makes the counters of one class. */
  createCounters?: () => DispatchCounters;
}

const opensOrChanges = (type: ContainerSignalType | undefined) =>
  type === ContainerSignalType.Bootstrap || type === ContainerSignalType.Update;
const isCourse = (containerName: string | undefined) => containerName === ContainerName.courseContainer;
const typeText = (type: ContainerSignalType | undefined) => ContainerSignalTypeText[type ?? -1];
const describe = ({ signal, signalType, conf }: SignalConsumeConfig) =>
  `sig_no=${signal.sig_no} type=${typeText(signalType)} container=${conf?.containerName}`;

/** Turns classroom signals and its owner's commands into container operations, one after the other. */
export class ContainerDispatcher {
  private hooks: ContainerHooks = {};
  private register!: ContainerRegister;
  private counters: DispatchCounters | undefined;
  private readonly ids = new IDGenerator('consumeSignal_');
  private whenLastBatchSent: Promise<unknown> = Promise.resolve();
  private nextBatch = createDeferred();

  constructor(private readonly options: DispatcherOptions = {}) {}

  _bootstrap(register: ContainerRegister): void {
    this.register = register;
    this.counters = this.options.createCounters?.();
  }

  _start(): void {
    this.counters?.start();
    ContainerSetupLog.debug('dispatcher start');
  }

  /** The counters send their totals. */
  _stop(): void {
    this.counters?.stop();
  }

  _registerContainerHook(hooks: ContainerHooks): void {
    this.hooks = hooks;
  }

  /** Hands a page's report of a finished hook to all containers. Each ignores reports of other pages than its own. */
  _dispatchHookFinished(sender: Page, report: HookReport): void {
    for (const container of this.register.containerList) container.hookFinished(sender, report);
  }

  /** Tells all containers that a page has processed its recovered signals. Each ignores the pages of the others. */
  _dispatchRecoverFinished(sender: Page): void {
    for (const container of this.register.containerList) container.recoverFinished(sender);
  }

  // --- signals

  /**
   * Hands signals to their containers in order, batch after batch. A slow page delays the rest of its batch for at most
   * `SLOW_PAGE_LIMIT_MS`, and only until the next batch comes.
   */
  async _handleSignalDispatch(signals: ClassSignal[], _channel?: string): Promise<void> {
    const pendingSignals: Promise<void>[] = [];
    const whenEarlierSent = this.flushSignals();
    const nextBatch = createDeferred();
    this.nextBatch = nextBatch;
    this.whenLastBatchSent = (async () => {
      await whenEarlierSent;
      for (const signal of signals) {
        // A signal that fails must not hold up the later ones.
        const whenHandled = this.handleSignal(signal).catch(error =>
          ContainerSetupLog.error('dispatch error=', error),
        );
        pendingSignals.push(whenHandled);
        await Promise.race([within(whenHandled, SLOW_PAGE_LIMIT_MS), nextBatch.promise]);
      }
    })();
    await this.whenLastBatchSent;
    await Promise.all(pendingSignals);
  }

  /** Settles when all earlier signals are on their way to their containers, so that none overtakes what is done next. */
  flushSignals(): Promise<unknown> {
    this.nextBatch.resolve();
    return this.whenLastBatchSent;
  }

  private async handleSignal(signal: ClassSignal): Promise<void> {
    const request = { ...this.register.queryConfigBySignalNo(signal), consumeId: this.ids.getNewId() };
    const consumption = this.bindToActivity(request);
    if (!consumption) return logDroppedSignal('ContainerDispatcher', signal, 'no container has its number');
    const { activity, change } = consumption;
    const cancelToken = change ?? activity.cancelToken;
    const logFailure = (error: unknown) =>
      ContainerSetupLog.error(`dispatch ${describe(request)} error=`, error);
    let whenConsumed: Promise<void> | undefined;
    const consumeUnlessCancelled = () => {
      if (opensOrChanges(request.signalType) && cancelToken.cancelReason)
        activity.logDropped([signal], cancelToken.cancelReason);
      else whenConsumed = this.consumeSignal(consumption).catch(logFailure);
    };
    const mayGoOn = await executeHook(this.hooks.beforeSignalHandled, request, consumeUnlessCancelled).catch(
      error => {
        logFailure(error);
        activity.logDropped([signal], messageOf(error));
      },
    );
    if (!mayGoOn) {
      ContainerSetupLog.error(`dispatch before 发往容器信令（容器管理）: ${describe(request)} can not next`);
    }
    await whenConsumed;
  }

  /**
   * Chooses the activity at once, because another one may have begun when the request's package is there. A start begins a new
   * activity, and an update announces its change.
   */
  private bindToActivity(request: SignalConsumeConfig): Consumption | undefined {
    const { container, signalType } = request;
    if (!container) return undefined;
    const isStart = signalType === ContainerSignalType.Bootstrap;
    const activity = isStart ? this.beginActivity(request, container) : container.activity;
    const change = signalType === ContainerSignalType.Update ? activity.expectChange() : undefined;
    return { request, activity, change, retryCount: 0 };
  }

  private beginActivity(start: SignalConsumeConfig, container: Container): Activity {
    return container.begin({
      createRetries: activity => {
        const consumption = { request: start, activity, retryCount: 0 };
        return work => this.restore(consumption, work);
      },
      reopens: Boolean(this.options.reopensActivities) && !isCourse(container.containerName),
    });
  }

  private async consumeSignal(consumption: Consumption): Promise<void> {
    const { request } = consumption;
    ContainerSetupLog.info(`发往容器信令（容器管理）: ${describe(request)}`);
    const consumeResult = await this.consume(consumption, 'handleSignalConsume', async () => {
      this.trace(request.signal, SignLogCode.ContainerInitSign);
      await this.operate(consumption, createSignalDelivery(request)).finally(() =>
        this.trace(request.signal, SignLogCode.ContainerLoadSign),
      );
    });
    await executeHook(this.hooks.afterSignalHandled, { ...request, consumeResult });
    this.count({ ...request, consumeResult }, consumption.retryCount);
  }

  private trace(signal: Partial<ClassSignal>, step: SignLogCode): void {
    inBackground('signInstance.signLogUpload', signInstance.signLogUpload(signal, step));
  }

  // --- commands

  async _handleCommandDispatch(
    command: ContainerSignalType,
    { containerName, data = {} }: { containerName: string; data?: Record<string, unknown> },
  ): Promise<boolean> {
    const label = `发往容器命令（容器管理）:command=${typeText(command)} name=${containerName}`;
    ContainerSetupLog.info(label);
    const request = {
      container: this.register.queryContainerByName(containerName),
      conf: this.register.queryContainerRegisterConfig(containerName),
      consumeId: this.ids.getNewId(),
      commandData: data,
      command,
      signalType: command,
      signal: {},
    };
    const consumption = this.bindToActivity(request);
    const consumeResult = await this.consume(consumption, 'handleCommandConsume', activeConsumption => {
      ContainerSignalManagerLog.info('_dispatchCommandToContainer', JSON.stringify(data));
      return this.operate(activeConsumption, createCommandDelivery(request));
    });
    this.count({ ...request, consumeResult }, consumption?.retryCount);
    ContainerSetupLog.info(`${label} 单次调度完成！ consumeResult=${consumeResult}`);
    return consumeResult;
  }

  // --- both

  /** Resolves to whether the activity has carried out the request, after all retries. */
  private async consume(
    consumption: Consumption | undefined,
    label: string,
    send: (consumption: Consumption) => Promise<unknown>,
  ): Promise<boolean> {
    if (!consumption) {
      ContainerSetupLog.error(`${label} not match`);
      return false;
    }
    const { activity, request } = consumption;
    const { consumeId, signal, signalType } = request;
    const logPrefix = `${label} finally done! consumeId=${consumeId} type=${typeText(signalType)}`;
    try {
      await send(consumption);
      ContainerSetupLog.info(`${logPrefix} result=true`);
      return true;
    } catch (error) {
      activity.logDropped([signal], messageOf(error));
      ContainerSetupLog.error(`${logPrefix} error=${messageOf(error)}`);
      return false;
    }
  }

  /** Does what the kind of signal asks for; rejects when the page fails. */
  private async operate(consumption: Consumption, delivery: Delivery): Promise<unknown> {
    const { activity, change, request } = consumption;
    const withRetries = (work: () => Promise<Hooks>) => this.runWithRetries(consumption, work);
    switch (request.signalType) {
      case ContainerSignalType.Normal:
        ContainerSignalManagerLog.info('receiveSignal', JSON.stringify(delivery.signal));
        return activity.receiveSignal([delivery.signal]);
      case ContainerSignalType.Reset:
        return activity.reset();
      case ContainerSignalType.Close:
        return activity.close();
      case ContainerSignalType.Bootstrap:
        return activity.open(toStartParams(delivery.start), withRetries);
      case ContainerSignalType.Update:
        return activity.runChange(change!, () =>
          withRetries(() => activity.change(Hooks.UPDATE, delivery.update, toStartParams(delivery.start))),
        );
      default:
        throw new Error(`nobody knows signals of type ${request.signalType}`);
    }
  }

  /** Repeats `work` while the page fails and retries are left. */
  private async runWithRetries(consumption: Consumption, work: () => Promise<Hooks>): Promise<Hooks> {
    const { activity, change } = consumption;
    const { cancelToken } = activity;
    for (let attempt = work; ; ) {
      try {
        return await attempt();
      } catch (error) {
        // An activity that has ended is not retried. It can't end between this check and the next attempt, because there
        // is no `await` in between.
        if (!(error instanceof ContainerTaskError) || cancelToken.cancelReason) throw error;
        // The page stays, so the later change can begin.
        if (change?.cancelReason && !activity.needsPage) throw error;
        attempt = this.prepareNextAttempt(consumption, error) ?? work;
      }
    }
  }

  /** Returns the next attempt, or undefined to repeat the same work. Reports and throws the failure when none is left. */
  private prepareNextAttempt(consumption: Consumption, failure: ContainerTaskError) {
    const { name, task, message } = failure;
    const { activity, request } = consumption;
    if (consumption.retryCount >= (this.options.retries ?? 0)) {
      ContainerSetupLog.error(`handleConsumeError：name=${name},task=${task} 重试次数超过最大值，不再重试`);
      inBackground('errorSignalHandled', executeHook(this.hooks.errorSignalHandled, failure));
      throw failure;
    }
    ContainerSetupLog.info(`_handleContainerError ${request.consumeId}, ${message}`);
    const retryCount = ++consumption.retryCount;
    if (isCourse(name) && (this.options.restartsCourse || !activity.view))
      return () => this.restartCourse(activity, retryCount);
    return activity.needsPage ? () => activity.loadPage() : undefined;
  }

  private async restartCourse(activity: Activity, retryCount: number): Promise<Hooks> {
    const report = (retryResult: 0 | 1, text: string) => {
      ContainerSetupLog.error(`_handleContainerRetry: cocos retry rebuild${text}`);
      const point = IAPMToolPointName.CONTAINER_COCOS_RETRY;
      apmTool._log2APMV2({ point, retryCount, name: ContainerName.courseContainer, retryResult });
    };
    const whenRestarted = activity.loadPage();
    await whenRestarted.then(
      () => report(1, '成功'),
      error => report(0, `失败 ${messageOf(error)}`),
    );
    return whenRestarted;
  }

  private async restore(consumption: Consumption, work: () => Promise<Hooks>): Promise<Hooks> {
    const { activity, request } = consumption;
    const { view } = activity;
    const finishedHook = await this.runWithRetries(consumption, work);
    // The room's page puts each view in its place. So it must hear of a view that replaces one which it has placed.
    if (activity.view !== view)
      await executeHook(this.hooks.afterSignalHandled, { ...request, consumeResult: true });
    return finishedHook;
  }

  private count(
    { consumeId = '', consumeResult, signalType, conf }: SignalConsumeConfig,
    retryCount = 0,
  ): void {
    ContainerSetupLog.debug(
      retryCount > 0
        ? `_countDispatchTask: ${consumeId} retry_count=${retryCount} result=${consumeResult}`
        : `_countDispatchTask: ${consumeId} 发题直接成功 result=${consumeResult}`,
    );
    this.counters?.afterDispatch({ consumeResult, signalType: signalType ?? -1, conf }, { retryCount });
  }

  // --- permanent containers

  /** Starts the containers that stay for the whole lesson, all at once, and returns how each kind has fared. */
  async _initPermanentContainer(
    configs: ContainerConfig[],
    attempts = 3,
  ): Promise<{ sourceType: number; status: boolean }[]> {
    const statuses = new Map<number, boolean>();
    await Promise.all(
      configs.map(async ({ containerName, sourceType }) => {
        const container = this.register.queryContainerByName(containerName);
        if (!container) {
          ContainerSetupLog.error(`容器不存在: ${containerName}`);
          statuses.set(sourceType, false);
          return;
        }
        await handleRetryContainer(async bail => {
          const hasStarted = await this.startPermanent(container);
          statuses.set(sourceType, hasStarted);
          if (!this.register.hasRegistered(containerName)) bail('the class has ended');
          return hasStarted;
        }, attempts);
      }),
    );
    for (const [sourceType, status] of statuses) {
      this.countPermanentStart(
        configs.find(config => config.sourceType === sourceType),
        status,
      );
    }
    return [...statuses].map(([sourceType, status]) => ({ sourceType, status }));
  }

  private countPermanentStart(conf: ContainerConfig | undefined, consumeResult: boolean): void {
    const start = { signalType: ContainerSignalType.Bootstrap, signal: {}, consumeId: 'Bootstrap' };
    try {
      this.count({ ...start, conf, consumeResult });
    } catch (error) {
      ContainerSetupLog.error(`container.start markPoint error: ${messageOf(error)}`);
    }
  }

  private async startPermanent(container: Container): Promise<boolean> {
    const { sourceType, config } = container;
    const params = config.containerStartParams ?? {};
    try {
      const formattedParams = containerProtocol._containerParamsFormat(params, 'permanent');
      const hook = await container.start(toStartParams({ ...params, ...formattedParams }));
      ContainerSetupLog.debug('container.start onComplete!', sourceType, hook);
      return true;
    } catch (error) {
      ContainerSetupLog.error('container.start onError!', sourceType, error);
      return false;
    }
  }
}

/** A view starts with a size of 1 × 1. Whoever opened the container gives it its real size once the page is there. */
const toStartParams = (params: Record<string, unknown>) => ({ params, x: 0, y: 0, width: 1, height: 1 });
