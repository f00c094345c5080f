import { globalEventHub } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { withinLimit } from '../../base/log/within-limit';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { goClassTrackingInstance, performanceInstance } from '../../monitoring/reports/reports';
import { doubleCloud, HttpServer, localLoadManager } from '../../network';
import { grayControl } from '../../settings/gray-control';
import {
  IAPPStageEnum,
  IAppGlobalEventEnumV2,
  IEntryEnum,
  IUpdateStatus,
  LocalDataKey,
  RoomType,
} from '../../vocabulary';
import { neighbours } from '../neighbours';
import { EV2AppInit } from '../rooms/classroom-controller';
import { goClassRoomV1 } from '../rooms/older-classroom';
import { roomManager } from '../rooms/room-manager';
import { mixRoomDataInit } from '../rooms/second-generation';
import { _isOpenD3D } from './native-video';
import { type Refusal, refuse } from './refusals';
import {
  chooseRoad,
  fromOpenClass,
  type GoClassRoomArgs,
  type RoomOptions,
  type RoomRequest,
  type RoomUrlArguments,
  readRequest,
} from './room-request';

/** No service keeps a student waiting before his class for longer (ms). */
const PATIENCE = 5000;
/** As performance reports tell it. */
const OLDER_GENERATION = 10;

/** Every request to enter a classroom passes here: it is checked, its room is opened, and the client takes note. */
export class GoClassRoomEntry {
  /** The class that the service is being asked about. */
  private awaited: string | undefined;
  /** What an update stood in the way of. */
  private postponed: GoClassRoomArgs | undefined;
  private hasSkippedUpdate = false;

  constructor() {
    globalEventHub.on(IAppGlobalEventEnumV2.APP_UPDATE, ({ type }) => {
      if (type === IUpdateStatus.IGNORE) this.goOn();
    });
  }

  /** Whoever skips an update on his way to class needs no second click. */
  private goOn(): void {
    const request = this.postponed;
    if (!request) return;
    this.hasSkippedUpdate = true;
    inBackground('class after an update', neighbours.entryHandle(IEntryEnum.GoClassRoomEntry, request, true));
  }

  /** Answers at once whether something was asked for. */
  execute(list: unknown): boolean {
    if (!Array.isArray(list) || list.length === 0) {
      GoClassRoomLog.error('goClassroomAction args empty!!!');
      return false;
    }
    GoClassRoomLog.info('goClassroomAction', list);
    this.postponed = undefined;
    inBackground('going to class', this.dispatchClassRoom(list));
    return true;
  }

  private async dispatchClassRoom(list: GoClassRoomArgs): Promise<void> {
    const isInClass = EV2AppInit.isOpen;
    const given = readRequest(list);
    localData.set(LocalDataKey.USE_D3D, _isOpenD3D() ? 1 : 0);
    const request = given && isInClass ? fromOpenClass(given) : given;
    const road = request && chooseRoad(request);
    if (!road) {
      // The class goes on.
      if (isInClass) return GoClassRoomLog.error('switchRoom error no arg: ', list);
      return refuse('request');
    }
    // Until the student is back at home.
    localLoadManager._stop();
    const { options, urlArguments } = request;
    const asked = road.isChecked ? (urlArguments.lessonId ?? JSON.stringify(options)) : undefined;
    if (asked && asked === this.awaited) return GoClassRoomLog.info('going there already', asked);
    this.awaited = asked;
    // Rooms of other kinds count the windows that are open.
    if (road.leadsTo !== 'classroom') await EV2AppInit.giveUp();
    else if (road.isChecked) EV2AppInit.prepare(options as RoomOptions);
    if (road.isChecked) {
      const refusal = await this.beforeCheck(list, request);
      // The student has chosen another class meanwhile.
      if (this.awaited !== asked) return;
      this.awaited = undefined;
      if (refusal) {
        await EV2AppInit.giveUp();
        return refuse(refusal);
      }
    }
    if (road.preDownload) {
      const started = neighbours.preDownload(road.preDownload, options as RoomOptions, urlArguments);
      inBackground('courseware ahead of class', started);
    }
    // The way back to the home page ends it, also for a room that does not open.
    performanceInstance.startDetection();
    this.open(request);
    const { lessonId, courseId } = urlArguments;
    const { roomType } = road;
    appState.setStates({
      [STATE.ROOM.ROOM_TYPE]: roomType,
      [STATE.ROOM.LESSON_ID]: lessonId,
      [STATE.ROOM.COURSE_ID]: courseId,
    });
    const context = { roomType, goClassRoomOpt: [...list], lessonId, courseId };
    neighbours.stage(IAPPStageEnum.APP_ENTER_ROOM, context);
  }

  /** Rules of the course's addresses, updates, then the lesson's switches. Only the first must not fail. */
  private async beforeCheck(
    list: GoClassRoomArgs,
    { options, urlArguments }: RoomRequest,
  ): Promise<Refusal | undefined> {
    const address = typeof options === 'string' ? options : options.enter;
    if (!URL.canParse(address ?? '')) return 'request';
    const asked = list.length === 1 ? ['', list[0]] : [...list];
    const hasRules = await withinLimit('课中双云', () => doubleCloud.getCourseRules(asked), false, PATIENCE);
    GoClassRoomLog.debug('goClassRoomEntry handle beforeCheck 课中双云规则检测结果: ', hasRules);
    if (!hasRules) return 'rules';
    if (await this.isUpdateInTheWay(urlArguments)) {
      this.postponed = list;
      return 'update';
    }
    await withinLimit('gray', () => grayControl.whenGoClass(urlArguments.lessonId), undefined, PATIENCE);
    return undefined;
  }

  private async isUpdateInTheWay(urlArguments: RoomUrlArguments): Promise<boolean> {
    if (this.hasSkippedUpdate) {
      this.hasSkippedUpdate = false;
      return false;
    }
    const event = { ...urlArguments, trigger: IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER };
    const none = { IS_UPDATE: 0 } as const;
    const update = await withinLimit('update', () => neighbours.checkUpdate(event), none, PATIENCE);
    return update.IS_UPDATE === 1;
  }

  private open({ options, isOffline, urlArguments }: RoomRequest): void {
    if (typeof options === 'string') {
      GoClassRoomLog.info('go2RoomV1');
      goClassRoomV1(options);
      appState.setState(STATE.ROOM.CRCL, OLDER_GENERATION);
    } else if (isOffline) {
      GoClassRoomLog.info('go2RoomV2Offline');
      const { url: enter, id, uid, bizLine } = options;
      roomManager._goOfflineRoom({ enter, id, uid, bizLine });
    } else {
      GoClassRoomLog.info('go2RoomV2Online', options, urlArguments);
      appState.setState(STATE.ROOM.IS_SWITCH, Boolean(options.switchRoom));
      if (options.switchRoom) inBackground('switch of rooms', EV2AppInit.switchRoom(options));
      else this.openClassroom(options, urlArguments);
    }
  }

  private openClassroom(options: RoomOptions, { courseId = '', lessonId = '', ai }: RoomUrlArguments): void {
    HttpServer.serverRestart();
    mixRoomDataInit();
    EV2AppInit.GoClassRoom(options);
    neighbours.resetThemes();
    const roomType = ai ? RoomType.AI : RoomType.MIX_ROOM;
    goClassTrackingInstance.startTracking({ courseId, lessonId, roomType });
  }
}

export const goClassRoomEntry = new GoClassRoomEntry();
