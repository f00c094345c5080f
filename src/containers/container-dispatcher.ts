import { inBackground } from '../base/log/background';
import { ContainerSetupLog, ContainerSignalManagerLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { handleRetryContainer, IDGenerator } from '../base/tools/tasks';
import { type DispatchCounters, signInstance } from '../monitoring/reports/reports';
import { containerProtocol } from '../network';
import type { Page } from '../shell/types';
import { ContainerSignalType, ContainerSignalTypeText, type Hooks, SignLogCode } from '../vocabulary';
import type { HookReport } from '../vocabulary/contracts/second-generation';
import { ConsumeRetries } from './consume-retries';
import type { Container, ContainerTaskError } from './container';
import { type ContainerConfig, convertTask2signalType } from './container-config';
import { type DispatchHook, executeHook } from './container-helpers';
import type { ContainerRegister } from './container-register';
import { commandDelivery, type Delivery, signalDelivery } from './delivery';
import type { ClassSignal, SignalConsumeConfig } from './signals';

export interface ContainerHooks {
  beforeSignalHandled?: DispatchHook;
  afterSignalHandled?: DispatchHook;
  /** A start or update has failed for the last time. */
  errorSignalHandled?: DispatchHook<ContainerTaskError>;
}

/** In what the home window, the live classroom and the AI classroom differ. */
export interface DispatcherOptions {
  /** How often a start or update that fails is tried again. */
  retries?: number;
  /** The course container starts anew before it is tried again. */
  restartsCourse?: boolean;
  /** Makes the counters of one class. */
  counters?: () => DispatchCounters;
}

const typeText = (type: ContainerSignalType | undefined) => ContainerSignalTypeText[type ?? -1];
const describe = ({ signal, signalType, conf }: SignalConsumeConfig) =>
  `sig_no=${signal.sig_no} type=${typeText(signalType)} container=${conf?.containerName}`;

/** Turns classroom signals and its owner's commands into container operations, one after the other. */
export class ContainerDispatcher {
  private hooks: ContainerHooks = {};
  private register!: ContainerRegister;
  private counters: DispatchCounters | undefined;
  private readonly retries: ConsumeRetries;
  private readonly ids = new IDGenerator('consumeSignal_');

  constructor(private readonly options: DispatcherOptions = {}) {
    this.retries = new ConsumeRetries(options);
  }

  _bootstrap(register: ContainerRegister): void {
    this.register = register;
    this.counters = this.options.counters?.();
  }

  _start(): void {
    this.counters?.start();
    ContainerSetupLog.debug('dispatcher start');
  }

  /** The counters send their totals. */
  _stop(): void {
    this.counters?.stop();
    this.retries.forgetAll();
  }

  /** What is under way to this container is not sent again. */
  forget(name: string): void {
    this.retries.forget(name);
  }

  _registerContainerHook(hooks: ContainerHooks): void {
    this.hooks = hooks;
  }

  /** A page's report of a finished hook: each container knows its own page. */
  _dispatchHookFinished(sender: Page, report: HookReport): void {
    for (const container of this.register.containerList) container.hookFinished(sender, report);
  }

  // --- signals

  /** A signal that fails costs only itself. */
  async _handleSignalDispatch(signals: ClassSignal[], _channel?: string): Promise<void> {
    for (const signal of signals) {
      const config = this.register.queryConfigBySignalNo(signal);
      if (!config.conf) continue;
      config.consumeId = this.ids.getNewId();
      try {
        await this.handleSignal(config);
      } catch (error) {
        ContainerSetupLog.error(`dispatch ${describe(config)} error=`, error);
      }
    }
  }

  private async handleSignal(config: SignalConsumeConfig): Promise<void> {
    const { Bootstrap, Close } = ContainerSignalType;
    if (config.signalType === Bootstrap || config.signalType === Close) config.container?.forgetSignals();
    if (!(await executeHook(this.hooks.beforeSignalHandled, config))) {
      ContainerSetupLog.error(`dispatch before 发往容器信令（容器管理）: ${describe(config)} can not next`);
      return;
    }
    ContainerSetupLog.info(`发往容器信令（容器管理）: ${describe(config)}`);
    config.consumeResult = await this.consume(config, 'handleSignalConsume', () => this.sendSignal(config));
    await executeHook(this.hooks.afterSignalHandled, config);
    this.count(config);
  }

  private async sendSignal(config: SignalConsumeConfig): Promise<boolean> {
    const { signal } = config;
    this.trace(signal, SignLogCode.ContainerInitSign);
    try {
      return await this.operate(config, signalDelivery(config));
    } finally {
      this.trace(signal, SignLogCode.ContainerLoadSign);
    }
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
    const config: SignalConsumeConfig = {
      container: this.register.queryContainerByName(containerName),
      conf: this.register.queryContainerRegisterConfig(containerName),
      consumeId: this.ids.getNewId(),
      commandData: data,
      command,
      signalType: command,
      signal: {},
    };
    const result = await this.consume(config, 'handleCommandConsume', async () => {
      ContainerSignalManagerLog.info('_dispatchCommandToContainer', JSON.stringify(data));
      return this.operate(config, commandDelivery(config));
    });
    config.consumeResult = result;
    this.count(config);
    ContainerSetupLog.info(`${label} 单次调度完成！ consumeResult=${result}`);
    return result;
  }

  // --- both

  /** Answers whether the container has done it, however many attempts that took. */
  private async consume(
    config: SignalConsumeConfig,
    label: string,
    send: () => Promise<boolean>,
  ): Promise<boolean> {
    const { consumeId, container, conf, signalType } = config;
    if (!conf || (!container && signalType !== ContainerSignalType.Bootstrap)) {
      ContainerSetupLog.error(`${label} not match`);
      return false;
    }
    const done = `${label} finally done! consumeId=${consumeId} type=${typeText(signalType)}`;
    try {
      const result = await this.retries.run(config, send, failure =>
        executeHook(this.hooks.errorSignalHandled, failure),
      );
      ContainerSetupLog.info(`${done} result=${result}`);
      return result;
    } catch (error) {
      ContainerSetupLog.error(`${done} error=${messageOf(error)}`);
      return false;
    }
  }

  /** Does to the container what the kind of signal asks for; rejects when the container fails. */
  private async operate(
    { container, signalType }: SignalConsumeConfig,
    delivery: Delivery,
  ): Promise<boolean> {
    const isDone = (hook: Hooks | undefined) =>
      hook !== undefined && convertTask2signalType[hook] === signalType;
    switch (signalType) {
      case ContainerSignalType.Normal:
        ContainerSignalManagerLog.info('receiveSignal', JSON.stringify(delivery.signal));
        container?.receiveSignal([delivery.signal]);
        return true;
      case ContainerSignalType.Reset:
        return isDone(await container?.resetAsync());
      case ContainerSignalType.Close:
        return isDone(await container?.destroyAsync());
      case ContainerSignalType.Bootstrap:
        return isDone(await startContainer(container, delivery.start));
      case ContainerSignalType.Update:
        return isDone(await container?.updateAsync({ params: delivery.update }));
      default:
        return false;
    }
  }

  private count(config: SignalConsumeConfig): void {
    const { consumeId = '', consumeResult, signalType, conf } = config;
    const retryCount = this.retries.take(consumeId);
    ContainerSetupLog.debug(
      retryCount > 0
        ? `_countDispatchTask: ${consumeId} retry_count=${retryCount} result=${consumeResult}`
        : `_countDispatchTask: ${consumeId} 发题直接成功 result=${consumeResult}`,
    );
    this.counters?.afterDispatch({ consumeResult, signalType: signalType ?? -1, conf }, { retryCount });
  }

  // --- permanent containers

  /** Starts the containers that stay for the whole lesson, all at once, and answers how each kind has fared. */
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
        await handleRetryContainer(async () => {
          const started = await this.startPermanent(container);
          statuses.set(sourceType, started);
          return started;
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
      const formatted = containerProtocol._containerParamsFormat(params, 'permanent');
      const hook = await startContainer(container, { ...params, ...formatted });
      ContainerSetupLog.debug('container.start onComplete!', sourceType, hook);
      return true;
    } catch (error) {
      ContainerSetupLog.error('container.start onError!', sourceType, error);
      return false;
    }
  }
}

async function startContainer(
  container: Container | undefined,
  params: Record<string, unknown>,
): Promise<Hooks> {
  if (!container) throw new Error('container is not exist');
  return container.start({ params, x: 0, y: 0, width: 1, height: 1 });
}
