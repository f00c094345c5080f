/**
 * What the home window shows: the service's home page or, while that is not available, one of the client's own pages,
 * the offline page or the error page. Both have a button that leads back, and usually the client goes back by itself.
 */
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { inBackground } from '../base/log/background';
import { BeforeClassLog, IpcLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { sleep } from '../base/tools/tasks';
import { renderProtocol, runtimeConfig } from '../config';
import { baseCheckWork } from '../monitoring/system/network-check';
import type { Page, Unsubscribe, Window } from '../shell/types';
import { isLaunchWindow } from '../windows/launch-window';
import { lacksScriptsOrStyles } from '../windows/page-content';
import { listStudentsWindows } from '../windows/tool-windows';
import { isErrorPage, isFallbackPage, isOfflineHome } from './home-address';
import { forgetRefusedCookies, requestHomeStatus } from './home-host';
import { watchArrival } from './page-arrival';
import { beforeClassBvManager } from './views/before-class-view-manager';
import { WayBack } from './way-back';
import { windowAdapter } from './window-adapter';

const LOAD_FAILED = '页面加载失败';
/** A home page that crashes twice within this time isn't loaded a third time. */
const REPEATED_LOSS_MS = 60_000;
/**
 * The window's own process may end shortly after the page's, and then the page's next load is lost as well. Within this
 * time both count as one loss.
 */
const SAME_LOSS_MS = 2000;
/** The pause before a home page that lacks scripts or styles is loaded for the second time. */
const SECOND_RELOAD_MS = 10_000;

const LONG_AGO = Number.NEGATIVE_INFINITY;

/** Made once, with the home window. The page's address tells which of the pages is shown, or is being loaded. */
export class HomePage {
  private readonly page: Page;
  /** The home page could not be loaded while a classroom was open. It is loaded when the student comes back. */
  private isLoadPostponed = false;
  /** The client doesn't go back to the home page by itself. The student has to press the button. */
  private isGivenUp = false;
  private lostAt = LONG_AGO;
  /** When the home page last arrived without some of its scripts or styles. */
  private partialAt = LONG_AGO;
  private partialLoadsInARow = 0;
  /**
   * Whether the student sees the home window. The events "show" and "hide" set this, a little later than `isVisible()`
   * changes. So when a class crashes and takes the home page's process with it, the home page counts as out of sight,
   * although its window is already coming back.
   */
  private isSeen: boolean;
  /** When the network is lost during a game, the home page goes offline after the game. This function cancels that. */
  private cancelGoingOffline: Unsubscribe = () => {};
  private readonly wayBack = new WayBack(requestStatusOutsideClass, () => {
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_ONLINE);
    this.showOnlinePage();
  });

  constructor(window: Window) {
    const { page } = window;
    this.page = page;
    this.isSeen = window.isVisible();
    watchArrival(page, problem => {
      BeforeClassLog.error('[课前页]页面没有正常显示:', problem);
      if (problem === 'lost') this.replaceLostPage();
      else if (problem === 'partial') inBackground('rest of the home page', this.replacePartialPage());
      // The home page shares its process with classes. When a class has made that process hang, the home page would
      // still hang after the class, so it is loaded again.
      else if (problem === 'hangs') window.isVisible() && reloadHomePage();
      else this.showLoadFailure(page, problem === 'blank' && !isFallbackPage(page.url));
    });
    page.on('did-navigate', () => (this.isWaiting ? this.wayBack.begin() : this.wayBack.end()));
    page.on('process-gone', () => this.replaceLostPage());
    page.on('destroyed', () => this.wayBack.end());
    window.on('hide', () => {
      this.isSeen = false;
    });
    window.on('show', () => {
      this.isSeen = true;
      this.catchUp();
    });
  }

  /** Whether one of the client's own pages is shown, from which the client goes back to the home page by itself. */
  private get isWaiting(): boolean {
    return isFallbackPage(this.page.url) && !this.isGivenUp;
  }

  private showOnlinePage(): void {
    this.wayBack.end();
    this.isLoadPostponed = false;
    appState.setState(STATE.APP.IS_ONLINE, 'online');
    windowAdapter.beforeClassLoadURL(windowAdapter.beforeClassGetPageList().online);
    // The next load goes without the launch link: this one may fail because of it, for example if the link is too long.
    windowAdapter.home.forgetLink();
  }

  private showOfflinePage(): void {
    takeStorageSnapshot(this.page);
    this.isGivenUp = false;
    windowAdapter.beforeClassLoadURL(runtimeConfig.appOfflineMainHome);
  }

  /**
   * Shows the error page. If the host answers, but with a page that can't be used, the client doesn't try again by
   * itself: the student decides when.
   */
  private showErrorPage(hasHostAnswered: boolean): void {
    this.isGivenUp = hasHostAnswered;
    windowAdapter.beforeClassLoadURL(renderProtocol.programError);
  }

  /** A view or a classroom that cannot be loaded leaves the home page alone. */
  showLoadFailure(page: Page, hasHostAnswered = false): void {
    appState.setState(STATE.APP.APM_EE, LOAD_FAILED);
    if (page !== this.page) return;
    this.isLoadPostponed = isClassroomOpen();
    if (this.isLoadPostponed) return void IpcLog.info('v1', '页面加载失败，但教室已打开，不执行操作');
    const isHome = !isFallbackPage(page.url);
    if (isHome) inBackground('cookies that keep the student out', forgetRefusedCookies());
    this.showErrorPage(hasHostAnswered);
    if (isHome) inBackground('lessons without a network', this.showLessonsWithoutNetwork(hasHostAnswered));
  }

  /** If the router is there but nothing behind it, shows the downloaded lessons, as at a start without a network. */
  private async showLessonsWithoutNetwork(hasHostAnswered: boolean): Promise<void> {
    // Some networks block all hosts but that of the home page.
    const hasNetwork =
      (await baseCheckWork.checkHttpStatus()) || (hasHostAnswered && (await isHomeReachable()));
    if (hasNetwork || !isErrorPage(this.page.url) || isClassroomOpen()) return;
    appState.setState(STATE.APP.IS_ONLINE, 'offline');
    this.showOfflinePage();
  }

  /**
   * Loads the home page again when its process has ended. When that happens a second time within a minute, it shows the
   * error page instead. During a class, the second loss has to wait until the class is over, because the class needs
   * the computer.
   */
  private replaceLostPage(): void {
    const msSinceLoss = performance.now() - this.lostAt;
    const isRepeated = msSinceLoss >= SAME_LOSS_MS && msSinceLoss < REPEATED_LOSS_MS;
    if (msSinceLoss >= SAME_LOSS_MS) this.lostAt = performance.now();
    if (!isRepeated) reloadHomePage();
    else if (this.isSeen) this.showErrorPage(true);
    else this.isLoadPostponed = true;
  }

  /**
   * Loads the home page again when it lacks scripts or styles, because the network has failed while they came. Without
   * a network it shows the error page until the host answers. During a class it waits for the end of the class. If the
   * page that the student sees is partial again, it is loaded once more after ten seconds, and then stays as it is: the
   * missing parts may never come.
   */
  private async replacePartialPage(): Promise<void> {
    const { url } = this.page;
    const isRepeated = this.isSeen && performance.now() - this.partialAt < REPEATED_LOSS_MS;
    this.partialAt = performance.now();
    this.partialLoadsInARow = isRepeated ? this.partialLoadsInARow + 1 : 1;
    if (this.partialLoadsInARow > 2) return;
    if (isRepeated) await sleep(SECOND_RELOAD_MS);
    const isBack = await isHomeReachable();
    // The student may have gone on meanwhile, or be typing.
    if (this.page.url !== url || !(await lacksScriptsOrStyles(this.page))) return;
    if (isBack) this.showOnlinePage();
    else this.showLoadFailure(this.page);
  }

  /**
   * Called when the student is back at the home window, usually from a class: makes up for what could not be done
   * meanwhile. One return may call this twice.
   */
  catchUp(): void {
    // While it is hidden, the home page is lost with every class that crashes, because they share a process. That
    // doesn't count.
    this.lostAt = LONG_AGO;
    this.partialAt = LONG_AGO;
    if (this.isLoadPostponed) {
      this.isLoadPostponed = false;
      if (isOffline()) this.showOfflinePage();
      else this.showOnlinePage();
    } else if (isFallbackPage(this.page.url)) {
      this.checkHomePage();
    } else if (isOffline()) {
      this.showOfflinePage();
    }
  }

  /**
   * If one of the client's own pages is shown in place of the home page, asks at once whether the home page answers,
   * and then goes back to it. Called too when such a page asks whether there is a network.
   */
  checkHomePage(): void {
    if (this.isWaiting) this.wayBack.checkNow();
  }

  /** Does nothing while the home page itself is shown. */
  reload(): void {
    const { url } = this.page;
    const mark = localData.get('offlineCachOrErrorPage') as { state?: unknown } | undefined;
    if (mark?.state !== 'yes' && url.toLowerCase().indexOf('error') <= 0) return;
    IpcLog.info('v1', '课前页重新加载页面');
    if (!isErrorPage(url)) this.showOnlinePage();
    // The offline page has the downloaded lessons, and leads back to the home page too.
    else if (isOffline()) this.showOfflinePage();
    else this.wayBack.checkNow();
  }

  /**
   * Called when the engine reports a network again, or when the student wants to try. The router is often back long
   * before the service can be reached, so the page that stands in for the home page stays until the home page answers.
   */
  goOnline(): void {
    IpcLog.info('v1', '在线');
    this.cancelGoingOffline();
    if (isFallbackPage(this.page.url)) {
      this.wayBack.checkNow();
      return;
    }
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_ONLINE);
    appState.setState(STATE.APP.IS_ONLINE, 'online');
  }

  /**
   * Called when a page reports that the network is lost. Only the report of the home page changes what is shown; during
   * a class it is remembered, and takes effect after the class. A game needs no network, because it is on the disk: the
   * home page goes offline only after the game, if there is still no network.
   */
  goOffline(pageId: number | string): void {
    IpcLog.info('v1', '离线', runtimeConfig.appOfflineMainHome);
    this.cancelGoingOffline();
    if (beforeClassBvManager.isCovered) {
      this.cancelGoingOffline = beforeClassBvManager.gameEvents.once('uncovered', () =>
        this.goOffline(pageId),
      );
      return;
    }
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_OFFLINE);
    if (pageId !== this.page.id) return;
    appState.setState(STATE.APP.IS_ONLINE, 'offline');
    if (isClassroomOpen()) IpcLog.info('v1', '离线，但教室已打开,不操作mainWidows');
    else if (!isOfflineHome(this.page.url)) this.showOfflinePage();
  }
}

