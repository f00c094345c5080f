import { globalEventHub } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { withinLimit } from '../../base/log/within-limit';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { bandwidth } from '../../downloads/bandwidth';
import { heavyWork } from '../../downloads/heavy-work';
import { goClassTrackingInstance, performanceInstance } from '../../monitoring/reports/reports';
import { doubleCloud, HttpServer, localLoadManager } from '../../network';
import { grayControl } from '../../settings/gray-control';
import { application } from '../../shell';
import {
  IAPPStageEnum,
  IAppGlobalEventEnumV2,
  IEntryEnum,
  IUpdateStatus,
  LocalDataKey,
  RoomType,
} from '../../vocabulary';
import { preload } from '../ahead/class-preload';
import { activeRoom } from '../rooms/active-room';
import { EV2AppInit } from '../rooms/classroom-controller';
import { showHome } from '../rooms/home-return';
import { SPLASH_AFTER_MS } from '../rooms/launch-splash';
import { roomManager } from '../rooms/offline-room';
import { goClassRoomV1 } from '../rooms/older-classroom';
import { type Refusal, refuseEntry, showWaitNotice } from '../rooms/refusals';
import {
  chooseRoad,
  type GoClassRoomArgs,
  hasValidAddress,
  type Road,
  type RoomOptions,
  type RoomRequest,
  type RoomUrlArguments,
  readRequest,
} from '../rooms/room-request';
import { upcalls } from '../rooms/upcalls';
import { _isOpenD3D } from './native-video';
import type { Stages } from './stage-machine';

/** What each request to the service may take before a class. */
const ANSWER_LIMIT_MS = 5000;
/** The start of the worker blocks the client for a moment, so requests to the service are sent first. */
const WORKER_DELAY_MS = 50;
/** The older classroom's generation in performance reports. */
const OLDER_GENERATION = 10;

/** Carries out requests to enter a room: leaves the open room, checks the request, opens the new one. */
export class GoClassRoomEntry {
  /** The last request, until its room is open. A new object each time, because the same room may be requested again. */
  private pendingRequest: { roomKey: string } | undefined;
  /** Enters the class before which an update was offered. Called if the student skips the update. */
  private enterWithoutUpdate: (() => Promise<void>) | undefined;
  private hasSkippedUpdate = false;

  constructor() {
    globalEventHub.on(IAppGlobalEventEnumV2.APP_UPDATE, ({ type }) => {
      if (type !== IUpdateStatus.IGNORE || !this.enterWithoutUpdate) return;
      this.hasSkippedUpdate = true;
      inBackground('class after an update', this.enterWithoutUpdate());
    });
  }

  get isUnderway(): boolean {
    return this.pendingRequest !== undefined;
  }

  /** Returns at once, with false if the request is empty. */
  execute(list: unknown, stages: Stages): boolean {
    if (!Array.isArray(list) || list.length === 0) {
      GoClassRoomLog.error('goClassroomAction args empty!!!');
      return false;
    }
    GoClassRoomLog.info('goClassroomAction', list);
    this.enterWithoutUpdate = undefined;
    inBackground('going to class', this.dispatchClassRoom(list, stages));
    return true;
  }

  private async dispatchClassRoom(list: GoClassRoomArgs, stages: Stages): Promise<void> {
    const request = readRequest(list);
    localData.set(LocalDataKey.USE_D3D, _isOpenD3D() ? 1 : 0);
    if (activeRoom.isOpen && !(request && hasValidAddress(request))) {
      // The class goes on.
      return GoClassRoomLog.error('switchRoom error no arg: ', list);
    }
    if (!request) return refuseEntry('request');
    const roomKey = request.urlArguments.lessonId ?? JSON.stringify(request.options);
    if (roomKey === this.pendingRequest?.roomKey) return GoClassRoomLog.info('going there already', roomKey);
    const pendingRequest = { roomKey };
    this.pendingRequest = pendingRequest;
    try {
      await this.enterRoom(list, request, stages);
    } catch (error) {
      GoClassRoomLog.error('进教室异常', error);
      if (!activeRoom.isOpen) refuseEntry('window');
    } finally {
      if (this.pendingRequest === pendingRequest) this.pendingRequest = undefined;
    }
  }

  private async enterRoom(list: GoClassRoomArgs, request: RoomRequest, stages: Stages): Promise<void> {
    const { pendingRequest } = this;
    // The student has chosen another room meanwhile, has turned back, or ends the client.
    const isCancelled = () => this.pendingRequest !== pendingRequest || application.isQuitting;
    const road = chooseRoad(request);
    await this.leaveOpenRoom(request, road);
    if (isCancelled()) return;
    // No modules are fetched ahead until the student is back at home. The end of the last room has allowed them again.
    localLoadManager._stop();
    // A downloaded lesson needs no network.
    if (request.isOffline) bandwidth.release();
    else {
      bandwidth.reserve();
      // The worker downloads and checks courseware. That is the first thing that the class's page asks for.
      setTimeout(() => heavyWork.prepare(), WORKER_DELAY_MS);
    }
    const refusal = road.needsEntryCheck ? await this.beforeCheck(list, request) : undefined;
    // A student who has turned back is at home, where the rules of a course don't apply.
    if (!this.isUnderway && !activeRoom.isOpen) doubleCloud.removeCourseRules();
    if (isCancelled()) return;
    if (refusal) {
      if (refusal === 'update') {
        this.enterWithoutUpdate = () => stages.entryHandle(IEntryEnum.GoClassRoomEntry, list, true);
      }
      doubleCloud.removeCourseRules();
      await EV2AppInit.closePreparedWindow();
      return refuseEntry(refusal);
    }
    this.open(request, road);
    const { roomType } = road;
    const { lessonId, courseId } = request.urlArguments;
    appState.setStates({
      // While a student is in a room, no update is offered.
      [STATE.ROOM.ROOM_TYPE]: activeRoom.isOpen ? roomType : 0,
      [STATE.ROOM.LESSON_ID]: lessonId,
      [STATE.ROOM.COURSE_ID]: courseId,
    });
    const context = { roomType, goClassRoomOpt: [...list], lessonId, courseId };
    stages.stage(IAPPStageEnum.APP_ENTER_ROOM, context);
  }

