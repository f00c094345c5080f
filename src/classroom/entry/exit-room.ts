import { globalEventHub } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { windowAdapter } from '../../home';
import { performanceInstance } from '../../monitoring/reports/reports';
import { doubleCloud } from '../../network';
import { within } from '../../shell/tools/time-limit';
import type { Window } from '../../shell/types';
import {
  ExitRoomCloseType,
  type ExitRoomType,
  IAPPStageEnum,
  IAppGlobalEventEnumV2,
  IEntryEnum,
} from '../../vocabulary';
import { neighbours } from '../neighbours';
import { uploadClassLog } from '../rooms/class-log';
import { EV2AppInit } from '../rooms/classroom-controller';
import { findWindow } from '../rooms/find-window';
import { showHome } from '../rooms/home-return';
import type { MainWindow } from '../rooms/main-window';
import { roomManager } from '../rooms/room-manager';
import type { ExitRoomRequest } from './stage-machine';

/** Nobody who leaves waits longer for his home page to come up (ms). */
const HOME_LIMIT = 1000;

interface PageExit {
  /** The ids of the page that asks. */
  config: unknown;
  v2MainWindow: MainWindow | null;
}

/** Every way out of a classroom passes here. */
export class ExitRoomEntry {
  private readonly handlers: Record<ExitRoomType, (options: never) => Promise<unknown>> = {
    fromActionV1: (list: unknown[]) => leaveOlderRoom(list, 'V1退出教室成功'),
    fromActionV1Playback: (list: unknown[]) => leaveOlderRoom(list, 'V1回放退出教室成功'),
    fromActionV2: leaveByPage,
    fromWindowClose: leaveByWindow,
    fromWindowCrash: enterAgain,
    fromActionDispatch: () => EV2AppInit.doClose(EV2AppInit.mainWindow),
  };

  /** Answers before the room is left. */
  execute({ from, options }: ExitRoomRequest): true {
    GoClassRoomLog.info('exit room from:', from);
    inBackground(`exit room ${from}`, this.handlers[from](options as never));
    return true;
  }
}

/** `list`: [the asking window, its page's arguments]. */
async function leaveOlderRoom(list: unknown[], done: string): Promise<void> {
  try {
    GoClassRoomLog.info('handleExitFromActionV1 ', JSON.stringify(list));
    doubleCloud.removeCourseRules();
    const room = findWindow(list[0]);
    if (room !== windowAdapter.beforeClassMainWindow()) room?.close();
    showHome();
    syncExitRoom(list);
    GoClassRoomLog.info(done);
  } catch (error) {
    GoClassRoomLog.error('退出教室异常', error);
  }
  uploadClassLog();
  backToIndexPage();
}

/** The rest follows when the window closes. */
async function leaveByPage({ config, v2MainWindow: room }: PageExit): Promise<void> {
  neighbours.aiCrash.removeAiCrash();
  appState.setState(STATE.ROOM.IS_EXIT_CLASS_ROOM, ExitRoomCloseType.action);
  GoClassRoomLog.info('退出教室传参', JSON.stringify(config));
  if (roomManager._offlineRoom()) {
    await roomManager._exitRoom();
    return syncExitRoom(config);
  }
  if (!room) return GoClassRoomLog.info('mainWindow不存在');
  try {
    showHome();
    // The room falls apart out of sight.
    await within(windowAdapter.beforeClassMainWindow()?.whenShown() ?? Promise.resolve(), HOME_LIMIT);
    await room.close();
    syncExitRoom(config);
    GoClassRoomLog.info('V2退出教室成功');
  } catch (error) {
    GoClassRoomLog.error('退出教室异常', error);
  }
  uploadClassLog();
}

async function leaveByWindow({ liveRoomWindow: window }: { liveRoomWindow: Window }): Promise<void> {
  neighbours.pageChannels._destroy();
  appState.setState(STATE.ROOM.IS_EXIT_CLASS_ROOM, 0);
  performanceInstance.closeDetection();
  await EV2AppInit.doClose(window, true);
  backToIndexPage();
}

async function enterAgain(): Promise<void> {
  neighbours.aiCrash.saveAiCrash();
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_REENTER_ROOM, { doClose: true });
}

const backToIndexPage = () =>
  neighbours.stage(IAPPStageEnum.APP_INDEX_PAGE, { from: IEntryEnum.ExitRoomEntry });

/** The home page looks for what has changed meanwhile. */
function syncExitRoom(data: unknown): void {
  const home = windowAdapter.beforeClassMainWindow();
  const name = 'OnExitVideoShow';
  const channel = windowAdapter.bwManager ? `invoke_${name}` : name;
  home?.page.send(channel, { name, arg: data, fromid: home.id });
}

export const exitRoomEntry = new ExitRoomEntry();
