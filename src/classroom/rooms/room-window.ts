/** How a classroom window is opened and laid out, whatever room it is for. */

import { time } from '../../base/http/server-time';
import { BwmLog, feLogger } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { isMac } from '../../base/tools/environment';
import { ROOM_COLOR, RoomWindowOptions, SanLiveWindowOptions } from '../../config';
import { systemAdapter } from '../../monitoring/system/system';
import type { Window } from '../../shell/types';
import { LocalDataKey, SignalPlayerIpcEvent } from '../../vocabulary';
import { listStudentsWindows } from '../../windows/tool-windows';
import { replaceHome } from './home-return';
import { MainWindow } from './main-window';

/** The home page and one more. */
const MAX_OTHER_WINDOWS = 2;

/** Window options, by the name of the bridge script that the window's own page gets. */
const PRESETS = {
  bw: RoomWindowOptions,
  bwSanlive: SanLiveWindowOptions,
  offlineBwBridge: RoomWindowOptions,
};

/**
 * Opens a room's window out of sight. Returns undefined if it can't be made, or if too many windows are open and `checkMax`
 * is true.
 */
export function openRoomWindow(
  bridgeName: keyof typeof PRESETS,
  { checkMax = true } = {},
): MainWindow | undefined {
  const windowCount = listStudentsWindows().length;
  BwmLog.info('checkActiveWindow : ', windowCount);
  if (checkMax && windowCount > MAX_OTHER_WINDOWS) {
    BwmLog.error('checkActiveWindow : ', windowCount);
    return undefined;
  }
  const mainWindow = new MainWindow();
  // A downloaded lesson leaves the task bar where it is.
  const fullscreen = bridgeName !== 'offlineBwBridge' && !isMac && hasTaskBar();
  const window = mainWindow.createWindow(
    { ...PRESETS[bridgeName], backgroundColor: ROOM_COLOR, fullscreen, show: false },
    bridgeName,
  );
  if (!window) return undefined;
  // The window needs its final size now, because its page lays out the views before the window is shown.
  if (!isMac) window.maximize();
  // The page of such a room reads the state of its window from the store.
  if (bridgeName === 'bwSanlive') localData.set(LocalDataKey.IS_MAX, 'true');
  window.page.on('console-message', ({ text }) => feLogger('【ROOM BW】', text));
  mainWindow.onMainMessage((name, data) => {
    if (name === SignalPlayerIpcEvent.SYNC_MEDIA_TIMESTAMP) time._syncMediaTime(data);
  });
  return mainWindow;
}

/** A task bar can only be covered in full screen; without one a maximised window fills the screen as well. */
function hasTaskBar(): boolean {
  const { ResolutionX, ResolutionY, ResolutionWidth, ResolutionHeight } = systemAdapter.query();
  return ResolutionX !== ResolutionWidth || ResolutionY !== ResolutionHeight;
}

/** Shows a room over the whole screen, in place of the home page. */
export function showRoomWindow(window: Window): void {
  window.setResizable(false);
  window.setMovable(false);
  if (isMac) window.setFullScreen(true);
  else window.maximize();
  window.show();
  replaceHome(window);
}
