import { signalEvent } from '../../base/events/event-bus';
import { inBackground } from '../../base/log/background';
import { logDroppedSignal } from '../../base/log/dropped-signals';
import { ContainerManagerLog } from '../../base/log/logger';
import {
  AI_CONTAINER_RETRY_MAX,
  CONTAINER_RETRY_MAX,
  type ContainerConfig,
  ContainerDispatcher,
  ContainerRegister,
  type ContainerTaskError,
  type SignalConsumeConfig,
} from '../../containers';
import { isPermanent } from '../../courseware/source-rules';
import { countDispatchLog, signInstance } from '../../monitoring/reports/reports';
import type { Page } from '../../shell/types';
import { parseDeepData } from '../../signalling/frames';
import { RecentKeys } from '../../signalling/recent-keys';
import {
  type ClassSignal,
  CloseType,
  ContainerName,
  ContainerSignalType,
  ContainerSignalTypeText,
  type LectureRoomConfig,
  SignLogCode,
  SP_EVENT,
} from '../../vocabulary';
import type { HookReport } from '../../vocabulary/contracts/second-generation';
import type { ZozodAdHostWindowAdaptor } from './container-window';

const ROOM_VIEW_NAME = 'room';

/** By source type: whether the container that stays for the whole class has started. */
export type PermanentStatus = Record<string, boolean>;

/** Holds a question's signal until the package of the question is downloaded. */
export interface ResourceGate {
  /** Whether the signal may go on. */
  handleTid(signal: {
    signal: Partial<ClassSignal>;
    actionType: ContainerSignalType;
    container: { name: string; rootPath: string };
  }): Promise<boolean>;
  reTryTid(tid: number | string): Promise<boolean>;
}

export interface ClassContainersDependencies {
  hostWindow: ZozodAdHostWindowAdaptor;
  gate: ResourceGate;
  /** Tells listening pages before and after a container handles a signal. */
  periods: {
    beforeSignal(name: string, type: ContainerSignalType): void;
    afterSignal(name: string, type: ContainerSignalType): void;
  };
  /** Leaves out interactions that a replayed lesson goes without. */
  dropExcludedSignals(signals: ClassSignal[]): ClassSignal[];
  /** Called when a container has failed for good. */
  onFailure(error: ContainerTaskError): void;
}

/** The containers of one class, from its beginning to its end. */
export class ZozodAdContainerBiz {
  private readonly registry = new ContainerRegister();
  private readonly dispatcher: ContainerDispatcher;
  private readonly whenRegistered: Promise<void>;
  private resolvePermanent!: (status: PermanentStatus) => void;
  private readonly whenPermanentStarted = new Promise<PermanentStatus>(resolve => {
    this.resolvePermanent = resolve;
  });
  /** Functions that let held signals go on, by the `tid` of the missing package. The room's page may ask for it again. */
  private readonly heldCallbacks = new Map<string, (() => void)[]>();
  /** Signal numbers that no container has. Such signals come all the time, for pages, so each number is logged once. */
  private readonly unknownNumbers = new RecentKeys();
  /** The names of all containers that pages have closed, in order. */
  private readonly closedNames: string[] = [];
  private hasEnded = false;

  constructor(
    private readonly lecture: LectureRoomConfig,
    private readonly registrations: ContainerConfig[],
    private readonly dependencies: ClassContainersDependencies,
  ) {
    this.dispatcher = new ContainerDispatcher({
      retries: lecture.isAI ? AI_CONTAINER_RETRY_MAX : CONTAINER_RETRY_MAX,
      restartsCourse: !lecture.isAI,
      reopensActivities: true,
      createCounters: countDispatchLog,
    });
    this.dispatcher._bootstrap(this.registry);
    this.dispatcher._registerContainerHook({
      beforeSignalHandled: this.beforeSignal,
      afterSignalHandled: this.afterSignal,
      errorSignalHandled: error => dependencies.onFailure(error),
    });
    this.whenRegistered = this.registerAll();
    if (!lecture.isAI) signalEvent.on(SP_EVENT.SP_ON_MESSAGE, this.onSignals);
  }

  private async registerAll(): Promise<void> {
    if (this.registrations.length === 0) ContainerManagerLog.info('当前注册容器 列表为空！');
    try {
      await this.registry.registerContainerConfig(this.registrations);
    } catch (error) {
      ContainerManagerLog.error('_registerNowZozodAdContainer', (error as Error).message);
    }
  }

  /** Opens the containers that stay for the whole class. */
  async start(): Promise<void> {
    await this.whenRegistered;
    const permanentContainers = this.registrations.filter(({ sourceType }) => isPermanent(sourceType));
    ContainerManagerLog.info(
      '当前课程常驻容器：',
      permanentContainers.map(({ containerName }) => containerName).join(),
    );
    const results = await this.dispatcher._initPermanentContainer(permanentContainers);
    this.dispatcher._start();
    this.resolvePermanent(Object.fromEntries(results.map(({ sourceType, status }) => [sourceType, status])));
  }

  end(): void {
    this.hasEnded = true;
    signalEvent.off(SP_EVENT.SP_ON_MESSAGE, this.onSignals);
    this.dependencies.hostWindow.end();
    for (const container of this.registry.containerList) container.abandon('the class has ended');
    this.dispatcher._stop();
    this.registry.reset();
  }

  whenPermanentInitDone(callback: (status: PermanentStatus) => void): void {
    const notify = async () => {
      const status = await this.whenPermanentStarted;
      if (!this.hasEnded) callback(status);
    };
    inBackground('whenPermanentInitDone', notify());
  }

  hookFinished(sender: Page, report: HookReport): void {
    this.dispatcher._dispatchHookFinished(sender, report);
  }

