import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { PcStageLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { cdnStats } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { application } from '../../shell';
import { ExitRoomType, IAPMToolPointName, IAPPStageEnum, IEntryEnum, type RoomType } from '../../vocabulary';
import { activeRoom } from '../rooms/active-room';
import { displayAwake } from '../rooms/display-awake';
import { refuseEntry, showWaitNotice } from '../rooms/refusals';
import { isHomeAlone, lostClass } from './lost-class';

const Event = IAppGlobalEventEnumV2;

/** The least time between an accepted request to go to class and the next one. */
const GO_CLASS_INTERVAL_MS = 5000;

interface Moment {
  start: number;
  end: number;
}

/** What entries and pages share of the running class. */
export interface StageContext {
  /** When each main event was last announced. */
  timer: Record<string, Moment>;
  /** Arguments of the last request that reached a room. */
  goClassRoomOpt: unknown[];
  lessonId: string | null;
  courseId: string | null;
  roomType: RoomType | null;
  /** The entry that left the last class. */
  from?: string;
}

export interface ExitRoomRequest {
  from: ExitRoomType;
  options?: unknown;
}

/** The part of the stage machine that entries call. */
export interface Stages {
  entryHandle(type: IEntryEnum, args: unknown, ignoreCheck?: boolean): Promise<void>;
  stage(stage: IAPPStageEnum, context?: Partial<StageContext>): void;
}

/** Carries out an accepted request to enter or leave a room. The work goes on in the background. */
export interface Entry<Args> {
  execute(args: Args, stages: Stages): unknown;
}

export interface StageDependencies {
  goClassRoom: Entry<unknown[]> & { readonly isUnderway: boolean };
  exitRoom: Entry<ExitRoomRequest>;
  /** Courseware sources and downloads, started a moment after the shell is ready. */
  submodules: readonly { init(): void }[];
  localLoadManager: { _initProtocol(): void };
}

const TIMED_EVENTS = [
  Event.APP_STARTUP,
  Event.APP_INDEXED_LAUNCHED,
  Event.APP_LOGIN,
  Event.APP_BEFORE_CLASSENTER,
  Event.APP_CLASSENTER,
  Event.APP_BEFORE_CLASSEXIT,
  Event.APP_CLASSEXIT,
  Event.APP_READY,
] as const;

/** Keeps the stage that the client is at. Every request to enter or leave a class passes through it. */
export class AppBusinessManager implements Stages {
  contextData: StageContext = {
    timer: {},
    goClassRoomOpt: [],
    lessonId: null,
    courseId: null,
    roomType: null,
  };
  private currentStage: IAPPStageEnum = IAPPStageEnum.NORMAL;
  /** Timer of a request that came too soon. */
  private delayedRequestTimer: NodeJS.Timeout | undefined;

  constructor(private readonly dependencies: StageDependencies) {}

  bindEvent(): void {
    for (const event of TIMED_EVENTS) globalEventHub.on(event, () => this.onTimedEvent(event));
    globalEventHub.on(Event.APP_REENTER_ROOM, () => inBackground('class once more', this.enterAgain()));
    const leave = (from: ExitRoomType, options = {}) =>
      inBackground('leaving class', this.leaveClass({ from, options }));
    activeRoom.on('closing', room => {
      // Forgotten here as well, because not every room reports that it has been entered.
      lostClass.forget();
      leave(ExitRoomType.fromWindowClose, room);
    });
    activeRoom.on('lost', () => leave(ExitRoomType.fromWindowCrash));
  }

  initSubmodules(): void {
    for (const module of this.dependencies.submodules) module.init();
  }

  private onTimedEvent(event: (typeof TIMED_EVENTS)[number]): void {
    const now = Date.now();
    this.contextData.timer[event] = { start: now, end: now };
    if (event === Event.APP_READY) this.dependencies.localLoadManager._initProtocol();
    if (event === Event.APP_CLASSENTER) {
      lostClass.forget();
      this.reportWayToClass();
    }
  }

  private reportWayToClass(): void {
    const duration = this._calcStageTime(Event.APP_BEFORE_CLASSENTER, Event.APP_CLASSENTER);
    if (duration && duration > 0) {
      apmTool._log2APMV2({ point: IAPMToolPointName.GO_CLASS_DURATION, duration });
    }
  }

  /** Resolves alike for accepted and refused requests, so the caller doesn't learn which it was. */
  async entryHandle(type: IEntryEnum, args: unknown, ignoreCheck = false): Promise<void> {
    if (type === IEntryEnum.GoClassRoomEntry) {
      const list = args as unknown[];
      if (!(await this.goToClass(list, ignoreCheck))) this.delayRequest(list);
    } else await this.leaveClass(args as ExitRoomRequest);
    PcStageLog.info('entryHandle done', type);
  }

  /** False when it comes too soon after the one before, or when the client ends. */
  private async goToClass(args: unknown[], ignoreCheck = false): Promise<boolean> {
    if (application.isQuitting) return false;
    if (!this._dispatchIntervalChecker(Event.APP_BEFORE_CLASSENTER, GO_CLASS_INTERVAL_MS, ignoreCheck)) {
      PcStageLog.error('当前调用正在进行中,间隔低于5s，请稍后再尝试！！！');
      return false;
    }
    clearTimeout(this.delayedRequestTimer);
    globalEventHub.emit(Event.APP_BEFORE_CLASSENTER);
    await this.dependencies.goClassRoom.execute(args, this);
    return true;
  }

  /** Repeats a request that came too soon when the interval is over. The student or the room wouldn't repeat it. */
  private delayRequest(args: unknown[]): void {
    // The home page's requests name a window, those of rooms don't.
    const isAtHome = args.length > 1;
    const { current } = activeRoom;
    // The room is open already, so a request from home is the second half of a double click.
    const isRoomOpen = current?.isLeft === false;
    const isNeedless = this.dependencies.goClassRoom.isUnderway || (isAtHome && isRoomOpen);
    if (isNeedless || application.isQuitting) return;
    const lastStart = this.contextData.timer[Event.APP_BEFORE_CLASSENTER]?.start ?? 0;
    const delayMs = lastStart + GO_CLASS_INTERVAL_MS - Date.now();
    clearTimeout(this.delayedRequestTimer);
    this.delayedRequestTimer = setTimeout(() => {
      // A student who has left the room meanwhile doesn't go where its page wanted to.
      if (isAtHome || !current?.isLeft) inBackground('class after a moment', this.goToClass(args, true));
    }, delayMs);
    if (isAtHome) showWaitNotice(delayMs);
  }

  private async leaveClass(request: ExitRoomRequest): Promise<void> {
    apmTool._log2APMV2({ point: IAPMToolPointName.CDN_RETRY_CACHE_STATS, ...cdnStats });
    await this.dependencies.exitRoom.execute(request, this);
  }

  stage(stage: IAPPStageEnum, context: Partial<StageContext> = {}): void {
    this.currentStage = stage;
    PcStageLog.info('当前阶段：', stage, context);
    this.updateContext(context);
    if (stage === IAPPStageEnum.APP_ENTER_ROOM) addRoomToReports(context);
    if (stage === IAPPStageEnum.APP_INDEX_PAGE && context.from) {
      forgetRoom();
      globalEventHub.emit(Event.APP_CLASSEXIT);
    }
    globalEventHub.emit(Event.STAGE_CHANGED, this.currentStage);
  }

  /** Makes a new record: code that holds the old one keeps its values. */
  updateContext(data: Partial<StageContext>): void {
    this.contextData = { ...this.contextData, ...data };
  }

  /** After a crash: the same class once more, unless it has died right after it was opened. */
  private async enterAgain(): Promise<void> {
    if (await this.goToClass(this.contextData.goClassRoomOpt)) return;
    await activeRoom.leave();
    refuseEntry('lost');
  }

  /** True when the interval has passed since the event. A clock that was set back must not lock the student out. */
  _dispatchIntervalChecker(event: string, intervalMs: number, ignore: boolean): boolean {
    const lastStart = this.contextData.timer[event]?.start ?? 0;
    PcStageLog.info(event, '频率限制', `${intervalMs}ms`, lastStart);
    const elapsedMs = Date.now() - lastStart;
    return ignore || elapsedMs > intervalMs || elapsedMs < 0;
  }

  /**
   * Remembers the open class for the next start of the client, because the browser is dying. `displayAwake` tells
   * whether there is one. `activeRoom` can't: a dying browser loses the room's pages first, so the room is being left
   * by then, to be entered again.
   */
  rememberClass(): void {
    if (displayAwake.isOn) lostClass.remember(this.contextData.goClassRoomOpt);
  }

  async returnToLostClass(): Promise<void> {
    const request = lostClass.read();
    if (!request || !(await isHomeAlone())) return;
    PcStageLog.info('back to the class that was lost with the browser');
    await this.goToClass(request);
  }

  _calcStageTime(from: string, to: string): number | undefined {
    const { [from]: fromMoment, [to]: toMoment } = this.contextData.timer;
    return fromMoment && toMoment && toMoment.start - fromMoment.end;
  }
}

/** Reports name the lesson while the student is in class. */
function addRoomToReports({ lessonId, courseId, roomType }: Partial<StageContext>): void {
  apmTool._syncCommonArgs({ lessonid: lessonId, courseid: courseId }, { roomType });
}

function forgetRoom(): void {
  apmTool._syncCommonArgs({ lessonid: '', courseid: '' }, { roomType: '' });
  appState.setState(STATE.ROOM.ROOM_TYPE, 0);
  appState.setState(STATE.ROOM.LESSON_ID, 0);
  appState.setState(STATE.ROOM.COURSE_ID, 0);
}
