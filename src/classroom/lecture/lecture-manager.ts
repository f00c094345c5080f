import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { GoClassRoomLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { ILectureUpdateEventName, type LectureUpdateMessage, LocalDataKey, RoomType } from '../../vocabulary';
import type { PermanentStatus } from '../containers/class-containers';
import { activeRoom } from '../rooms/active-room';
import type { MainWindow } from '../rooms/main-window';
import type { LectureOptions } from './room-config';
import type { RoomLecture } from './room-lecture';

const { ROOM } = STATE;
const ROOM_STATES = [
  ROOM.GO_ROOM_OPTIONS,
  ROOM.ROOM_TYPE,
  ROOM.IS_SWITCH,
  ROOM.LESSON_ID,
  ROOM.COURSE_ID,
  ROOM.CRCL,
  ROOM.AI_MODEL_PATH,
  ROOM.LECTURE_INFO,
  ROOM.STREAM_ROOM_ID,
];

export interface LectureDependencies {
  mixLecture: RoomLecture;
  aiLecture: RoomLecture;
  whenPermanentInitDone(callback: (status: PermanentStatus) => void): void;
  tellRoomPage(message: LectureUpdateMessage): void;
}

/** Starts and stops what runs inside a class: as the room page asks, and at the latest when the class is left. */
export class LectureManager {
  private runningLecture: { lecture: RoomLecture; window: MainWindow } | undefined;
  /**
   * The kind of class in each window. When a page ends its class and begins it again, the room's type is already reset.
   */
  private readonly lectureByWindow = new WeakMap<MainWindow, RoomLecture>();

  constructor(private readonly dependencies: LectureDependencies) {}

  /** Returns true when it has started the services, undefined when they were running. Throws if one can't be started. */
  _lectureBootstrap(options: LectureOptions, window: MainWindow): true | undefined {
    // The services of a class stop when it is left. Those that start later would go on at home.
    if (window.currentWindow && activeRoom.hasLeft(window.currentWindow))
      throw new Error('the class has been left');
    if (this.runningLecture?.window === window) {
      GoClassRoomLog.info('LECTURE => RESTART');
      return undefined;
    }
    GoClassRoomLog.info('LECTURE => BOOTSTRAP', options);
    localData.set(LocalDataKey.D3D_TYPE, options.d3dType || 0);
    appState.setState(ROOM.GO_ROOM_OPTIONS, options);
    this.runningLecture?.lecture._close();
    const lecture = this.lectureByWindow.get(window) ?? this.chooseLecture();
    this.lectureByWindow.set(window, lecture);
    this.startServices(lecture, options, window);
    globalEventHub.once(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, this._lectureClose);
    return true;
  }

  private startServices(lecture: RoomLecture, options: LectureOptions, window: MainWindow): void {
    this.runningLecture = { lecture, window };
    try {
      lecture._bootstrap(options, window);
      GoClassRoomLog.info('room bootstrap success');
    } catch (error) {
      GoClassRoomLog.error('room bootstrap error', (error as Error).message);
      lecture._close();
      this.runningLecture = undefined;
      throw error;
    }
    this.onLecturePermanentInitDone(status => lecture._whenPermanentInitDone(status));
    this.onLecturePermanentInitDone(status => this.reportPermanentContainers(status));
  }

  private chooseLecture(): RoomLecture {
    const { mixLecture, aiLecture } = this.dependencies;
    return appState.getState(ROOM.ROOM_TYPE) === RoomType.MIX_ROOM_LIVE ? mixLecture : aiLecture;
  }

  /** The class counts as entered at once; its connection may follow later. */
  _lectureStart(options: LectureOptions): void {
    GoClassRoomLog.info('LECTURE => START', options);
    this.runningLecture?.lecture._start();
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_CLASSENTER);
  }

  /** A switch to another room keeps what the next room needs to know. */
  _lectureClose = (): void => {
    this.runningLecture?.lecture._close();
    GoClassRoomLog.info('LECTURE => CLOSE', appState.getState(ROOM.ROOM_TYPE));
    if (appState.getState(ROOM.IS_SWITCH)) return;
    this.runningLecture = undefined;
    appState.reset(ROOM_STATES, true);
  };

  /** Calls `handler` when the containers that stay for the whole class have started, or at once if they have. */
  onLecturePermanentInitDone(handler: (status: PermanentStatus) => void): void {
    this.dependencies.whenPermanentInitDone(handler);
  }

  private reportPermanentContainers(status: PermanentStatus): void {
    const failedTypes = Object.keys(status).filter(sourceType => !status[sourceType]);
    const statusText = JSON.stringify(status);
    GoClassRoomLog.info(
      failedTypes.length > 0
        ? `直播间容器初始化 存在失败容器： ${JSON.stringify(failedTypes)}, ${statusText}`
        : `直播间容器初始化结果 ${statusText}`,
    );
    this.dependencies.tellRoomPage({
      event: ILectureUpdateEventName.INIT_CONTAINER_SETUP,
      data: { status: failedTypes.length > 0 ? 1 : 0, data: status },
    });
  }
}
