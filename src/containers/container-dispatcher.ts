import { sep } from 'node:path';
import { inBackground } from '../base/log/background';
import { ContainerSetupLog, ContainerSignalManagerLog } from '../base/log/logger';
import { handleRetryContainer, IDGenerator } from '../base/tools/tasks';
import { signInstance } from '../monitoring/reports/reports';
import { containerProtocol } from '../network';
import type { Page } from '../shell/types';
import { ContainerSignalType, ContainerSignalTypeText, type Hooks, SignLogCode } from '../vocabulary';
import type { Container, ContainerTaskError, HookReport } from './container';
import { type ContainerConfig, convertTask2signalType } from './container-config';
import { type DispatchHook, executeHook, getTracePoint } from './container-helpers';
import type { ContainerRegister } from './container-register';
import type { ClassSignal, SignalConsumeConfig } from './signals';

type Params = Record<string, unknown>;

export interface ContainerHooks {
  beforeSignalHandled?: DispatchHook;
  afterSignalHandled?: DispatchHook;
  errorSignalHandled?: DispatchHook;
}

/** How often a consumption has been tried again. */
export interface ConsumeRetry {
  consumeId: string;
  sig_no?: number | string;
  retryCount: number;
}

/** What one operation hands to its container, by the kind of operation. */
interface Delivery {
  signal: unknown;
  start: Params;
  update: Params;
}

/** Members of a signal's data that a starting page expects beside the signal's own. */
const LIFTED = [
  'tid',
  'interactId',
  'interactui',
  'artInfo',
  'desc',
  'artCategory',
  'liveRoomId',
  'startTimeStamp',
  'shareMap',
];

const typeText = (type: ContainerSignalType | undefined) => ContainerSignalTypeText[type ?? -1];
const describe = ({ signal, signalType, conf }: SignalConsumeConfig) =>
  `sig_no=${signal.sig_no} type=${typeText(signalType)} container=${conf?.containerName}`;

/**
 * Turns classroom signals and its owner's commands into container operations, one after the other. Home window and
 * classroom derive theirs and add retries and counting.
 */
export class ContainerDispatcher {
  protected _hooks: ContainerHooks = {};
  protected _register!: ContainerRegister;
  protected _retryopen = false;
  /** The latest consumption of each container. */
  protected readonly _currentConsumeMap = new Map<string, SignalConsumeConfig>();
  /** By consume id; for the retries of home window and classroom. */
  protected readonly _errorConsumeMap = new Map<string, ConsumeRetry>();
  /** Ends of the consumptions that are under way. */
  private readonly _consumeFlow = new Map<string, (result: boolean) => void>();
  private readonly ids = new IDGenerator('consumeSignal_');

  _bootstrap(register: ContainerRegister, ..._owner: unknown[]): void {
    this._register = register;
    this._retryopen = true;
  }

  _start(): void {
    ContainerSetupLog.debug('dispatcher start');
  }

  _stop(): void {
    this._currentConsumeMap.clear();
  }

  _registerContainerHook(hooks: ContainerHooks): void {
    this._hooks = hooks;
  }

  /** A page's report of a finished hook: each container knows its own page. */
  _dispatchHookFinished(sender: Page, report: HookReport): void {
    for (const container of this._register.containerList) container.hookFinished(sender, report);
  }

  // --- signals

