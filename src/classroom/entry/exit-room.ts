import { HandleAiCrash } from '../../base/class-data/ai-crash';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { windowAdapter } from '../../home/window-adapter';
import { performanceInstance } from '../../monitoring/reports/reports';
import { doubleCloud } from '../../network';
import { within } from '../../shell/tools/time-limit';
import { ExitRoomCloseType, type ExitRoomType, IAPPStageEnum, IEntryEnum } from '../../vocabulary';
import { activeRoom, type Room } from '../rooms/active-room';
import { uploadClassLog } from '../rooms/class-log';
import { findWindow } from '../rooms/find-window';
import { showHome } from '../rooms/home-return';
import type { ExitRoomRequest, Stages } from './stage-machine';

/** How long a room waits for the home page before it closes. */
const HOME_LIMIT_MS = 1000;

type Handler = (options: never, stages: Stages) => unknown;

/** Every way out of a room passes here. Most close its window, which then passes here again, as `fromWindowClose`. */
export class ExitRoomEntry {
  private readonly handlers: Record<ExitRoomType, Handler> = {
    fromActionV1: (list: unknown[], stages) => this.leaveOlderRoom(list, stages),
    fromActionV1Playback: (list: unknown[], stages) => this.leaveOlderRoom(list, stages),
    fromActionV2: ({ config }: { config: unknown }) => {
      HandleAiCrash.removeAiCrash();
      appState.setState(STATE.ROOM.IS_EXIT_CLASS_ROOM, ExitRoomCloseType.action);
      return this.leaveByPage(config);
    },
    fromWindowClose: (room: Room, stages) => this.onClosing(room, stages),
    // Not an exit, despite the name: enters the class again whose page has died.
    fromWindowCrash: () => {
      HandleAiCrash.saveAiCrash();
      globalEventHub.emit(IAppGlobalEventEnumV2.APP_REENTER_ROOM, { doClose: true });
    },
    fromActionDispatch: () => activeRoom.leave(),
  };

  /** Returns before the room is left. */
  execute({ from, options }: ExitRoomRequest, stages: Stages): true {
    GoClassRoomLog.info('exit room from:', from);
    inBackground(`exit room ${from}`, (async () => this.handlers[from](options as never, stages))());
    return true;
  }

  /** `list`: [the asking window, its page's arguments]. The isolated home page sends only its arguments. */
  private async leaveOlderRoom(list: unknown[], stages: Stages): Promise<void> {
    const askingWindow = findWindow(list[0]);
    const namesWindow = ['number', 'string'].includes(typeof list[0]);
    const isHome = !namesWindow || askingWindow === windowAdapter.beforeClassMainWindow();
    if (activeRoom.isOpen) {
      // A request of the hidden home page doesn't end the class.
      return isHome ? GoClassRoomLog.info('教室仍在进行') : this.leaveByPage(list);
    }
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT);
    if (!isHome) askingWindow?.close();
    showHome();
    notifyHome(list);
    uploadClassLog();
    stages.stage(IAPPStageEnum.APP_INDEX_PAGE, { from: IEntryEnum.ExitRoomEntry });
  }

  private async leaveByPage(exitArguments: unknown): Promise<void> {
    GoClassRoomLog.info('退出教室传参', JSON.stringify(exitArguments));
    const room = activeRoom.current;
    if (!room) return GoClassRoomLog.info('mainWindow不存在');
    // The next room already covers this one.
    if (room.isBeingReplaced) return;
    room.exitArguments = exitArguments;
    showHome();
    // Wait until the home page covers the room, so that the student doesn't see the room's pages disappear one by one.
    await within(windowAdapter.beforeClassMainWindow()?.whenShown() ?? Promise.resolve(), HOME_LIMIT_MS);
    await room.leave();
  }

  /** The room's window closes, whoever closes it. */
  private onClosing(room: Room, stages: Stages): void {
    const { window, isBeingReplaced } = room;
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT);
    if (!isBeingReplaced) showHome();
    window.once('closed', () => {
      appState.setState(STATE.ROOM.IS_EXIT_CLASS_ROOM, 0);
      performanceInstance.closeDetection();
      doubleCloud.removeCourseRules();
      if (!isBeingReplaced) {
        if (room.exitArguments) notifyHome(room.exitArguments);
        uploadClassLog();
      }
      stages.stage(IAPPStageEnum.APP_INDEX_PAGE, { from: IEntryEnum.ExitRoomEntry });
    });
  }
}

/** Tells the home page that a room's page has asked to leave, so that it updates what it shows. */
function notifyHome(exitArguments: unknown): void {
  const home = windowAdapter.beforeClassMainWindow();
  const name = 'OnExitVideoShow';
  const channel = windowAdapter.bwManager ? `invoke_${name}` : name;
  home?.page.send(channel, { name, arg: exitArguments, fromid: home.id });
}

export const exitRoomEntry = new ExitRoomEntry();