  /** Leaves the open room, because the student can be in one only, and prepares the next classroom's window. */
  private async leaveOpenRoom({ options }: RoomRequest, { leadsTo, needsEntryCheck }: Road): Promise<void> {
    const isClassroom = leadsTo === 'classroom' && typeof options !== 'string';
    // A window that was prepared for another room may have the wrong host object, or not be needed at all.
    await EV2AppInit.closePreparedWindow();
    if (!activeRoom.isOpen) {
      if (isClassroom && needsEntryCheck) EV2AppInit.prepareWindow(options);
      return;
    }
    // With this set, the end of the old class keeps the state that the next room needs.
    appState.setState(STATE.ROOM.IS_SWITCH, true);
    try {
      await (isClassroom ? EV2AppInit.switchRoom(options, () => this.turnBack()) : activeRoom.leave());
    } finally {
      appState.setState(STATE.ROOM.IS_SWITCH, false);
    }
    // Announced again, because the old class has ended only after the first announcement.
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER);
  }

  /** The student has closed the next class's window before the class was there. */
  private turnBack(): void {
    this.pendingRequest = undefined;
    showHome();
  }

  /**
   * Fetches the course's request-domain rules, then checks for an update and fetches the lesson's gray switches. Resolves
   * to the reason if the student can't enter. Of the three requests only the first must succeed.
   */
  private async beforeCheck(list: GoClassRoomArgs, request: RoomRequest): Promise<Refusal | undefined> {
    if (!hasValidAddress(request)) return 'request';
    const { urlArguments } = request;
    const ruleArguments = list.length === 1 ? ['', list[0]] : [...list];
    // The service is asked twice, one after the other.
    const waitNoticeTimer = setTimeout(
      () => this.isUnderway && showWaitNotice(2 * ANSWER_LIMIT_MS),
      SPLASH_AFTER_MS,
    );
    try {
      const hasRules = await withinLimit(
        '课中双云',
        () => doubleCloud.getCourseRules(ruleArguments),
        false,
        ANSWER_LIMIT_MS,
      );
      GoClassRoomLog.debug('goClassRoomEntry handle beforeCheck 课中双云规则检测结果: ', hasRules);
      if (!hasRules) return 'rules';
      const { lessonId } = urlArguments;
      const fetchingSwitches = withinLimit(
        'gray',
        () => grayControl.whenGoClass(lessonId),
        undefined,
        ANSWER_LIMIT_MS,
      );
      if (await this.isUpdateInTheWay(urlArguments)) return 'update';
      await fetchingSwitches;
      return undefined;
    } finally {
      clearTimeout(waitNoticeTimer);
    }
  }

  private async isUpdateInTheWay(urlArguments: RoomUrlArguments): Promise<boolean> {
    if (this.hasSkippedUpdate) {
      this.hasSkippedUpdate = false;
      return false;
    }
    const event = { ...urlArguments, trigger: IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER };
    const noUpdate = { IS_UPDATE: 0 } as const;
    const update = await withinLimit('update', () => upcalls.checkUpdate(event), noUpdate, ANSWER_LIMIT_MS);
    return update.IS_UPDATE === 1;
  }

  private open({ options, urlArguments }: RoomRequest, { leadsTo, preDownload }: Road): void {
    // The detection ends on the way back home, also when the room does not open.
    performanceInstance.startDetection();
    if (typeof options === 'string') {
      GoClassRoomLog.info('go2RoomV1');
      goClassRoomV1(options);
      appState.setState(STATE.ROOM.CRCL, OLDER_GENERATION);
    } else if (leadsTo === 'offline room') {
      GoClassRoomLog.info('go2RoomV2Offline');
      const { url: enter, id, uid, bizLine } = options;
      roomManager._goOfflineRoom({ enter, id, uid, bizLine });
    } else {
      GoClassRoomLog.info('go2RoomV2Online', options, urlArguments);
      if (preDownload) {
        const preDownloadStart = preload[preDownload]._goClassRoomOnlyPreload(options, urlArguments);
        inBackground('courseware ahead of class', preDownloadStart);
      }
      this.openClassroom(options, urlArguments);
    }
  }

  private openClassroom(options: RoomOptions, { courseId = '', lessonId = '', ai }: RoomUrlArguments): void {
    HttpServer.serverRestart();
    EV2AppInit.GoClassRoom(options);
    const roomType = ai ? RoomType.AI : RoomType.MIX_ROOM;
    goClassTrackingInstance.startTracking({ courseId, lessonId, roomType });
  }
}

export const goClassRoomEntry = new GoClassRoomEntry();
