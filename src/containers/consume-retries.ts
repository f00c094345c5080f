import { ContainerSetupLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { apmTool } from '../monitoring/senders/apm';
import { ContainerName, ContainerSignalType, Hooks, IAPMToolPointName } from '../vocabulary';
import { ContainerTaskError } from './container';
import { convertTask2signalType } from './container-config';
import type { SignalConsumeConfig } from './signals';

/** A page that doesn't even load has not begun either: a slow computer may need longer than it has for the first try. */
const signalOf = (task: Hooks) =>
  task === Hooks.LOAD ? ContainerSignalType.Bootstrap : convertTask2signalType[task];

export interface RetryRule {
  retries?: number;
  restartsCourse?: boolean;
}

/** Sends a signal or command again whose container has failed to start or to take an update. */
export class ConsumeRetries {
  /** The latest consumption of each container. */
  private readonly current = new Map<string, SignalConsumeConfig>();
  /** The latest start of each container, with all its tries. */
  private readonly starts = new Map<string, Promise<boolean>>();
  /** By consume id, until they are counted. */
  private readonly counts = new Map<string, number>();

  constructor(private readonly rule: RetryRule) {}

  /** Rejects with failures that are never tried again; `giveUp` hears of the last one of the others. */
  async run(
    config: SignalConsumeConfig,
    send: () => Promise<boolean>,
    giveUp: (failure: ContainerTaskError) => Promise<unknown>,
  ): Promise<boolean> {
    const { signalType, conf } = config;
    const name = conf?.containerName ?? '';
    if (signalType === ContainerSignalType.Update) {
      // There is nothing to change before the page has begun, however many tries that takes.
      const before = this.current.get(name);
      await this.starts.get(name);
      const now = this.current.get(name);
      if (now !== before && now?.signalType !== ContainerSignalType.Update) return false;
    }
    // A plain signal overtakes nothing: it waits until the page can hear it.
    if (signalType !== ContainerSignalType.Normal) this.current.set(name, config);
    const consumed = this.tryAgain(config, send, giveUp);
    if (signalType === ContainerSignalType.Bootstrap) {
      this.starts.set(
        name,
        consumed.catch(() => false),
      );
    }
    return consumed;
  }

  private async tryAgain(
    config: SignalConsumeConfig,
    send: () => Promise<boolean>,
    giveUp: (failure: ContainerTaskError) => Promise<unknown>,
  ): Promise<boolean> {
    for (;;) {
      try {
        return await send();
      } catch (error) {
        if (!this.isOfCurrent(config, error)) throw error;
        if (!(await this.prepareRetry(config, error, giveUp))) return false;
      }
    }
  }

  /** How often the consumption was sent again; forgotten with the answer. */
  take(consumeId: string): number {
    const count = this.counts.get(consumeId) ?? 0;
    this.counts.delete(consumeId);
    return count;
  }

  /** Its last signal is not sent again. */
  forget(name: string): void {
    this.current.delete(name);
  }

  forgetAll(): void {
    this.current.clear();
    this.starts.clear();
  }

  /** What a later signal has overtaken is not sent again, and neither are resets and ends. */
  private isOfCurrent(config: SignalConsumeConfig, error: unknown): error is ContainerTaskError {
    const { signalType } = config;
    const canRetry =
      signalType === ContainerSignalType.Bootstrap || signalType === ContainerSignalType.Update;
    return (
      canRetry &&
      error instanceof ContainerTaskError &&
      signalOf(error.task) === signalType &&
      this.current.get(error.name) === config
    );
  }

  private async prepareRetry(
    { consumeId = '', container }: SignalConsumeConfig,
    failure: ContainerTaskError,
    giveUp: (failure: ContainerTaskError) => Promise<unknown>,
  ): Promise<boolean> {
    const { name, task, message } = failure;
    const before = this.counts.get(consumeId) ?? 0;
    if (before >= (this.rule.retries ?? 0)) {
      ContainerSetupLog.error(`handleConsumeError：name=${name},task=${task} 重试次数超过最大值，不再重试`);
      await giveUp(failure);
      return false;
    }
    ContainerSetupLog.info(`_handleContainerError ${consumeId}, ${message}`);
    this.counts.set(consumeId, before + 1);
    if (this.rule.restartsCourse && name === ContainerName.courseContainer) {
      const retryResult = await this.restart(container);
      const point = IAPMToolPointName.CONTAINER_COCOS_RETRY;
      apmTool._log2APMV2({ point, retryCount: before + 1, name, retryResult });
    }
    return true;
  }

  private async restart(container: SignalConsumeConfig['container']): Promise<0 | 1> {
    try {
      await container?.restart();
      ContainerSetupLog.error('_handleContainerRetry: cocos retry rebuild成功');
      return 1;
    } catch (error) {
      ContainerSetupLog.error('_handleContainerRetry: cocos retry rebuild失败 ', messageOf(error));
      return 0;
    }
  }
}
