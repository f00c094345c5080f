/** The services of a class, joined to each other. */
import { commonData } from '../base/class-data/common-data';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { runtimeConfig } from '../config';
import { bootstrapCommonParamsDefault, mergeFEApplicationParams } from '../containers';
import { sourceManager } from '../courseware/source-manager';
import { signalFilter, signalPlayerManager, socketManager } from '../signalling';
import { LocalDataKey } from '../vocabulary';
import { preload } from './ahead/class-preload';
import { ZozodAdContainerManager } from './containers/container-manager';
import { ContainerPeroid } from './containers/container-periods';
import type { ClassFacts } from './containers/registration';
import { classCourseware } from './courseware/class-courseware';
import { TidResourceDownload } from './courseware/resource-gate';
import { AISignalPlayer } from './lecture/ai-signal-player';
import { LectureManager } from './lecture/lecture-manager';
import { createAiRoomConfig, createMixRoomConfig, type LectureOptions } from './lecture/room-config';
import { type LectureServices, RoomLecture } from './lecture/room-lecture';
import { lectureActionBus } from './rooms/lecture-action-bus';

export { preload } from './ahead/class-preload';
export { ContainerPeroid } from './containers/container-periods';
export { appManager } from './entry/app-manager';
export { classroomV2 } from './entry/classroom-flow';
export { EV2AppInit } from './rooms/classroom-controller';
export type { MainWindow } from './rooms/main-window';
export { roomManager } from './rooms/offline-room';
export { connectClassroom } from './rooms/upcalls';

/** The room's options without the signature that opens the class's connection: courseware has no use for it. */
function readRoomOptions(): Record<string, unknown> {
  const { lcsConfig: _, ...options } = appState.getState(STATE.ROOM.GO_ROOM_OPTIONS);
  return options;
}

function readClassFacts(): ClassFacts {
  const session = {
    ...bootstrapCommonParamsDefault,
    courseId: commonData.getCourseId(),
    lessonId: commonData.getLessonId(),
    liveRoomId: commonData.getLiveRoomId(),
    pathInfo: commonData.getPathInfo() ?? '',
    pathMode: commonData.getPathMode() ?? '',
    policy: commonData.getPolicy() ?? '',
    isLowDevice: Boolean(commonData.getLowDevice()),
  };
  return {
    uid: appState.getState(STATE.USER.UID),
    appId: runtimeConfig.appId,
    appVersionCode: runtimeConfig.appVersionCode,
    appHost: runtimeConfig.appHost,
    place: (localData.get('BVconstSize') as ClassFacts['place'] | undefined) ?? { x: 0, y: 0 },
    common: mergeFEApplicationParams({}, readRoomOptions(), session),
  };
}

export const containerManager: ZozodAdContainerManager = new ZozodAdContainerManager({
  factsOfClass: readClassFacts,
  readStoredD3DForAI: () => localData.get(LocalDataKey.USE_D3D_AI),
  bus: lectureActionBus,
  makeGate: tellRoomPage => new TidResourceDownload(tellRoomPage, classCourseware),
  tellAIPlayer: error => aiSignalPlayer._handleErrorSignalHandle(error),
  periods: ContainerPeroid,
  dropExcludedSignals: signals => signalFilter._filterMsgIdByInteractId(signals),
});

const containersOf = (liveRoomId: unknown) => sourceManager.getNowRuntimeContainerConf(String(liveRoomId));

const aiSignalPlayer = new AISignalPlayer({
  containers: containerManager,
  listRoomContainers: () => containersOf(appState.getState(STATE.ROOM.GO_ROOM_OPTIONS).liveRoomId),
});

const services: LectureServices = {
  socket: socketManager,
  signals: signalPlayerManager,
  bus: {
    _bootstrap: (_, window) => lectureActionBus._bootstrap(window),
    _stop: () => lectureActionBus._stop(),
  },
  containers: containerManager,
};

const sourcesOf = (liveRoomId: unknown) => ({
  sourceConfig: sourceManager.getSourceTypePathCache(String(liveRoomId)),
  containerConfig: containersOf(liveRoomId),
});

/** A live class's page may leave out the ids of its lesson and room. They are then taken from the class's data. */
function createCompleteMixRoomConfig(options: LectureOptions) {
  const lessonId = options.lessonId || commonData.getLessonId();
  const liveRoomId = options.liveRoomId || commonData.getLiveRoomId();
  return createMixRoomConfig({ ...options, lessonId, liveRoomId }, sourcesOf(liveRoomId));
}

export const lectureManager = new LectureManager({
  mixLecture: new RoomLecture('mixRoom', services, createCompleteMixRoomConfig),
  aiLecture: new RoomLecture('aiRoom', { ...services, aiPlayer: aiSignalPlayer }, options =>
    createAiRoomConfig(options, sourcesOf(options.liveRoomId)),
  ),
  whenPermanentInitDone: callback => containerManager.whenPermanentInitDone(callback),
  tellRoomPage: message => lectureActionBus.dispatchToRenderer(message),
});

globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, () => {
  for (const classPreload of Object.values(preload)) classPreload._exitClassRoom();
});
