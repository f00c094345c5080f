import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { readLessons } from '../../courseware/offline/lesson-store';
import { grayControl } from '../../settings/gray-control';
import type { Window } from '../../shell/types';
import { OSKAL_KEY } from '../../vocabulary';
import { activeRoom } from './active-room';
import { bizTypeOf } from './biz-line';
import { displayAwake } from './display-awake';
import { replaceHome } from './home-return';
import { roomSplash } from './launch-splash';
import { refuseEntry, showBrokenRequest } from './refusals';
import { openPage } from './room-page';
import type { RoomOptions } from './room-request';
import { showWhenPageReady } from './room-reveal';
import { openRoomWindow, showRoomWindow } from './room-window';
import { mixRoomDataInit } from './second-generation';

/** The splash goes so long after the page's load. The page has been painted by then. */
const SPLASH_AFTER_LOAD_MS = 1000;

/** The room in which a downloaded lesson is played again. */
export class RoomManager {
  /** Called at every sign-in. */
  _bootstrap(): void {
    const isNew = grayControl.queryGrayConfig(OSKAL_KEY.PC_ZOZODAD_REFACTOR);
    GoClassRoomLog.info('v2进教室方案:', isNew ? '新版' : '旧版');
  }

  _goOfflineRoom({ enter, uid = '', id = '', bizLine }: RoomOptions): void {
    const path = enter?.split('///')[1];
    if (!path) return void showBrokenRequest('进教室参数异常，请退出重新进入！');
    const mainWindow = openRoomWindow('offlineBwBridge');
    const window = mainWindow?.currentWindow;
    if (!mainWindow || !window) return void refuseEntry('window');
    mixRoomDataInit(mainWindow, window);
    this.watch(window);
    activeRoom.enter(window);
    displayAwake.start();
    const address = `vedozeroz://static/${path}?${new URLSearchParams({ uid, id })}`;
    const colour = roomColourOf(uid, id);
    if (colour) window.setBackgroundColor(colour);
    const cover = () => {
      roomSplash.launch({ remoteWin: window, bizType: bizTypeOf(bizLine) });
      replaceHome(window);
    };
    // Must come before the window is shown, because a window that is already visible gets no splash.
    showWhenPageReady(window, { cover, show: () => showRoomWindow(window) });
    // Load the page only when the window is shown. On systems that can't hide a window, the window gets its size only
    // then. When its window changes its size, the page asks the student to enter again.
    window.show();
    const load = () => window.whenShown().then(() => mainWindow.loadURL(address));
    inBackground('offline room', openPage({ window, load }));
  }

  private watch(window: Window): void {
    window.page.once('did-finish-load', () => setTimeout(() => roomSplash.destroy(), SPLASH_AFTER_LOAD_MS));
    // Close the room when its page has died. The empty window has no button to leave, and no progress is lost.
    window.page.on('process-gone', () => window.close());
  }
}

/** The background colour in the lesson's layout. The window has it until the page is drawn, so that nothing flashes. */
function roomColourOf(uid: string, id: string): string | undefined {
  const { uiConfig } = readLessons(uid)[id]?.extInfo ?? {};
  const { room } = (uiConfig ?? {}) as { room?: { background?: { type?: string; value?: string } } };
  return room?.background?.type === 'color' ? room.background.value : undefined;
}

export const roomManager = new RoomManager();