  recoverFinished(sender: Page): void {
    this.dispatcher._dispatchRecoverFinished(sender);
  }

  // --- signals

  private readonly onSignals = (signals: ClassSignal[], channel: string): void =>
    inBackground('container signals', this.dispatch(signals, channel));

  /**
   * Waits for the permanent containers first, because a recorded lesson may begin to play before they are there. What a
   * page closes meanwhile stays closed: the student has jumped elsewhere.
   */
  private async dispatch(signals: ClassSignal[], channel: string): Promise<void> {
    const closedCount = this.closedNames.length;
    await this.whenPermanentStarted;
    const closedNames = this.closedNames.slice(closedCount);
    const containerSignals = this.selectOwnSignals(signals).filter(
      signal => !this.isForClosedContainer(closedNames, signal),
    );
    for (const signal of containerSignals) {
      inBackground('ro=2 error', signInstance.signLogUpload(signal, SignLogCode.CenterSign, channel));
    }
    const dueSignals = this.dependencies.dropExcludedSignals(containerSignals);
    await this.dispatcher._handleSignalDispatch(dueSignals, channel);
  }

  /** The signals that a container of this class answers to. Those from before the student came have `data` as text. */
  private selectOwnSignals(signals: ClassSignal[]): ClassSignal[] {
    const numbers = this.registry._registerSignalNo;
    const isOwn = ({ sig_no }: ClassSignal) => numbers.includes(Number(sig_no));
    for (const signal of signals) {
      if (isOwn(signal) || !this.unknownNumbers.add(Number(signal.sig_no))) continue;
      logDroppedSignal('ZozodAdContainerBiz', signal, 'no container has its number');
    }
    return signals
      .filter(isOwn)
      .map(signal => ({ ...(parseDeepData(signal) as ClassSignal), sig_no: Number(signal.sig_no) }));
  }

  private isForClosedContainer(closedNames: readonly string[], signal: ClassSignal): boolean {
    const name = this.registry.queryConfigBySignalNo(signal).conf?.containerName;
    if (!name || !closedNames.includes(name)) return false;
    logDroppedSignal('ZozodAdContainerBiz', signal, 'a page has closed its container meanwhile');
    return true;
  }

  private readonly beforeSignal = async (
    { conf, container, signal, signalType }: SignalConsumeConfig,
    next: () => void,
  ): Promise<void> => {
    if (!conf || signalType === undefined) return;
    const { containerName: name, rootPath } = conf;
    const detail = this.lecture.isLIVE ? `sig_id=${signal.sig_id}` : '';
    ContainerManagerLog.info('beforeSignalHandled', ContainerSignalTypeText[signalType], name, detail);
    const { Normal, Bootstrap, Update } = ContainerSignalType;
    const opensOrChanges = signalType === Bootstrap || signalType === Update;
    if (signalType !== Normal) this.dependencies.hostWindow.setShown(name, opensOrChanges);
    this.dependencies.periods.beforeSignal(name, signalType);
    const request = { signal, actionType: signalType, container: { name, rootPath } };
    const canPass = await this.dependencies.gate.handleTid(request);
    if (name === ContainerName.courseContainer && signalType === ContainerSignalType.Reset) this.showRoom();
    const tid = String(signal.data?.tid);
    if (canPass) {
      // Other signals also pass without the package, so they don't prove that it is there.
      if (opensOrChanges) this.releaseSignals(tid);
      return next();
    }
    // The signal can still go on, if the package comes at a second attempt.
    container?.activity.logDropped([signal], 'its package has not come');
    this.heldCallbacks.set(tid, [...(this.heldCallbacks.get(tid) ?? []), next]);
  };

  /** Lets the signals go on that were held for this package, in their order: an activity starts before it changes. */
  private releaseSignals(tid: string): void {
    const callbacks = this.heldCallbacks.get(tid) ?? [];
    this.heldCallbacks.delete(tid);
    for (const next of callbacks) next();
  }

  private readonly afterSignal = ({ conf, signalType, consumeResult }: SignalConsumeConfig): void => {
    if (!conf || signalType === undefined) return;
    this.dependencies.periods.afterSignal(conf.containerName, signalType);
    const kind = ContainerSignalTypeText[signalType];
    ContainerManagerLog.info('afterSignalHandled', kind, conf.containerName, consumeResult);
  };

  private showRoom(): void {
    this.dependencies.hostWindow.setTopBrowserView(ROOM_VIEW_NAME);
  }

  // --- what pages ask for

  /** Plays a signal for the AI classroom's page, which decides when a question opens and closes. */
  async play(signal: ClassSignal): Promise<void> {
    await this.whenPermanentStarted;
    await this.dispatcher._handleSignalDispatch(this.selectOwnSignals([signal]));
  }

  async closeSignalOf(signal: ClassSignal) {
    await this.whenRegistered;
    return this.registry.queryContainerCloseSignal(Number(signal.sig_no));
  }

  /** Fetches a package again. If it comes, the signals that were held back for it go on. */
  async retryPackage(tid: number | string): Promise<void> {
    if (await this.dependencies.gate.reTryTid(tid)) this.releaseSignals(String(tid));
  }

  /** Resets or ends a container for a page. The message of a rejection is sent to that page. */
  async close(name: string, type: CloseType): Promise<void> {
    this.closedNames.push(name);
    await this.dispatcher.flushSignals();
    const container = this.registry.queryContainerByName(name);
    if (!container) throw new Error('目标容器不存在');
    this.dependencies.hostWindow.setShown(name, false);
    this.showRoom();
    if (Number(type) === CloseType.RESET) await container.resetAsync();
    if (Number(type) === CloseType.DESTROY) await container.destroyAsync();
  }
}
