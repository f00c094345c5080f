/** The home window changes between the online, the offline and the error page. */

import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { IpcLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig } from '../config';
import { windows } from '../shell';
import type { Page } from '../shell/types';
import { windowAdapter } from './index';

const LOAD_FAILED = '页面加载失败';

/** Before the first page has loaded, the other window is the launch window. */
const isClassroomOpen = () =>
  appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD) && windows.all().length > 1;

/** The online page has been asked for again, and nothing has loaded since. */
let isReturning = false;

/** Run in a page, it sends the page's stored data here, to be given to the offline home page. */
export function offlineStorage(): string {
  return `DacetClient.invokeMethod('qelLocalStorage',
  Object.keys(localStorage).map(key => ({ key, val: localStorage.getItem(key) })))`;
}

export function takeStorageSnapshot(page: Page): void {
  page.executeJavaScript(offlineStorage()).catch(error => IpcLog.error('v1', 'qelLocalStorage', error));
}

/** A view that cannot be loaded leaves the home page below it alone. */
export function showLoadFailure(page: Page): void {
  appState.setState(STATE.APP.APM_EE, LOAD_FAILED);
  if (page.kind === 'view') return;
  if (isClassroomOpen()) {
    IpcLog.info('v1', '页面加载失败，但教室已打开，不执行操作');
    return;
  }
  if (isReturning) {
    // The student can try again there; the error page only lets him out.
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_OFFLINE);
    showOfflinePage();
  } else {
    windowAdapter.beforeClassLoadURL(renderProtocol.programError);
  }
}

function showOfflinePage(): void {
  windowAdapter.beforeClassLoadURL(runtimeConfig.appOfflineMainHome);
  appState.setState(STATE.APP.IS_ONLINE, 'offline');
}

function returnToOnlinePage(): void {
  isReturning = true;
  windowAdapter.beforeClassMainWindow()?.page.once('did-finish-load', () => {
    isReturning = false;
  });
  windowAdapter.beforeClassLoadURL(windowAdapter.beforeClassGetPageList().online);
}

const shownAddress = () => windowAdapter.beforeClassMainWindow()?.page.url ?? '';

/** Does nothing while the home page itself is shown. */
export function reloadHomePage(): void {
  const marked = localData.get('offlineCachOrErrorPage') as { state?: unknown } | undefined;
  if (marked?.state !== 'yes' && shownAddress().toLowerCase().indexOf('error') <= 0) return;
  IpcLog.info('v1', '课前页重新加载页面');
  returnToOnlinePage();
}

export function goOnline(): void {
  IpcLog.info('v1', '在线');
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_ONLINE);
  const wasOffline = appState.getState(STATE.APP.IS_ONLINE) === 'offline';
  appState.setState(STATE.APP.IS_ONLINE, 'online');
  if (wasOffline || shownAddress().startsWith(renderProtocol.programError)) returnToOnlinePage();
}

/** Only the home page's own report counts, and only while no classroom is open. */
export function goOffline(asker: number | string): void {
  IpcLog.info('v1', '离线', runtimeConfig.appOfflineMainHome);
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_OFFLINE);
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || isClassroomOpen() || asker !== appState.getState(STATE.HOME.BEFORE_CLASS_BW_ID)) {
    IpcLog.info('v1', '离线，但教室已打开,不操作mainWidows');
    return;
  }
  takeStorageSnapshot(home.page);
  showOfflinePage();
}
