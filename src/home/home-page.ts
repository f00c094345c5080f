/**
 * What the home window shows: the service's home page or, while that can't be had, a page of the client. From both of
 * those, offline and error, a button leads back, and usually the client goes back by itself.
 */
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { inBackground } from '../base/log/background';
import { IpcLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig } from '../config';
import { baseCheckWork } from '../monitoring/system/network-check';
import { network } from '../shell';
import type { Page, Unsubscribe, Window } from '../shell/types';
import { studentsWindows } from '../windows/tool-windows';
import { getOnlineURL, isErrorPage, isOfflineHome, isStandIn, swapHost } from './home-address';
import { windowAdapter } from './home-windows';
import { watchArrival } from './page-arrival';
import { beforeClassBvManager } from './views/before-class-view-manager';
import { WayBack } from './way-back';

const LOAD_FAILED = '页面加载失败';
const ANSWER_LIMIT_MS = 10_000;
/** A home page that dies twice within this time isn't loaded a third time. */
const LOST_AGAIN_MS = 60_000;
/** The window's own process may go with the page's, and takes the page's next load along. */
const SAME_LOSS_MS = 2000;

/** The home page could not be loaded while a classroom lay over it: that is made up for afterwards. */
let isMissing: boolean;
/** The client doesn't go back by itself. */
let isGivenUp: boolean;
let lostAt: number;
/** The network went while a game was open, and home goes offline after the game: this calls that off. */
let forgetLoss: Unsubscribe = () => {};

const wayBack = new WayBack(homeAnswers, () => {
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_ONLINE);
  showOnlinePage();
});

/** Called once, when the home window is there. */
export function followHomePage(window: Window): void {
  const { page } = window;
  isMissing = false;
  isGivenUp = false;
  lostAt = Number.NEGATIVE_INFINITY;
  watchArrival(page, what => {
    if (what === 'lost') replaceLostPage(window);
    else showLoadFailure(page, what === 'blank' && !isStandIn(page.url));
  });
  page.on('did-navigate', url => (isStandIn(url) && !isGivenUp ? wayBack.begin() : wayBack.end()));
  page.on('process-gone', () => replaceLostPage(window));
  // A class that hangs shares its process with the home page, which would hang for ever after it.
  page.on('unresponsive', () => {
    if (window.isVisible())
      windowAdapter.beforeClassLoadURL(appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL));
  });
  page.on('destroyed', () => wayBack.end());
  window.on('show', () => catchUp(page));
}

const shownAddress = () => windowAdapter.beforeClassMainWindow()?.page.url ?? '';

/** Any second window is a classroom's, but for the launch window before the first page has loaded. */
const isClassroomOpen = () =>
  appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD) && studentsWindows().length > 1;

/** A student who sees a downloaded lesson goes on with it: home is looked for when he is back. */
async function homeAnswers(): Promise<boolean> {
  if (isClassroomOpen()) return false;
  try {
    const answer = await network.request({
      url: swapHost(getOnlineURL()),
      timeout: ANSWER_LIMIT_MS,
      cookies: false,
    });
    await answer.body?.cancel();
    return answer.status < 400 && !isClassroomOpen();
  } catch {
    return false;
  }
}

function showOnlinePage(): void {
  wayBack.end();
  isMissing = false;
  appState.setState(STATE.APP.IS_ONLINE, 'online');
  windowAdapter.beforeClassLoadURL(windowAdapter.beforeClassGetPageList().online);
}

function showOfflinePage(page: Page): void {
  takeStorageSnapshot(page);
  isGivenUp = false;
  windowAdapter.beforeClassLoadURL(runtimeConfig.appOfflineMainHome);
}

/** Shows the error page. Where a host answers, but with a page that is no good, the student says when to try again. */
function showErrorPage(hostAnswers: boolean): void {
  isGivenUp = hostAnswers;
  windowAdapter.beforeClassLoadURL(renderProtocol.programError);
}

/** Run in a page, it sends the page's stored data here, to be given to the offline home page. */
export function offlineStorage(): string {
  return `DacetClient.invokeMethod('qelLocalStorage',
  Object.keys(localStorage).map(key => ({ key, val: localStorage.getItem(key) })))`;
}

/** Copies what the service's home page has stored; the client's own pages have a copy of that, or nothing. */
export function takeStorageSnapshot(page: Page): void {
  if (isStandIn(page.url)) return;
  page.executeJavaScript(offlineStorage()).catch(error => IpcLog.error('v1', 'qelLocalStorage', error));
}

