import { join } from 'node:path';
import { logEvent } from '../base/events/event-bus';
import { tryCatchDecorator } from '../base/events/guard';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { inBackground } from '../base/log/background';
import { BeforeClassLog, feLogger } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { isMac, isWindows } from '../base/tools/environment';
import { runtimeConfig, STATIC_PATH } from '../config';
import { perfManager, performanceInstance, pointName, tracingInstance } from '../monitoring/reports/reports';
import { classifyAddress } from '../network';
import { application, windows } from '../shell';
import type { Window } from '../shell/types';
import { BEFORE_BROWSERVIEW_TYPE, CR_TYPE, CRASH_TYPE } from '../vocabulary';
import { bridgeScript } from '../windows/bridge-scripts';
import { endLaunchWindow } from '../windows/launch-window';
import { formatUnCode } from '../windows/loadable-address';
import { DRAWING_LIMIT_MS, whenDrawn, whenFilled } from '../windows/page-content';
import { WindowController } from '../windows/window-controller';
import {
  type HomePageList,
  isErrorPage,
  isFallbackPage,
  isLaunchLink,
  pageListURL,
  replacePublicSite,
} from './home-address';
import { injectDragText, injectNetworkText, injectPPApiText, injectResetHash } from './home-scripts';
import { upcalls } from './upcalls';
import { beforeClassBvManager } from './views/before-class-view-manager';

const SHOW_ANYWAY_AFTER_MS = 5000;
const NEXT_FRAME_LIMIT_MS = 500;
const FILLING_LIMIT_MS = 1000;
const FULL_SCREEN_DELAY_MS = 100;
const UPGRADE_NOTICE_DELAY_MS = 1000;
/** How long the home window waits for the last pictures of a page whose document is ready. */
const PICTURES_LIMIT_MS = 3000;

/** The two generations of the window manager give the home window different host objects. */
const GENERATIONS = {
  new: { script: 'home-isolated', isolation: true, systemModulesInFrames: false },
  old: { script: 'home', isolation: false, systemModulesInFrames: true },
} as const;
export type WindowGeneration = keyof typeof GENERATIONS;

/** The window of the service's home page, where the student signs in and picks a lesson. */
export class BeforeClassWindow extends WindowController {
  netWorkStatus = false;
  /** A room is shown in place of the home window, whose page may still be loading. */
  isReplaced = false;
  /**
   * Arguments of the last start with a launch link. Kept until the home page has loaded with the link, maybe much
   * later.
   */
  private launchArguments: readonly string[] = [];
  private picturesTimer: NodeJS.Timeout | undefined;
  private hasFinishedPage = false;

  constructor(readonly generation: WindowGeneration = 'new') {
    super('beforeClass');
  }

  bootstrap(): void {
    this.launchArguments = application.argv;
    this.instance();
  }

  get pageList(): HomePageList {
    return pageListURL(this.launchArguments);
  }

  /** Reports tell the two generations apart. */
  override apmReport(fields: Record<string, unknown>): void {
    super.apmReport({ type: this.generation === 'new' ? 'after' : 'before', ...fields });
  }

  @tryCatchDecorator()
  instance(): void {
    if (appState.getState(STATE.HOME.IS_RELOAD) !== 1) BeforeClassLog.info('[课前页]ipc创建结束');
    appState.setState(STATE.HOME.IS_RELOAD, 0);
    this.netWorkStatus = appState.getState(STATE.APP.IS_ONLINE) === 'online';
    const window = this.createWindow();
    try {
      upcalls.startPageActions(window);
      this.loadFormatWebURL(this.chooseFirstAddress());
      this._listener();
      this.addEventListener();
    } catch (error) {
      // `tryCatchDecorator` calls this method again, so the hidden window of this attempt has to go.
      window.destroy();
      throw error;
    }
  }

