/** Passes each folder the functions of higher layers that it calls (`upcalls.ts`). */
import { inBackground } from '../src/base/log/background';
import { connectBase } from '../src/base/upcalls';
import { v2ActionManager } from '../src/bridge/main/room/room-channels';
import { ipcInit, isolatedInit } from '../src/bridge/main/start';
import { appManager, connectClassroom, EV2AppInit, roomManager } from '../src/classroom';
import { comingLessons } from '../src/courseware/coming-lessons';
import { ActionWindow } from '../src/devtools/action-test/action-window';
import { DebugWindow } from '../src/devtools/debug/debug-window';
import { connectDownloads } from '../src/downloads/upcalls';
import { startDownloadedLessons } from '../src/home/downloads-for-pages';
import { connectHomeWindow } from '../src/home/upcalls';
import { windowAdapter } from '../src/home/window-adapter';
import { apmTool } from '../src/monitoring/senders/apm';
import { cdnRetryService } from '../src/network';
import { isLessonEntry } from '../src/network/rights/lesson-names';
import { updateFlow } from '../src/update/flow';
import type { UpdateEvent } from '../src/vocabulary';
import type { SignInServices } from './core-listeners';

export const signInServices: SignInServices = {
  startPreDownload: () => comingLessons._bootstrap(),
  startRooms: () => roomManager._bootstrap(),
  returnToLostClass: () => inBackground('return to a lost class', appManager.returnToLostClass()),
};

connectBase({
  log2APMV2: point => apmTool._log2APMV2(point as Parameters<typeof apmTool._log2APMV2>[0]),
  isDroppedFirst: isLessonEntry,
});

connectDownloads({ cdn: cdnRetryService });

const checkUpdate = (event: UpdateEvent) => updateFlow.checkUpdate(event);
export const actionWindow = new ActionWindow(isolatedInit);
export const debugWindow = new DebugWindow(() => actionWindow.bootstrap());

connectHomeWindow({
  // Called before the home page is loaded, so that the page's calls are answered.
  startPageActions() {
    if (windowAdapter.bwManager) isolatedInit();
    else ipcInit();
    startDownloadedLessons();
  },
  registerDebugShortcut: () => debugWindow.bootstrap(),
  prepareClassroom: () => EV2AppInit.setup(),
  checkUpdate,
});

connectClassroom({ pageChannels: v2ActionManager, serveOlderPages: ipcInit, checkUpdate });
