import { inBackground } from '../../base/log/background';
import { ContainerManagerLog } from '../../base/log/logger';
import type { ContainerTaskError } from '../../containers';
import { containerProtocol } from '../../network';
import type { Page, Unsubscribe } from '../../shell/types';
import {
  type ClassSignal,
  type CloseType,
  ContainerManagerIpcEvent,
  ILectureUpdateEventName,
  type LectureRoomConfig,
} from '../../vocabulary';
import type { HookReport } from '../../vocabulary/contracts/second-generation';
import type { LectureActionBus } from '../rooms/lecture-action-bus';
import type { MainWindow } from '../rooms/main-window';
import {
  type ClassContainersDependencies,
  type PermanentStatus,
  type ResourceGate,
  ZozodAdContainerBiz,
} from './class-containers';
import { shouldOpenD3D, ZozodAdHostWindowAdaptor } from './container-window';
import { type ClassFacts, createContainerConfigs } from './registration';

interface CloseRequest {
  cbKey: number;
  data: { name: string; type: CloseType };
}

export interface ContainerManagerDependencies
  extends Pick<ClassContainersDependencies, 'periods' | 'dropExcludedSignals'> {
  factsOfClass(): ClassFacts;
  readStoredD3DForAI(): unknown;
  bus: Pick<LectureActionBus, 'dispatchToRenderer' | 'listenRendererAction'>;
  makeGate(tellRoomPage: (status: unknown) => void): ResourceGate;
  /** Tells the player of an AI class, which informs its own page as well. */
  tellAIPlayer(error: ContainerTaskError): void;
}

/** Gives access to the containers of the running class. Outside a class its methods do nothing. */
export class ZozodAdContainerManager {
  private classContainers: ZozodAdContainerBiz | undefined;
  private gate: ResourceGate | undefined;
  private unsubscribe: Unsubscribe = () => {};

  constructor(private readonly dependencies: ContainerManagerDependencies) {}

  _bootstrap(config: LectureRoomConfig, window: MainWindow): void {
    this._stop();
    const openD3D = shouldOpenD3D(config, this.dependencies.readStoredD3DForAI);
    ContainerManagerLog.info(`container manager isAI=${config.isAI} openD3D=${openD3D}`);
    const hostWindow = new ZozodAdHostWindowAdaptor(window, openD3D);
    const registrations = createContainerConfigs(
      config.containerConfig,
      config,
      this.dependencies.factsOfClass(),
      hostWindow,
    );
    const { periods, dropExcludedSignals } = this.dependencies;
    const gate = this.connectGate();
    const onFailure = (error: ContainerTaskError) => this.reportFailure(error);
    const containerDependencies = { hostWindow, gate, periods, dropExcludedSignals, onFailure };
    this.classContainers = new ZozodAdContainerBiz(config, registrations, containerDependencies);
    this.unsubscribe();
    this.unsubscribe = window.onMainMessage((name, request: CloseRequest, { sourceID }) =>
      name === ContainerManagerIpcEvent.ENSURE_CLOSE
        ? this.closeOnRequest(request, window, sourceID)
        : undefined,
    );
    containerProtocol._bootstrap();
  }

  private connectGate(): ResourceGate {
    const { bus } = this.dependencies;
    const { SIGNAL_RESOURCE_INTERCEPT, RETRY_TID_RESOURCE_INTERCEPT } = ILectureUpdateEventName;
    const gate = this.dependencies.makeGate(status => {
      // A package may come, or fail, when its class has ended.
      if (this.gate === gate) bus.dispatchToRenderer({ event: SIGNAL_RESOURCE_INTERCEPT, data: status });
    });
    this.gate = gate;
    bus.listenRendererAction(({ event, data }) => {
      if (event !== RETRY_TID_RESOURCE_INTERCEPT || !this.classContainers) return;
      inBackground('retry of a package', this.classContainers.retryPackage((data as { tid: number }).tid));
    });
    return gate;
  }

  private reportFailure(error: ContainerTaskError): void {
    const { timeout, name, task, message, sourceType } = error;
    const data = { timeout, name, task, message, sourceType };
    this.dependencies.bus.dispatchToRenderer({ event: ILectureUpdateEventName.CONTAINER_TIMEOUT, data });
    this.dependencies.tellAIPlayer(error);
  }

  /** A page wants a container reset or gone, and waits for the answer. */
  private async closeOnRequest(
    { cbKey, data }: CloseRequest,
    window: MainWindow,
    viewId: number,
  ): Promise<void> {
    let errstr = '';
    try {
      if (!this.classContainers) throw new Error('目标容器不存在');
      await this.classContainers.close(data.name, data.type);
    } catch (error) {
      errstr = (error as Error).message;
      ContainerManagerLog.error('_handleIpcClose', errstr);
    }
    const answer = { cbKey, type: 'close', errno: errstr ? 1 : 0, errstr, data: '' };
    window.send2RenderProcess(ContainerManagerIpcEvent.RETURN, answer, { targetId: viewId });
  }

  _start(): void {
    if (this.classContainers) inBackground('permanent containers', this.classContainers.start());
  }

  /**
   * Ends the class's containers. The listener on the window stays until the next class, because pages that are about to
   * leave still ask to close containers, and wait for an answer.
   */
  _stop(): void {
    if (!this.classContainers) return;
    this.classContainers.end();
    this.classContainers = this.gate = undefined;
    containerProtocol._stop();
  }

  /** Calls `callback` once the containers that stay for the whole class have started. */
  whenPermanentInitDone(callback: (status: PermanentStatus) => void): void {
    this.classContainers?.whenPermanentInitDone(callback);
  }

  /** Takes a hook report of any page. A container ignores reports of pages other than its own. */
  _callHookFinished(sender: Page, report: HookReport): void {
    this.classContainers?.hookFinished(sender, report);
  }

  _callRecoverFinished(sender: Page): void {
    this.classContainers?.recoverFinished(sender);
  }

  /** What closes the activity that this signal opens; nothing when no container answers to the signal. */
  async _queryContainerInfo(signal: ClassSignal) {
    return this.classContainers?.closeSignalOf(signal);
  }

  /** Settles when the container has dealt with the signal, well or not. */
  async _handleAIAction(signal: ClassSignal): Promise<void> {
    await this.classContainers?.play(signal);
  }
}
