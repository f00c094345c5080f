/** Hands each folder what it needs of those above it. Empty functions stand where a service is still to come. */
import { HandleAiCrash } from '../src/base/class-data/ai-crash';
import { inBackground } from '../src/base/log/background';
import { connectBase } from '../src/base/neighbours';
import { connectBridge } from '../src/bridge/main/neighbours';
import { v2ActionManager } from '../src/bridge/main/room/room-channels';
import { ipcInit, isolatedInit } from '../src/bridge/main/start';
import {
  AppBusinessManager,
  connectClassroom,
  EV2AppInit,
  exitRoomEntry,
  goClassRoomEntry,
  refuse,
  roomManager,
} from '../src/classroom';
import { classCourseware } from '../src/classroom/courseware/class-courseware';
import { lectureActionBus } from '../src/classroom/lecture/update-channel';
import { comingLessons } from '../src/courseware/coming-lessons';
import { theme } from '../src/courseware/lesson-themes';
import { createTempM3U8File } from '../src/courseware/offline/playable-playlist';
import { sourceManager } from '../src/courseware/source-manager';
import { connectDownloads } from '../src/downloads/neighbours';
import { connectHomeWindow, windowAdapter } from '../src/home';
import { beforeClassContainerManager, exerciseBusiness } from '../src/home/exercise';
import { handleLogin, handleLogout } from '../src/home/sign-in';
import { apmTool } from '../src/monitoring/senders/apm';
import { cdnRetryService, localLoadManager } from '../src/network';
import { realTimeClient, signalNotices } from '../src/signalling';
import { checkUpdate } from '../src/update';
import { containerManager, lectureManager, preload } from './class-services';
import type { SignInServices } from './core-listeners';
import { lectureDownloads, removeLessons, startOfflineLessons } from './offline-lessons';

export const appManager = new AppBusinessManager({
  goClassRoom: goClassRoomEntry,
  exitRoom: exitRoomEntry,
  classLost: () => refuse('lost'),
  submodules: [sourceManager, classCourseware],
  localLoadManager,
});

export const signInServices: SignInServices = {
  startPreDownload: () => comingLessons._bootstrap(),
  startRooms: () => roomManager._bootstrap(),
  returnToLostClass: () => inBackground('return to a lost class', appManager.returnToLostClass()),
};

connectBase({
  log2APMV2: point => apmTool._log2APMV2(point as Parameters<typeof apmTool._log2APMV2>[0]),
});

connectDownloads({ cdn: cdnRetryService });

connectHomeWindow({
  // Before the home page can call: its calls have somebody to answer them.
  startPageActions() {
    if (windowAdapter.bwManager) isolatedInit();
    else ipcInit();
    startOfflineLessons();
  },
  classroomReady: () => EV2AppInit.setup(),
  checkUpdate,
});

connectClassroom({
  checkUpdate,
  preDownload: (kind, ...lesson) => preload[kind]._goClassRoomOnlyPreload(...lesson),
  tellRoom: (event, data) => lectureActionBus.dispatchToRenderer({ event, data }),
  entryHandle: (...request) => appManager.entryHandle(...request),
  stage: (...change) => appManager.stage(...change),
  serveOlderPages: ipcInit,
  pageChannels: v2ActionManager,
  aiCrash: HandleAiCrash,
  resetThemes: () => theme._bootstrap(),
  realTimeClient,
});

connectBridge({
  preload,
  lectures: lectureManager,
  containers: containerManager,
  handleLogin,
  handleLogout,
  entryHandle: (entry, args) => inBackground('class entry', appManager.entryHandle(entry, args)),
  notices: signalNotices,
  lectureDownloads,
  removeOffLineLectureFiles: removeLessons,
  createTempM3U8File,
  exerciseBook: exerciseBusiness,
  homeContainers: beforeClassContainerManager,
});
