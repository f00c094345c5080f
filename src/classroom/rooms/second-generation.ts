import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { APP_LOG_PATH, getAllPathConfig } from '../../config';
import { theme } from '../../courseware/lesson-themes';
import type { Window } from '../../shell/types';
import { LocalDataKey, RoomType } from '../../vocabulary';
import type { MainWindow } from './main-window';
import { upcalls } from './upcalls';

/** The generation of these rooms in performance reports. */
const REPORTED_GENERATION = 11;
/** How long pages are served after their window has gone, because what they save as they close comes late. */
const LAST_WORDS_LIMIT_MS = 1000;

/** What the pages of every room of the second generation rely on, live or offline. */
export function mixRoomDataInit(mainWindow: MainWindow, window: Window): void {
  const { pageChannels } = upcalls;
  pageChannels._bootstrap();
  pageChannels._setMainWindow(mainWindow);
  window.on('closed', () => setTimeout(() => pageChannels._destroy(mainWindow), LAST_WORDS_LIMIT_MS));
  theme._bootstrap();
  localData.set(LocalDataKey.LOG_PATH, APP_LOG_PATH);
  localData.set(LocalDataKey.APP_PATHS, getAllPathConfig());
  appState.setState(STATE.ROOM.CRCL, REPORTED_GENERATION);
  appState.setState(STATE.ROOM.ROOM_TYPE, RoomType.MIX_ROOM);
}