const isOffline = () => appState.getState(STATE.APP.IS_ONLINE) === 'offline';

const reloadHomePage = () =>
  windowAdapter.beforeClassLoadURL(appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL));

/**
 * Whether a second window is open, not counting the launch window and developers' windows. Usually it is a classroom's.
 * The update window counts too, because it takes the place of the home window.
 */
const isClassroomOpen = () =>
  appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD) &&
  listStudentsWindows().filter(window => !isLaunchWindow(window)).length > 1;

const isHomeReachable = async () => (await requestStatusOutsideClass()) < 400;

/** As `requestHomeStatus`, but infinite during a class or a downloaded lesson, which must not be interrupted. */
async function requestStatusOutsideClass(): Promise<number> {
  const status = isClassroomOpen() ? Number.POSITIVE_INFINITY : await requestHomeStatus(false);
  return isClassroomOpen() ? Number.POSITIVE_INFINITY : status;
}

/** A script that sends the local storage of its page to the client, which gives it to the offline home page. */
export function offlineStorage(): string {
  return `DacetClient.invokeMethod('qelLocalStorage',
  Object.keys(localStorage).map(key => ({ key, val: localStorage.getItem(key) })))`;
}

/**
 * Copies the local storage of the service's home page. The client's own pages are left out: they have only a copy of
 * it.
 */
export function takeStorageSnapshot(page: Page): void {
  if (isFallbackPage(page.url)) return;
  page.executeJavaScript(offlineStorage()).catch(error => IpcLog.error('v1', 'qelLocalStorage', error));
}
