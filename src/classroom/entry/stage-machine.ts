import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { PcStageLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { cdnStats } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { ExitRoomType, IAPMToolPointName, IAPPStageEnum, IEntryEnum, type RoomType } from '../../vocabulary';
import { displayAwake } from '../rooms/display-awake';
import { isHomeAlone, lostClass } from './lost-class';

const Event = IAppGlobalEventEnumV2;

/** A second request to go to class must come later than this after the accepted one (ms). */
const GO_CLASS_INTERVAL = 5000;
const REENTER_DELAY = 200;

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

/** Runs a request that has passed the door; it checks and dispatches the room in the background. */
export interface Entry<Args> {
  execute(args: Args, context: StageContext): unknown;
}

export interface StageNeeds {
  goClassRoom: Entry<unknown[]>;
  exitRoom: Entry<ExitRoomRequest>;
  /** The student's class has ended by accident, and he isn't led back into it. */
  classLost(): void;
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

/** These sources leave the class themselves; the others close the room, and its closing comes here as one of these. */
const ANNOUNCED_EXITS: readonly ExitRoomType[] = [
  ExitRoomType.fromActionV1,
  ExitRoomType.fromActionV1Playback,
  ExitRoomType.fromWindowClose,
];

/** Keeps the stage that the client is at, and the one door through which a class is entered and left. */
export class AppBusinessManager {
  contextData: StageContext = {
    timer: {},
    goClassRoomOpt: [],
    lessonId: null,
    courseId: null,
    roomType: null,
  };
  private currentStage: IAPPStageEnum = IAPPStageEnum.NORMAL;

  constructor(private readonly neighbours: StageNeeds) {}

  bindEvent(): void {
    for (const event of TIMED_EVENTS) globalEventHub.on(event, () => this.passed(event));
    globalEventHub.on(Event.APP_REENTER_ROOM, request => {
      this.handleReEnterRoom(request).catch(reEntryFailed);
    });
  }

  initSubmodules(): void {
    for (const module of this.neighbours.submodules) module.init();
  }

  private passed(event: (typeof TIMED_EVENTS)[number]): void {
    const now = Date.now();
    this.contextData.timer[event] = { start: now, end: now };
    if (event === Event.APP_READY) this.neighbours.localLoadManager._initProtocol();
    if (event === Event.APP_CLASSENTER) this.reportWayToClass();
  }

  private reportWayToClass(): void {
    const duration = this._calcStageTime(Event.APP_BEFORE_CLASSENTER, Event.APP_CLASSENTER);
    if (duration && duration > 0) {
      apmTool._log2APMV2({ point: IAPMToolPointName.GO_CLASS_DURATION, duration });
    }
  }

  /** The caller learns nothing: an accepted and a refused request end alike. */
  async entryHandle(type: IEntryEnum, args: unknown, ignoreCheck = false): Promise<void> {
    if (type === IEntryEnum.GoClassRoomEntry) await this.goToClass(args as unknown[], ignoreCheck);
    else await this.leaveClass(args as ExitRoomRequest);
    PcStageLog.info('entryHandle done', type);
  }

  /** False when it comes too soon after the one before. */
  private async goToClass(args: unknown[], ignoreCheck = false): Promise<boolean> {
    if (!this._dispatchIntervalChecker(Event.APP_BEFORE_CLASSENTER, GO_CLASS_INTERVAL, ignoreCheck)) {
      PcStageLog.error('当前调用正在进行中,间隔低于5s，请稍后再尝试！！！');
      return false;
    }
    globalEventHub.emit(Event.APP_BEFORE_CLASSENTER);
    await this.neighbours.goClassRoom.execute(args, this.contextData);
    return true;
  }

  private async leaveClass(request: ExitRoomRequest): Promise<void> {
    if (ANNOUNCED_EXITS.includes(request.from)) globalEventHub.emit(Event.APP_BEFORE_CLASSEXIT);
    apmTool._log2APMV2({ point: IAPMToolPointName.CDN_RETRY_CACHE_STATS, ...cdnStats });
    await this.neighbours.exitRoom.execute(request, this.contextData);
  }

  stage(stage: IAPPStageEnum, context: Partial<StageContext> = {}): void {
    this.currentStage = stage;
    PcStageLog.info('当前阶段：', stage, context);
    this.updateContext(context);
    if (stage === IAPPStageEnum.APP_ENTER_ROOM) markRoom(context);
    if (stage === IAPPStageEnum.APP_INDEX_PAGE && context.from) {
      forgetRoom();
      globalEventHub.emit(Event.APP_CLASSEXIT);
    }
    globalEventHub.emit(Event.STAGE_CHANGED, this.currentStage);
  }

  /** Replaced, never edited: who holds the old record keeps the old values. */
  updateContext(data: Partial<StageContext>): void {
    this.contextData = { ...this.contextData, ...data };
  }

  /** Waits for the next change of stage only: any other stage uses the waiter up. */
  stageChange(stage: IAPPStageEnum, execute: (stage: IAPPStageEnum) => void): void {
    globalEventHub.once(Event.STAGE_CHANGED, changed => {
      if (changed === stage) execute(changed);
    });
  }

  /** After a crash: leaves the room, if it is still there, and enters it again as before. */
  async handleReEnterRoom(request: { doClose?: boolean }): Promise<void> {
    PcStageLog.info('APP_REENTER_ROOM', request);
    const enter = async () => {
      // A class that dies as soon as it opens would do so for ever.
      if (!(await this.goToClass(this.contextData.goClassRoomOpt))) this.neighbours.classLost();
    };
    if (!request.doClose) return enter();
    this.stageChange(IAPPStageEnum.APP_INDEX_PAGE, () => void enter().catch(reEntryFailed));
    await new Promise(resolve => setTimeout(resolve, REENTER_DELAY));
    await this.entryHandle(IEntryEnum.ExitRoomEntry, { from: ExitRoomType.fromActionDispatch });
  }

  /** True when the interval has passed since the event. A clock that was set back must not lock the student out. */
  _dispatchIntervalChecker(event: string, interval: number, ignore: boolean): boolean {
    const last = this.contextData.timer[event]?.start ?? 0;
    PcStageLog.info(event, '频率限制', `${interval}ms`, last);
    const elapsed = Date.now() - last;
    return ignore || elapsed > interval || elapsed < 0;
  }

  /**
   * For the next start of the client, when the browser takes the class along. The stage can't tell: it is the same for a
   * class that was refused, or whose window was closed from outside.
   */
  rememberClass(): void {
    if (displayAwake.isHeld) lostClass.remember(this.contextData.goClassRoomOpt);
  }

  async returnToLostClass(): Promise<void> {
    const request = lostClass.take();
    if (!request || !(await isHomeAlone())) return;
    PcStageLog.info('back to the class that was lost with the browser');
    await this.goToClass(request);
  }

  _calcStageTime(from: string, to: string): number | undefined {
    const { [from]: first, [to]: second } = this.contextData.timer;
    return first && second && second.start - first.end;
  }
}

const reEntryFailed = (error: unknown) => PcStageLog.info('handleReEnterRoom error', messageOf(error));

/** Reports name the lesson while the student is in class. */
function markRoom({ lessonId, courseId, roomType }: Partial<StageContext>): void {
  apmTool._syncCommonArgs({ lessonid: lessonId, courseid: courseId }, { roomType });
}

function forgetRoom(): void {
  apmTool._syncCommonArgs({ lessonid: '', courseid: '' }, { roomType: '' });
  appState.setState(STATE.ROOM.ROOM_TYPE, 0);
  appState.setState(STATE.ROOM.LESSON_ID, 0);
  appState.setState(STATE.ROOM.COURSE_ID, 0);
}
