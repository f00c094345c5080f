import { dirname } from 'node:path';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { getUrlparams } from '../../base/tools/urls';
import { NORMAL_SIZE, ROOM_COLOR, runtimeConfig } from '../../config';
import { isLessonPlaylist } from '../../courseware/offline/lesson-store';
import { performanceInstance } from '../../monitoring/reports/reports';
import { bypassCache, HttpServer } from '../../network';
import { network } from '../../shell';
import type { ProcessGoneDetails, Window } from '../../shell/types';
import { CR_TYPE, CRASH_TYPE, VERSION } from '../../vocabulary';
import { endLaunchWindow } from '../../windows/launch-window';
import { _isTips_ } from '../../windows/loadable-address';
import { SuperWindow } from '../../windows/super-window';
import { listStudentsWindows } from '../../windows/tool-windows';
import { activeRoom } from './active-room';
import { bizTypeOf } from './biz-line';
import { displayAwake } from './display-awake';
import { replaceHome } from './home-return';
import { roomSplash } from './launch-splash';
import { isLoadReplaced } from './main-window';
import { interceptOfflineURL, needsShippedPage } from './offline-address';
import { DRAG_STYLE, FLAT_STYLE, FULL_SCREEN_SCRIPT, needsFlatStyle } from './older-classroom-page';
import { refuseEntry } from './refusals';
import { followPage } from './room-page';
import { backgroundOf, showWhenPageReady } from './room-reveal';
import { upcalls } from './upcalls';

/** Time from the engine's event until it has really left full screen. */
const FULL_SCREEN_EXIT_MS = 50;
/** A room's page that dies twice within this time isn't loaded a third time. */
const REPEATED_LOSS_MS = 60_000;

/**
 * Opens a classroom of the first generation: a page of the service in a window of its own. Whatever goes wrong on the
 * way, the student is back in front of the home page.
 */
export function goClassRoomV1(address: string): void {
  HttpServer.serverRestart();
  // The launch window would count as another room.
  endLaunchWindow();
  const openWindows = listStudentsWindows();
  GoClassRoomLog.info('checkActiveWindow : ', openWindows.length);
  if (openWindows.length > 1) {
    const openAddress = openWindows.at(-1)?.page.url;
    console.warn(
      '已经有教室打开，当前打开教室请求被拒绝当前打开的教室地址',
      openAddress,
      '被拒绝的教室地址',
      address,
    );
    return void refuseEntry('window');
  }
  let window: Window | undefined;
  try {
    const isOffline = appState.getState(STATE.APP.IS_ONLINE) === 'offline';
    const url = _isTips_(needsShippedPage(address, isOffline) ? interceptOfflineURL(address) : address);
    window = SuperWindow.createWindow({
      frame: false,
      show: false,
      skipTaskbar: true,
      movable: false,
      resizable: true,
      backgroundColor: ROOM_COLOR,
    });
    upcalls.serveOlderPages();
    showRoom(window, url);
  } catch (error) {
    GoClassRoomLog.error('[三分屏教室]', error);
    window?.destroy();
    refuseEntry('window');
  }
}

function showRoom(window: Window, url: string): void {
  bypassCache(window.page);
  allowFilm(getUrlparams(url, 'lessonVideo'));
  followPage({ window, load: () => load(window, url) });
  watchWindow(window);
  watchPage(window, url);
  activeRoom.enter(window);
  window.maximize();
  appState.setState(STATE.HOME.IS_MAX, true);
  const { width, height } = window.getContentSize();
  appState.setState(STATE.HOME.BOUNDS, [width, height]);
  window.setResizable(false);
  const show = () => {
    window.show();
    window.setSkipTaskbar(false);
    replaceHome(window);
  };
  const cover = () => {
    roomSplash.launch({ remoteWin: window, bizType: bizTypeOf(getUrlparams(url, 'bizLine')) });
    replaceHome(window);
  };
  showWhenPageReady(window, { cover, show });
  displayAwake.start();
}

/** The playback page reads a downloaded lesson by its path, which stands in the page's address. */
function allowFilm(path: string | null): void {
  if (path && isLessonPlaylist(path)) network.allowFiles(dirname(path));
}

async function load(window: Window, url: string): Promise<boolean> {
  try {
    await window.page.loadURL(url);
    GoClassRoomLog.info('[三分屏教室] - loadURL done', url);
    return true;
  } catch (error) {
    GoClassRoomLog.error('[三分屏教室] - loadURL error', error);
    return isLoadReplaced(error);
  }
}

function watchWindow(window: Window): void {
  window.on('restore', () => GoClassRoomLog.info('最小化恢复'));
  window.on('resize', () => GoClassRoomLog.info('size变了', window.getSize()));
  window.on('enter-html-full-screen', () => {
    GoClassRoomLog.info('html api 进入全屏');
    window.setResizable(true);
    window.setFullScreen(true);
  });
  window.on('leave-html-full-screen', () => setTimeout(() => leaveFullScreen(window), FULL_SCREEN_EXIT_MS));
  window.on('unresponsive', () => recordAnomaly('教室-界面卡死的时候触发事件'));
  window.on('responsive', () => recordAnomaly('教室-界面恢复卡死的时候触发'));
}

/** Back to the size that the room had when it opened. */
function leaveFullScreen(window: Window): void {
  if (window.isDestroyed) return;
  const bounds = appState.getState(STATE.HOME.BOUNDS);
  GoClassRoomLog.info('html api 退出全屏', bounds, window.getContentSize());
  window.setFullScreen(false);
  if (appState.getState(STATE.HOME.IS_MAX)) window.maximize();
  else {
    window.setSize(NORMAL_SIZE.width, NORMAL_SIZE.height);
    window.center();
  }
  window.setResizable(false);
}

function watchPage(window: Window, url: string): void {
  const { page } = window;
  page.on('did-stop-loading', () => {
    roomSplash.destroy();
    window.setTitle(runtimeConfig.appTitle);
  });
  page.on('did-finish-load', () => {
    inBackground('ground of the older classroom', copyBackground(window));
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_CLASSENTER);
    const styles = needsFlatStyle(url) ? [FLAT_STYLE, DRAG_STYLE] : [DRAG_STYLE];
    for (const style of styles) inBackground('style of the older classroom', page.insertCSS(style));
    inBackground('full screen of the older classroom', page.executeJavaScript(FULL_SCREEN_SCRIPT));
  });
  let lostAt = Number.NEGATIVE_INFINITY;
  page.on('process-gone', details => {
    reportLoss(window, details);
    const isRepeated = performance.now() - lostAt < REPEATED_LOSS_MS;
    lostAt = performance.now();
    if (!isRepeated) return inBackground('older classroom', load(window, url));
    window.close();
    refuseEntry('lost');
  });
}

/**
 * Gives the window the background colour of its page, because the window's own is seen while it grows. Pages without a
 * background expect a white one.
 */
async function copyBackground(window: Window): Promise<void> {
  const color = await backgroundOf(window.page);
  if (!window.isDestroyed) window.setBackgroundColor(color ?? 'white');
}

function reportLoss(window: Window, { reason }: ProcessGoneDetails): void {
  recordAnomaly(`教室-渲染进程崩溃 ${window.page.url}`);
  performanceInstance.crashReport({
    cr: CR_TYPE.BW,
    elename: 'viva',
    eletype: CRASH_TYPE.IN_CLASS,
    elereason: reason,
    eleversion: VERSION.old,
  });
}

/** `text` goes with the next performance report. */
function recordAnomaly(text: string): void {
  GoClassRoomLog.info(text);
  appState.setState(STATE.APP.APM_EE, text);
}