  /** A signal that fails costs only itself. */
  async _handleSignalDispatch(signals: ClassSignal[], _channel?: string): Promise<void> {
    for (const signal of signals) {
      const config = this._register.queryConfigBySignalNo(signal);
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
    if (!(await this._handleBeforeSignalConsume(config))) {
      ContainerSetupLog.error(`dispatch before 发往容器信令（容器管理）: ${describe(config)} can not next`);
      return;
    }
    ContainerSetupLog.info(`发往容器信令（容器管理）: ${describe(config)}`);
    config.consumeResult = await this._handleSignalConsume(config);
    await this._handleAfterSignalConsume(config);
  }

  protected _handleBeforeSignalConsume(config: SignalConsumeConfig): Promise<boolean> {
    return executeHook(this._hooks.beforeSignalHandled, config);
  }

  protected async _handleAfterSignalConsume(config: SignalConsumeConfig): Promise<boolean> {
    const result = await executeHook(this._hooks.afterSignalHandled, config);
    this._countDispatchTask(config);
    return result;
  }

  protected _handleSignalConsumeError(failure: SignalConsumeConfig): Promise<boolean> {
    return executeHook(this._hooks.errorSignalHandled, failure);
  }

  protected _countDispatchTask(_config: SignalConsumeConfig): void {}

  protected _handleSignalConsume(config: SignalConsumeConfig): Promise<boolean> {
    return this.consume(config, 'handleSignalConsume', () => this._dispatchSignalToContainer(config));
  }

  /** Waits until somebody ends the consumption; a failure on the way ends it too. */
  private async consume(
    config: SignalConsumeConfig,
    label: string,
    dispatch: () => Promise<void>,
  ): Promise<boolean> {
    const { consumeId = '', container, conf, signalType } = config;
    if (!conf || (!container && signalType !== ContainerSignalType.Bootstrap)) {
      ContainerSetupLog.error(`${label} not match`);
      return false;
    }
    this._currentConsumeMap.set(conf.containerName, config);
    const done = `${label} finally done! consumeId=${consumeId} type=${typeText(signalType)}`;
    const result = await new Promise<boolean>(resolve => {
      this._consumeFlow.set(consumeId, resolve);
      dispatch().catch((error: Error) => {
        ContainerSetupLog.error(`${done} error=${error.message}`);
        resolve(false);
      });
    });
    this._consumeFlow.delete(consumeId);
    ContainerSetupLog.info(`${done} result=${result}`);
    return result;
  }

  protected _dispatchContainerResolve(consumeId: string, result: boolean): void {
    const end = this._consumeFlow.get(consumeId);
    if (end) end(result);
    else ContainerSetupLog.error(`handleSignalConsume: consumeId=${consumeId} resolver is not exist!`);
  }

  protected async _dispatchSignalToContainer(config: SignalConsumeConfig): Promise<void> {
    const { signal, conf } = config;
    this.trace(signal, SignLogCode.ContainerInitSign);
    const common = commonParams(signal, conf);
    const data = signal.data ?? {};
    const pageInfo = { ...signal, ...Object.fromEntries(LIFTED.map(name => [name, data[name]])) };
    await this.operate(config, {
      signal,
      start: { ...conf?.containerStartParams, ...pageInfo, ...common },
      update: { ...signal, ...common },
    });
    this.trace(signal, SignLogCode.ContainerLoadSign);
  }

  private trace(signal: Partial<ClassSignal>, step: SignLogCode): void {
    inBackground('signInstance.signLogUpload', signInstance.signLogUpload(signal, step));
  }

  // --- commands

  async _handleCommandDispatch(
    command: ContainerSignalType,
    { containerName, data = {} }: { containerName: string; data?: Params },
  ): Promise<boolean> {
    const label = `发往容器命令（容器管理）:command=${typeText(command)} name=${containerName}`;
    ContainerSetupLog.info(label);
    const config: SignalConsumeConfig = {
      container: this._register.queryContainerByName(containerName),
      conf: this._register.queryContainerRegisterConfig(containerName),
      consumeId: this.ids.getNewId(),
      commandData: data,
      command,
      signalType: command,
      signal: {},
    };
    const result = await this._handleCommandConsume(command, config);
    config.consumeResult = result;
    this._countDispatchTask(config);
    ContainerSetupLog.info(`${label} 单次调度完成！ consumeResult=${result}`);
    return result;
  }

  protected _handleCommandConsume(
    _command: ContainerSignalType,
    config: SignalConsumeConfig,
  ): Promise<boolean> {
    return this.consume(config, 'handleCommandConsume', () => this._dispatchCommandToContainer(config));
  }

  protected async _dispatchCommandToContainer(config: SignalConsumeConfig): Promise<void> {
    const { commandData: data = {}, conf } = config;
    ContainerSignalManagerLog.info('_dispatchCommandToContainer', JSON.stringify(data));
    const params = { ...data, ...containerProtocol._containerParamsFormat(data, 'command') };
    await this.operate(config, {
      signal: data,
      start: { ...conf?.containerStartParams, ...params },
      update: params,
    });
  }

  // --- containers

  /** Does to the container what the kind of signal asks for; a retry runs it again. */
  private async operate(config: SignalConsumeConfig, delivery: Delivery): Promise<void> {
    const { container, signalType, consumeId = '' } = config;
    switch (signalType) {
      case ContainerSignalType.Normal:
        ContainerSignalManagerLog.info('receiveSignal', JSON.stringify(delivery.signal));
        container?.receiveSignal([delivery.signal]);
        return this._dispatchContainerResolve(consumeId, true);
      case ContainerSignalType.Reset:
        return this.endWith(config, await container?.resetAsync());
      case ContainerSignalType.Close:
        return this.endWith(config, await container?.destroyAsync());
      case ContainerSignalType.Bootstrap:
        return this.endOrRetry(config, this._handleContainerStart(container, delivery.start));
      case ContainerSignalType.Update:
        return this.endOrRetry(config, container?.updateAsync({ params: delivery.update }));
      default:
        return this._dispatchContainerResolve(consumeId, false);
    }
  }

  private endWith({ signalType, consumeId = '' }: SignalConsumeConfig, hook: Hooks | undefined): void {
    if (hook && convertTask2signalType[hook] === signalType) this._dispatchContainerResolve(consumeId, true);
  }

  private async endOrRetry(config: SignalConsumeConfig, work: Promise<Hooks> | undefined): Promise<void> {
    try {
      this.endWith(config, await work);
    } catch (error) {
      this._handleContainerError(config.consumeId ?? '', error as ContainerTaskError);
    }
  }

  protected async _handleContainerStart(container: Container | undefined, params: Params): Promise<Hooks> {
    if (!container) throw new Error('container is not exist');
    return container.start({ params, x: 0, y: 0, width: 1, height: 1 });
  }

  /** Whoever replaces this has to end the consumption: the rest of its batch waits for it. */
  protected _handleContainerError(consumeId: string, error: ContainerTaskError): void {
    ContainerSetupLog.error(`_handleContainerError ${consumeId}, ${error.message}`);
    this._dispatchContainerResolve(consumeId, false);
  }

  /** Starts the containers that stay for the whole lesson, all at once, and answers how each kind has fared. */
  async _initPermanentContainer(
    configs: ContainerConfig[],
    attempts = 3,
  ): Promise<{ sourceType: number; status: boolean }[]> {
    const statuses = new Map<number, boolean>();
    await Promise.all(
      configs.map(async ({ containerName, sourceType }) => {
        const container = this._register.queryContainerByName(containerName);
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
      this._countDispatchTask({ ...start, conf, consumeResult });
    } catch (error) {
      ContainerSetupLog.error(`container.start markPoint error: ${(error as Error).message}`);
    }
  }

  private async startPermanent(container: Container): Promise<boolean> {
    const { sourceType, config } = container;
    const params = config.containerStartParams ?? {};
    try {
      const formatted = containerProtocol._containerParamsFormat(params, 'permanent');
      const hook = await this._handleContainerStart(container, { ...params, ...formatted });
      ContainerSetupLog.debug('container.start onComplete!', sourceType, hook);
      return true;
    } catch (error) {
      ContainerSetupLog.error('container.start onError!', sourceType, error);
      return false;
    }
  }
}

/** What every signal brings to its container beside itself. */
function commonParams(signal: Partial<ClassSignal>, conf: ContainerConfig | undefined): Params {
  const params = {
    rootPath: conf?.rootPath,
    sourceType: conf?.sourceType,
    internalProgramPath: `${conf?.rootPath}${sep}`,
    interactSourcePath: conf?.resourcePath,
    signoData: signal,
    interactId: signal.data?.interactId,
    tracePoint: getTracePoint(signal),
    resourceSplit: conf?.resourceSplit,
    isAIClass: conf?.isAIClass,
  };
  return containerProtocol._containerParamsFormat(params, 'signal');
}
