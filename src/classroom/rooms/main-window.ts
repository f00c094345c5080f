import { join } from 'node:path';
import { roomControllerEvent } from '../../base/events/event-bus';
import { inBackground } from '../../base/log/background';
import { BwmLog } from '../../base/log/logger';
import { isMac } from '../../base/tools/environment';
import { sleep } from '../../base/tools/tasks';
import { NORMAL_SIZE, runtimeConfig, STATIC_PATH, studentAppConfig } from '../../config';
import { behaviorLog, performanceInstance } from '../../monitoring/reports/reports';
import { apmTool } from '../../monitoring/senders/apm';
import { round } from '../../monitoring/senders/values';
import { classifyAddress } from '../../network';
import { application, windows } from '../../shell';
import { LOAD_ABORTED, ShellError } from '../../shell/tools/errors';
import { within } from '../../shell/tools/time-limit';
import type {
  Page,
  ProcessGoneDetails,
  Rectangle,
  Size,
  Transferable,
  Unsubscribe,
  Window,
  WindowEvents,
  WindowOptions,
} from '../../shell/types';
import {
  BrowserViewNameAlias,
  ContainerFlag,
  CR_TYPE,
  CRASH_TYPE,
  ExitRoomCloseType,
  FlowHookId,
  MainWindowOptions,
  TargetType,
  VERSION,
} from '../../vocabulary';
import type { EmitExtInfo, EyeMode, ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import { Events } from '../../vocabulary/emitter';
import { bridgeScript, toPageOptions } from '../../windows/bridge-scripts';
import { closeMode, openMode } from '../../windows/eye-protection';
import { _isTips_, loadLocalPage } from '../../windows/loadable-address';
import { setMenu } from '../../windows/mac';
import type { BrowserViewOptions } from '../../windows/room/browser-view-create';
import { BrowserViewManager } from '../../windows/room/browser-view-manager';
import { toggleWholeScreen } from '../../windows/whole-screen';

/** Names the page that has sent a message. */
export type MessageSource = EmitExtInfo;
export type BusListener = (eventName: string, data: Transferable, source: MessageSource) => unknown;
/** A view's name, or a record; an empty record means every view. */
export type BusTarget = string | { targetId?: number; targetName?: string };

/** How long a closing window waits for each of its pages to save its data. */
const LAST_WORK_LIMIT_MS = 500;

/** How long the processor use of a page that hangs is measured. */
const MEASURING_TIME_MS = 2000;

/** Whether a load has failed only because another load replaced it. A page still comes then. */
export const isLoadReplaced = (error: unknown) => error instanceof ShellError && error.code === LOAD_ABORTED;

/** One classroom window with its views, and the messages between its pages and the services of the class. */
export class MainWindow {
  currentWindow: Window | null = null;
  browserViewManager: BrowserViewManager | null = null;
  /** Called with the page of the view that shows the classroom, as soon as the view is made. */
  onRoomView: (page: Page) => void = () => {};
  /**
   * Emits "close" while the window's views are still there. Later listeners of the window's own "close" event run when
   * the courseware has gone.
   */
  readonly closeEvents = new Events<Pick<WindowEvents, 'close'>>();
  private listeners: BusListener[] = [];
  private eyeModeOptions: EyeMode = { isOpen: false };
  /** All window sizes that pages have been given. They may be outdated, because the window may have grown since. */
  private readonly reportedSizes = new Set<string>();

  /** Returns undefined if the window can't be made. */
  createWindow(options: WindowOptions, script = 'bw'): Window | undefined {
    report(FlowHookId.CREATE);
    try {
      const window = this.createPureWindow(options, script);
      this.browserViewManager = new BrowserViewManager(window);
      this.watch(window);
      return window;
    } catch (error) {
      BwmLog.error('课中 BW 创建失败: ', error);
      report(FlowHookId.CREATEERROR);
      return undefined;
    }
  }

  private createPureWindow(options: WindowOptions, script: string): Window {
    if (isMac) setMenu();
    const { width, height } = { ...NORMAL_SIZE, ...options };
    const window = windows.create({
      title: runtimeConfig.appTitle,
      icon: join(STATIC_PATH, runtimeConfig.icon),
      minWidth: width,
      minHeight: height,
      ...options,
      width,
      height,
      ...toPageOptions({ bridge: bridgeScript(script) }, studentAppConfig._getUserAgent()),
    });
    this.currentWindow = window;
    BwmLog.info('createPureWindow:执行成功');
    report(FlowHookId.CREATED);
    return window;
  }

  private watch(window: Window): void {
    const { id, page } = window;
    const log = (text: string, ...details: unknown[]) =>
      BwmLog.info(`${text}_bwId:${id}`, page.url, ...details);
    page.on('dom-ready', () => {
      window.setTitle(runtimeConfig.appTitle);
      log('BW页面DomReady');
    });
    page.on('bridge-error', (name, error) => BwmLog.error('bridge script', name, page.url, error));
    page.on('did-start-loading', () => log('BW页面开始加载'));
    page.on('did-finish-load', () => log('BW页面加载完成'));
    page.on('did-fail-load', ({ description }) => {
      BwmLog.error(`BW页面加载失败_bwId:${id}`, page.url, description);
      report(FlowHookId.CRASHED);
    });
    page.on('process-gone', details => this.onProcessGone(details));
    window.on('responsive', () => log('BW页面响应成功'));
    window.on('unresponsive', () => {
      BwmLog.error(`BW页面失去响应_bwId:${id}`, page.url);
      inBackground('processor use of a page that hangs', logProcessorUse(window));
    });
    window.on('restore', () => log('BW页面Restore'));
    window.on('show', () => log('BW页面展示', page.userAgent));
    window.on('close', closing => {
      page.closeDevTools();
      this.closeEvents.emit('close', closing);
      closing.waitFor(this.endPages(page));
    });
    window.on('closed', () => BwmLog.info(`BW页面关闭结束_bwId:${id}`));
  }

  private onProcessGone(details: ProcessGoneDetails): void {
    performanceInstance.crashReport({
      cr: CR_TYPE.BW,
      elename: 'room-container',
      eletype: CRASH_TYPE.IN_CLASS,
      elereason: details.reason,
      eleversion: VERSION.new,
    });
    apmTool._log2APM({ bus_interroom_exit: ExitRoomCloseType.crash });
    report(FlowHookId.CRASHED);
    const crashDetails = { name: MainWindowOptions.NAME, type: ContainerFlag.BW, ...details };
    roomControllerEvent.emit('render-process-gone', crashDetails);
  }

  /** Takes a page address or a file. False when its page could not be loaded. */
  async loadURL(url: string): Promise<boolean> {
    const { currentWindow: window } = this;
    try {
      if (!window) throw new Error('no window');
      const isPage = classifyAddress(url) === 'page';
      const loading = isPage ? window.page.loadURL(_isTips_(url)) : loadLocalPage(window.page, url);
      BwmLog.info(`BW加载URL_结束_${url}`);
      await loading;
      BwmLog.info(isPage ? '[融合教室] - loadURL done' : 'loadFile done', url);
      return true;
    } catch (error) {
      BwmLog.error('BW加载URL_异常_', error);
      return isLoadReplaced(error);
    }
  }

  /** Waits for what pages do on hearing that their window closes, such as saving how far the student has come. */
  private async endPages(page: Page): Promise<void> {
    report(FlowHookId.DESTORY);
    BwmLog.info('退出直播教室_开始');
    page.send('closeClassWindow');
    this.browserViews[BrowserViewNameAlias.ROOM]?.bv.page.send('closeClassWindow');
    // Let the other listeners of the 'close' event send their messages to the pages first.
    await Promise.resolve();
    const pages = Object.values(this.browserViews).map(({ bv }) => bv.page);
    await Promise.all(
      pages.map(viewPage =>
        within(
          viewPage.executeJavaScript('0').catch(() => {}),
          LAST_WORK_LIMIT_MS,
        ),
      ),
    );
    try {
      await this.browserViewManager?.destroy();
      behaviorLog.closeListenTask();
      this.listeners = [];
      report(FlowHookId.DESTORYED);
    } catch (error) {
      BwmLog.error('退出直播教室_异常_', error);
      report(FlowHookId.DESTORYERROR);
    }
  }

  /** Destroys the window, without asking the student or the page whether it may close. */
  async destory(): Promise<void> {
    try {
      this.listeners = [];
      await this.browserViewManager?.destroy();
      this.currentWindow?.destroy();
      BwmLog.info('BW销毁_结束');
    } catch (error) {
      BwmLog.error('BW销毁_异常: ', error);
    }
  }

  didFinishLoad(run: () => void): void {
    this.currentWindow?.page.on('did-finish-load', run);
  }

  setBrowserViewResetZoom(): void {
    if (this.currentWindow) this.currentWindow.page.zoomFactor = 1;
    BwmLog.info('BWBV还原页面缩放比例');
  }

  maxSize(): void {
    if (this.currentWindow) toggleWholeScreen(this.currentWindow);
    BwmLog.info('BW最大化_结束');
  }

  setBackgroundColor(color: string): void {
    this.currentWindow?.setBackgroundColor(color);
  }

  getContentSize(): [width: number, height: number] | undefined {
    const size = this.currentWindow?.getContentSize();
    if (size) this.reportedSizes.add(textOf(size));
    return size && [size.width, size.height];
  }

  // --- messages

  onMainMessage(listener: BusListener): Unsubscribe {
    this.listeners = [...this.listeners, listener];
    return () => {
      this.listeners = this.listeners.filter(other => other !== listener);
    };
  }

  /** Hands a page's message to all services at once. One that is slow or fails doesn't affect the others. */
  send2MainProcess(eventName: string, data: Transferable, source: MessageSource): void {
    for (const listener of this.listeners) {
      const handling = (async () => listener(eventName, data, source))();
      handling.catch(error => BwmLog.error('给主进程发送消息_异常_:', eventName, error));
    }
  }

  /** Sends to the views, or to the window's own page if `target` has its id, as in an answer to that page. */
  send2RenderProcess(eventName: string, data: Transferable, target: BusTarget = {}): void {
    const { targetId, targetName } = typeof target === 'string' ? { targetName: target } : target;
    const view = targetId ? { targetId } : { targetName };
    const name = targetId ? this.browserViewManager?.getBrowserViewNameById(targetId) : targetName;
    const source = { targetName: name, sourceID: -1, sourceContainer: TargetType.MAINPROCESS };
    if (targetId && targetId === this.currentWindow?.page.id) {
      this.send2BWRenderProcess(eventName, data, source);
    } else void this.browserViewManager?.send2BrowserViewMessage(eventName, data, source, view);
  }

  /** Sends to the window's own page. */
  send2BWRenderProcess(eventName: string, data: Transferable, extra?: Transferable): void {
    this.currentWindow?.page.send(eventName, data, extra);
  }

  /** Sends to the room's page; dropped while there is none. */
  send2RoomRenderer(channel: string, data: Transferable): void {
    this.browserViews[BrowserViewNameAlias.ROOM]?.bv.page.send(channel, data);
  }

  // --- views

  get browserViews(): BrowserViewManager['browserViews'] {
    return this.browserViewManager?.browserViews ?? {};
  }

  checkAlive(name: string): boolean {
    return name in this.browserViews;
  }

  addBrowserView(options: BrowserViewOptions) {
    const bounding = this.correctBounds(options.bounding);
    const creationResult = this.browserViewManager?.createBrowserView({ ...options, bounding });
    this.eyeMode();
    const roomView = options.name === BrowserViewNameAlias.ROOM && this.browserViews[options.name];
    if (roomView) this.onRoomView(roomView.bv.page);
    return creationResult;
  }

  /**
   * Corrects the bounds of a view that is to cover the whole window. On a slow computer the window fills the screen
   * only after the page has asked for its size.
   */
  private correctBounds(bounding?: Rectangle): Rectangle | undefined {
    const { reportedSizes, currentWindow: window } = this;
    const coversWindow = bounding?.x === 0 && bounding.y === 0 && reportedSizes.has(textOf(bounding));
    return coversWindow && window ? { ...bounding, ...window.getContentSize() } : bounding;
  }

  async destroyBrowserView(view: ViewIdentifier): Promise<boolean> {
    return (await this.browserViewManager?.destroyBrowserView(view)) ?? false;
  }

  /** Eye protection for all views, also for those that are still to come. */
  eyeMode(options = this.eyeModeOptions): void {
    this.eyeModeOptions = options;
    this.browserViewManager?.eyeMode(options);
    const window = this.currentWindow;
    // A downloaded lesson plays in the window's own page; in other rooms a view covers that.
    if (window?.views.length !== 0) return;
    if (options.isOpen) inBackground('eye protection', openMode(window.page, options.color));
    else inBackground('eye protection', closeMode(window.page));
  }
}

/** Logs the processor use, by which a page in an endless loop differs from one that waits for something. */
async function logProcessorUse({ id, page }: Window): Promise<void> {
  // Each measurement covers the time since the last one.
  await application.metrics();
  await sleep(MEASURING_TIME_MS);
  const metrics = await application.metrics();
  const pid = await page.getOSProcessId();
  const processMetrics = metrics.find(metric => metric.pid === pid);
  if (processMetrics) BwmLog.error(`BW页面失去响应_bwId:${id}`, { cpu: round(processMetrics.cpu) });
}

const textOf = ({ width, height }: Size) => `${width} × ${height}`;
const report = (hookid: FlowHookId) => performanceInstance.bwbvReport({ hookid, name: 'BW' });
