import { join } from 'node:path';
import { ContainerManagerLog, ContainerSetupLog } from '../base/log/logger';
import { IDGenerator } from '../base/tools/tasks';
import { ContainerSignalType } from '../vocabulary';
import { Container } from './container';
import { CONTAINER_ID_PREFIX, type ContainerConfig, type SignalIndex } from './container-config';
import { parseContainerConfig } from './container-helpers';
import type { ClassSignal, SignalConsumeConfig } from './signals';

/** The container that gets a signal, and the operation that the signal causes there. */
interface Route {
  containerName: string;
  signalType: ContainerSignalType;
}

/** The containers of one window by name, and the signals that each of them answers to. */
export class ContainerRegister {
  readonly containerMap = new Map<string, Container>();
  readonly containerConfigMap = new Map<string, ContainerConfig>();
  private readonly routes = new Map<number, Route>();
  private readonly ids = new IDGenerator(CONTAINER_ID_PREFIX);

  get containerList(): Container[] {
    return [...this.containerMap.values()];
  }

  /** The registered signal numbers, each once, in the order of registration. */
  get _registerSignalNo(): number[] {
    return [...this.routes.keys()];
  }

  _bootstrap(..._owner: unknown[]): void {}
  _start(..._owner: unknown[]): void {}
  _stop(): void {}

  async registerContainerConfig(configs: ContainerConfig[]): Promise<void> {
    if (configs.length === 0) return;
    for (const config of configs) await this.register(config);
    ContainerManagerLog.info(`当前注册容器 信令号列表：${this._registerSignalNo.join(' / ')}`);
    ContainerManagerLog.info(`当前注册容器 列表：${[...this.containerConfigMap.keys()].join(' , ')}`);
  }

  private async register(config: ContainerConfig): Promise<void> {
    if (config.noSignalConfig) {
      this.containerConfigMap.set(config.containerName, { ...config });
    } else if (!(await this.parseSignalConfig(config))) {
      ContainerSetupLog.error('registerContainer error: no signal');
      return;
    } else {
      ContainerSetupLog.debug(`sourceType=${config.sourceType} check fe params`, config.containerStartParams);
    }
    this.createContainer(config);
  }

  /** Reads which signals the package answers to. */
  private async parseSignalConfig(config: ContainerConfig): Promise<boolean> {
    const path = join(config.rootPath, 'container-signal.json');
    const index = (await parseContainerConfig(path)) as SignalIndex | undefined;
    if (!index) {
      ContainerManagerLog.error(`registerContainer error: no signal config,  filepath=${path}`);
      return false;
    }
    try {
      this.registerSignals(config, index);
    } catch (error) {
      // The container is there all the same; no signal will reach it.
      ContainerManagerLog.error(`_registerSignalConfig: ${(error as Error).message}`);
    }
    return true;
  }

  private registerSignals(config: ContainerConfig, index: SignalIndex): void {
    const signalNo = index.signalNo.map(({ signo, type }) => ({ signo: Number(signo), type: Number(type) }));
    config.signalConfig = { ...index, signalNo };
    this.containerConfigMap.set(config.containerName, { ...config });
    for (const { signo, type } of signalNo) {
      if (this.routes.has(signo)) ContainerManagerLog.error(`_registerSignalConfig${signo}已经存在`);
      this.routes.set(signo, {
        containerName: config.containerName,
        signalType: type as ContainerSignalType,
      });
    }
  }

  createContainer(config: ContainerConfig): Container {
    ContainerSetupLog.info(`sourceType=${config.sourceType} createContainer name=${config.containerName}`);
    const container = new Container(this.ids.getNewId(), config);
    this.containerMap.set(config.containerName, container);
    return container;
  }

  hasRegistered(name: string): boolean {
    return this.containerConfigMap.has(name);
  }

  queryContainerByName(name: string): Container | undefined {
    return this.containerMap.get(name);
  }

  queryContainerRegisterConfig(name: string): ContainerConfig | undefined {
    return this.containerConfigMap.get(name);
  }

  queryConfigBySignalNo(signal: ClassSignal): SignalConsumeConfig {
    const route = this.routes.get(Number(signal.sig_no));
    if (!route) return { signal };
    return {
      container: this.containerMap.get(route.containerName),
      conf: this.containerConfigMap.get(route.containerName),
      signalType: route.signalType,
      signal,
    };
  }

  /** The signal that ends what the given signal has begun. Its number is 0 when the package has no such signal. */
  queryContainerCloseSignal(signalNumber: number) {
    const route = this.routes.get(Number(signalNumber));
    const conf = route && this.containerConfigMap.get(route.containerName);
    if (!conf) return undefined;
    const { containerName: name, signalType } = route;
    const closeSignalType =
      signalType === ContainerSignalType.Update ? ContainerSignalType.Reset : ContainerSignalType.Close;
    const closeSignal = conf.signalConfig?.signalNo.find(({ type }) => type === closeSignalType);
    return {
      name,
      sourceType: conf.sourceType,
      signalType,
      closeSignalNo: closeSignal?.signo ?? 0,
      closeSignalType,
    };
  }

  /** Registers a new container in place of the old one, which is not ended. */
  reBuildContainer(name: string): Container | undefined {
    const config = this.containerConfigMap.get(name);
    return config && this.createContainer(config);
  }

  unRegisterContainer(container: string | Container): boolean {
    const name = typeof container === 'string' ? container : container.containerName;
    this.containerConfigMap.delete(name);
    return this.containerMap.delete(name);
  }

  reset(): void {
    this.containerMap.clear();
    this.containerConfigMap.clear();
    this.routes.clear();
  }
}