  private createWindow(): Window {
    const { script, ...settings } = GENERATIONS[this.generation];
    return this._create(
      {
        show: false,
        movable: true,
        title: runtimeConfig.appTitle,
        icon: join(STATIC_PATH, runtimeConfig.icon),
        // The colour of the launch window, until there is a page to see.
        backgroundColor: runtimeConfig.appLaunchColor,
      },
      { ...settings, bridge: bridgeScript(script) },
    );
  }

  private chooseFirstAddress(): string {
    const { online, offline } = this.pageList;
    const address = this.netWorkStatus ? online : offline;
    if (this.netWorkStatus || !isMac || classifyAddress(address) === 'page') return address;
    BeforeClassLog.info(`[课前页] file://${address}`);
    return `file://${address}`;
  }

  /** Loads the home page, or the page that replaces it. A page that takes too long is shown as far as it is. */
  @tryCatchDecorator()
  loadFormatWebURL(requestedUrl: string): void {
    const window = this.currentWindow;
    const url = replacePublicSite(requestedUrl);
    setTimeout(() => this.showUnfinished(window), SHOW_ANYWAY_AFTER_MS);
    appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, url);
    appState.setState(STATE.HOME.BEFORE_CLASS_BW_ID, window.page.id);
    const loadableUrl = formatUnCode(url);
    BeforeClassLog.info(`[课前页] 加载地址: ${loadableUrl}`);
    this._loadURL(loadableUrl);
  }

  private showUnfinished(window: Window): void {
    if (appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD)) {
      BeforeClassLog.info('[课前页] IS_BeforeClassFinishLoad = true');
    } else if (!window.isDestroyed) {
      this.showWindow();
    }
  }

  getMainWindow(): Window | undefined {
    if (!this.BW) BeforeClassLog.info('获取课前窗口实例失败');
    return this.BW ?? undefined;
  }

  @tryCatchDecorator()
  addEventListener(): void {
    this.listenToWindow(this.currentWindow);
    this.listenToHomePage(this.currentWindow);
  }

  private listenToWindow(window: Window): void {
    window.on('enter-html-full-screen', () => this.followFullScreen(window, true));
    window.on('leave-html-full-screen', () => this.followFullScreen(window, false));
    window.on('focus', () => {
      BeforeClassLog.info('[课前页]聚焦');
      window.page.zoomFactor = 1;
      this.resetSize(window);
    });
    window.on('restore', () => {
      BeforeClassLog.info('[课前页]最小化恢复');
      this.resetSize(window);
    });
    window.on('show', () => window.page.send('bwEvent', 'show'));
    window.on('hide', () => window.page.send('bwEvent', 'hide'));
  }

  private followFullScreen(window: Window, isFullScreen: boolean): void {
    BeforeClassLog.info(isFullScreen ? '[课前页]html api 进入全屏' : '[课前页]html api 退出全屏');
    setTimeout(() => {
      if (window.isDestroyed) return;
      if (isFullScreen) window.setResizable(true);
      window.setFullScreen(isFullScreen);
      if (isFullScreen) window.maximize();
      else window.setResizable(false);
    }, FULL_SCREEN_DELAY_MS);
  }

  /** Sets the window to its smallest size, which it gets for a size of 0. A maximised window stays as it is. */
  private resetSize(window: Window): void {
    if (!isMac && !window.isMaximized() && !window.isFullScreen()) window.setSize(0, 0);
  }

  private listenToHomePage(window: Window): void {
    const { page } = window;
    page.on('console-message', ({ text }) => feLogger('【课前页 BW】', text));
    // The last page stays in sight until the next one shows something, because the window would be white meanwhile.
    window.keepPicture(async () => {
      await new Promise<void>(resolve => {
        page.once('dom-ready', resolve);
        // A file that is saved never becomes a page.
        page.once('did-stop-loading', resolve);
      });
      await whenFilled(page, NEXT_FRAME_LIMIT_MS);
    });
    page.on('did-stop-loading', () => window.setTitle(runtimeConfig.appTitle));
    page.on('did-fail-load', () => {
      tracingInstance.log('beforeclassresult', -1);
      BeforeClassLog.info('[课前页]mainWindow加载失败或取消加载');
    });
    page.on('dom-ready', () => {
      this.onDocumentReady();
      this.picturesTimer = setTimeout(() => this.onLoaded(window), PICTURES_LIMIT_MS);
    });
    page.on('did-navigate', () => {
      clearTimeout(this.picturesTimer);
      this.hasFinishedPage = false;
      BeforeClassLog.info('[课前页]bw-did-navigate');
    });
    page.on('did-finish-load', () => this.onLoaded(window));
    page.on('process-gone', ({ reason }) => this.onPageLost(reason));
  }

  /** A launch link is followed once. Later loads of the home page go without it, also those after a lost process. */
  forgetLink(): void {
    if (!this.launchArguments.some(isLaunchLink)) return;
    this.launchArguments = [];
    appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, replacePublicSite(this.pageList.online));
  }

  private onPageLost(reason: string): void {
    clearTimeout(this.picturesTimer);
    appState.setState(STATE.HOME.IS_RELOAD, 1);
    performanceInstance.crashReport({
      cr: CR_TYPE.BW,
      elename: 'new-front-win-client',
      eletype: CRASH_TYPE.BEFORE_CLASS,
      elereason: reason,
    });
  }

  private onDocumentReady(): void {
    perfManager.mark(pointName.beforeClassDomReady);
    BeforeClassLog.info('[课前页]bw-dom-ready');
    if (appState.getState(STATE.HOME.IS_BEFORE_CLASS_READY)) return;
    appState.setState(STATE.HOME.IS_BEFORE_CLASS_READY, true);
    this.BeforeClassReady();
  }

  /** Runs once for each document: when it has finished, or when only pictures are missing for a while. */
  private onLoaded(window: Window): void {
    if (this.hasFinishedPage) return;
    this.hasFinishedPage = true;
    clearTimeout(this.picturesTimer);
    BeforeClassLog.info('[课前页]bw-did-finish-load');
    if (!isFallbackPage(window.page.url)) this.forgetLink();
    this.setWindowHandle();
    this._injectJavaScript(injectNetworkText());
    this._injectCss(injectDragText());
    this._injectJavaScript(injectResetHash());
    inBackground('background of the home window', this.setPageBackground(window));
    if (isErrorPage(window.page.url)) {
      this.showWindow();
    } else if (appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD)) {
      BeforeClassLog.info('[课前页]首次加载已完成');
    } else {
      this.onFirstLoaded();
    }
    window.setTitle(runtimeConfig.appTitle);
  }

  /**
   * Pages that have no background of their own expect a white one. It is set only when there is something to see on it:
   * a page that is drawn late on a busy computer would leave the window white until then.
   */
  private async setPageBackground(window: Window): Promise<void> {
    await whenFilled(window.page, DRAWING_LIMIT_MS);
    if (!window.isDestroyed) window.setBackgroundColor('white');
  }

  /** Called once in a process, when the client has reached its home page for the first time. */
  private onFirstLoaded(): void {
    appState.setState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD, true);
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_INDEXED_LAUNCHED);
    const loadTimeMs = Date.now() - appState.getState(STATE.PERFORMANCE.APP_READY_TIME);
    appState.setState(STATE.PERFORMANCE.TIME_MAIN_SHOW, loadTimeMs);
    tracingInstance.log('beforeclasstime', loadTimeMs / 1000);
    tracingInstance.log('beforeclassresult', 1);
    BeforeClassLog.info(`[课前页]页面打开时长：${loadTimeMs / 1000}秒`);
    this.noticeCheckAppUpgrade();
    logEvent.emitAsync('MainWindowReady');
    const { page } = this.currentWindow;
    // Until the page shows something, the launch window is the better thing to see.
    const whenPageFilled = whenFilled(page, FILLING_LIMIT_MS);
    inBackground(
      'first look at the home page',
      whenPageFilled.then(() => page.isDestroyed || this.showWindow()),
    );
  }

  /** While an update is offered the window stays hidden; the launch window goes either way. */
  showWindow(): void {
    const window = this.currentWindow;
    if (appState.getState(STATE.APP.IS_OPEN_UPDATE_WINDOW) === 1) {
      BeforeClassLog.info('[课前页]：版本更新进行中，不显示主窗口');
      window.hide();
    } else if (!this.isReplaced && !window.isVisible()) {
      perfManager.mark(pointName.showBeforeClass);
      BeforeClassLog.info('[课前页]：显示mainWindow ');
      window.show();
    }
    // Needed too when other code has shown the window already, for example after a class that was refused.
    inBackground('end of the launch window', this.replaceLaunchWindow(window));
  }

  /** Ends the launch window, but not before there is something to see in its place. */
  private async replaceLaunchWindow(window: Window): Promise<void> {
    await window.whenShown();
    await whenDrawn(window.page, NEXT_FRAME_LIMIT_MS);
    endLaunchWindow();
  }

  @tryCatchDecorator()
  BeforeClassReady(): void {
    upcalls.prepareClassroom();
  }

  /** Sends the system information to the home page, which then checks for an update. */
  noticeCheckAppUpgrade(): void {
    try {
      const { page } = this.currentWindow;
      const system = appState.getState(STATE.APP.QEL_SYS_INFO);
      if (!system) throw new Error('the system information is not there yet');
      // Changes the record itself, not a copy, because slow facts about the computer are still being added to it.
      system.fromid = page.id;
      BeforeClassLog.info('[课前页]：通知课前检查APP升级');
      setTimeout(() => page.send('SystemInfo', system), UPGRADE_NOTICE_DELAY_MS);
    } catch (error) {
      BeforeClassLog.error('[课前页]：升级检查错误', error);
    }
  }

  /**
   * Called when the client is started again: opens the new launch link here, and brings the student's window to the
   * front.
   */
  @tryCatchDecorator()
  secondInstance(argv: readonly string[]): void {
    const window = this.currentWindow;
    if (argv.some(isLaunchLink)) {
      this.launchArguments = argv;
      // This may lead away from the offline page. Without a network the load fails, and that page comes back.
      appState.setState(STATE.APP.IS_ONLINE, 'online');
      // Pages that lie over the home page would hide it.
      for (const { id } of beforeClassBvManager.getAllBrowserViewsByType(BEFORE_BROWSERVIEW_TYPE.COMMON_BV))
        inBackground('end of a view', beforeClassBvManager.destroyBrowserView(id));
      const url = replacePublicSite(this.pageList.online);
      // If the page hangs or crashes before the new one is there, it is loaded again from this address.
      appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, url);
      window.page.loadURL(url).catch(error => BeforeClassLog.error('[课前页] 二次实例加载失败', error));
    }
    // In class the home window is hidden.
    const frontWindow = window.isVisible()
      ? window
      : (windows.all().findLast(other => other.isVisible()) ?? window);
    // A student who starts the client again wants to see it.
    if (!frontWindow.isVisible() && appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD))
      frontWindow.show();
    if (frontWindow.isMinimized()) frontWindow.restore();
    if (!frontWindow.isFocused()) frontWindow.focus();
  }

  /** Only Windows has had embedded plug-ins that draw into the window. */
  setWindowHandle(): void {
    if (isWindows && !Number(runtimeConfig.disablePPAPI)) {
      this._injectJavaScript(injectPPApiText(this.getWindowHandle()));
    }
  }

  getWindowHandle(): number {
    return new Int32Array(this.currentWindow.getNativeHandle().slice(0, 4).buffer)[0] ?? 0;
  }
}