/** A view or a classroom that cannot be loaded leaves the home page alone. */
export function showLoadFailure(page: Page, hostAnswers = false): void {
  appState.setState(STATE.APP.APM_EE, LOAD_FAILED);
  if (page !== windowAdapter.beforeClassMainWindow()?.page) return;
  isMissing = isClassroomOpen();
  if (isMissing) return void IpcLog.info('v1', '页面加载失败，但教室已打开，不执行操作');
  const isHome = !isStandIn(page.url);
  showErrorPage(hostAnswers);
  if (isHome) inBackground('lessons without a network', showLessonsWithoutNetwork(page, hostAnswers));
}

/** The router is there, and nothing behind it: as at the start, the student gets his downloaded lessons. */
async function showLessonsWithoutNetwork(page: Page, hasAnswered: boolean): Promise<void> {
  // Some networks let nobody through but the home page's host.
  const isOnline = (await baseCheckWork.checkHttpStatus()) || (hasAnswered && (await homeAnswers()));
  if (isOnline || !isErrorPage(shownAddress()) || isClassroomOpen()) return;
  appState.setState(STATE.APP.IS_ONLINE, 'offline');
  showOfflinePage(page);
}

/** An empty window helps nobody. During a class the computer is left to the class after a second loss. */
function replaceLostPage(window: Window): void {
  const since = performance.now() - lostAt;
  const isRepeated = since >= SAME_LOSS_MS && since < LOST_AGAIN_MS;
  if (since >= SAME_LOSS_MS) lostAt = performance.now();
  if (!isRepeated) windowAdapter.beforeClassLoadURL(appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL));
  else if (window.isVisible()) showErrorPage(true);
  else isMissing = true;
}

/** The window is seen again, usually after a class: what happened meanwhile counts now. */
function catchUp(page: Page): void {
  const isOffline = appState.getState(STATE.APP.IS_ONLINE) === 'offline';
  // Out of sight it goes with each class that dies, as they share a process: that is no fault of its own.
  lostAt = Number.NEGATIVE_INFINITY;
  if (isMissing) {
    isMissing = false;
    if (isOffline) showOfflinePage(page);
    else showOnlinePage();
  } else if (isStandIn(page.url)) {
    lookForHome();
  } else if (isOffline) {
    showOfflinePage(page);
  }
}

/** A page in the home page's place is told the state as it is, and gives way as soon as the home page answers. */
export function lookForHome(): void {
  if (isStandIn(shownAddress()) && !isGivenUp) wayBack.ask();
}

/** Does nothing while the home page itself is shown. */
export function reloadHomePage(): void {
  const marked = localData.get('offlineCachOrErrorPage') as { state?: unknown } | undefined;
  if (marked?.state !== 'yes' && shownAddress().toLowerCase().indexOf('error') <= 0) return;
  IpcLog.info('v1', '课前页重新加载页面');
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || !isErrorPage(shownAddress())) showOnlinePage();
  // There are the downloaded lessons, and from there a way home as well.
  else if (appState.getState(STATE.APP.IS_ONLINE) === 'offline') showOfflinePage(home.page);
  else wayBack.ask();
}

/**
 * The engine says that there is a network again, or the student wants to try. A router is there long before the
 * service can be reached: the page that stands in for the home page stays until the home page answers.
 */
export function goOnline(): void {
  IpcLog.info('v1', '在线');
  forgetLoss();
  if (isStandIn(shownAddress())) {
    wayBack.ask();
    return;
  }
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_ONLINE);
  appState.setState(STATE.APP.IS_ONLINE, 'online');
}

/**
 * Only the home page's own report counts; during a class it is remembered for the time after it. A game lies on the disk
 * and needs no network: the child plays on, and only then goes offline, if he still has to.
 */
export function goOffline(asker: number | string): void {
  IpcLog.info('v1', '离线', runtimeConfig.appOfflineMainHome);
  forgetLoss();
  if (beforeClassBvManager.isCovered) {
    forgetLoss = beforeClassBvManager.games.once('uncovered', () => goOffline(asker));
    return;
  }
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_OFFLINE);
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || asker !== appState.getState(STATE.HOME.BEFORE_CLASS_BW_ID)) return;
  appState.setState(STATE.APP.IS_ONLINE, 'offline');
  if (isClassroomOpen()) IpcLog.info('v1', '离线，但教室已打开,不操作mainWidows');
  else if (!isOfflineHome(shownAddress())) showOfflinePage(home.page);
}
