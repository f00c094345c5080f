import { BwLog } from '../base/log/logger';
import { NORMAL_SIZE, studentAppConfig } from '../config';
import { behaviorLog, performanceInstance } from '../monitoring/reports/reports';
import { apmTool } from '../monitoring/senders/apm';
import { classifyAddress } from '../network';
import { application, windows } from '../shell';
import { ShellError } from '../shell/tools/errors';
import type { Window, WindowOptions } from '../shell/types';
import { FlowHookId, IAPMToolPointName } from '../vocabulary';
import { toPageOptions } from './bridge-scripts';
import { _isTips_, decodePath, loadLocalPage } from './loadable-address';
import { BW_WEB_PREFERENCE_OPTIONS, type PageSettings } from './page-settings';
import { toggleWholeScreen } from './whole-screen';

/** The default options of every named or registered window. */
export const BW_OPTIONS = {
  ...NORMAL_SIZE,
  minWidth: NORMAL_SIZE.width,
  minHeight: NORMAL_SIZE.height,
  frame: false,
  show: true,
  resizable: false,
  movable: false,
  skipTaskbar: false,
} as const satisfies WindowOptions;

/** What the controller does for the windows of one kind. */
export interface ControllerOptions {
  /** Closing the window ends the client. */
  quitsOnClose: boolean;
  /** The page learns its window's id as `ele_winId`. */
  injectsWindowId: boolean;
  /** Every finished load is measured. */
  reportsLoads: boolean;
}

const DEFAULT_OPTIONS: ControllerOptions = { quitsOnClose: true, injectsWindowId: true, reportsLoads: true };

/** Owns one window: makes it, loads it, reports what happens to it, ends it. */
export class WindowController {
  protected readonly log = BwLog;
  /** Stays after the window has gone; a new `_create` replaces it. */
  BW: Window | null = null;
  startTime = 0;
  private readonly options: ControllerOptions;

  constructor(
    readonly bwName: string,
    options: Partial<ControllerOptions> = {},
  ) {
    this.options = { ...DEFAULT_OPTIONS, ...options };
  }

  _create(options: WindowOptions = {}, settings: PageSettings = {}): Window {
    this.startTime = Date.now();
    const window = windows.create({
      ...BW_OPTIONS,
      ...options,
      ...toPageOptions({ ...BW_WEB_PREFERENCE_OPTIONS, ...settings }, studentAppConfig._getUserAgent()),
    });
    this.BW = window;
    this.log.info(`创建bw, bw Name: ${this.bwName}`);
    return window;
  }

  /** The window; throws when there is none. */
  protected get currentWindow(): Window {
    if (!this.BW) throw new Error(`there is no window "${this.bwName}"`);
    return this.BW;
  }

  /** Whether there is a window that has not gone. */
  get isOpen(): boolean {
    return this.BW !== null && !this.BW.isDestroyed;
  }

  /** Log lines call the window by `label`. */
  _listener(label = this.bwName): void {
    const { currentWindow: window, log } = this;
    if (this.options.injectsWindowId) this._injectJavaScript(`globalThis.ele_winId = ${window.id}`);
    window.on('show', () => log.info(`${label} 显示`));
    window.on('close', () => this.onClose(window, label));
    window.on('unresponsive', () => log.info(`${label} 页面无响应`));
    window.on('responsive', () => log.info(`${label} 页面恢复响应`));
    window.on('restore', () => log.info(`${label} 从最小化恢复`));
    this.listenToPage(window, label);
  }

  private onClose(window: Window, label: string): void {
    this.log.info(`${label} 即将关闭`);
    if (window.page.isDevToolsOpen()) window.page.closeDevTools();
    if (this.options.quitsOnClose) application.quit();
  }

  private listenToPage({ page }: Window, label: string): void {
    const { log } = this;
    page.on('bridge-error', (script, error) => {
      log.error(`${label} bridge script 加载失败, 路径: ${script}`, error);
      this.reportFlow(FlowHookId.CRASHED);
    });
    page.on('did-finish-load', () => {
      log.info(`${label} 页面加载完成, url: ${page.url}`);
      if (this.options.reportsLoads) this.apmReport({ duration: Date.now() - this.startTime });
    });
    page.on('did-fail-load', ({ code, description, url, isMainFrame }) => {
      log.error(
        `${label}加载失败,error code:${code}, error description:${description}, validate URL:${url}, isMainFrame:${isMainFrame}`,
      );
      this.reportFlow(FlowHookId.CRASHED);
    });
  }

  private reportFlow(hookid: number): void {
    performanceInstance.bwbvReport({ hookid, name: this.bwName });
  }

  apmReport(fields: Record<string, unknown>): void {
    apmTool._log2APMV2({ point: IAPMToolPointName.BW_MANAGER, type: 'after', name: this.bwName, ...fields });
  }

  /** Takes a page address or a file; returns at once, failures are logged. */
  _loadURL(address: string): void {
    this.load(address, classifyAddress(address));
  }

  protected load(address: string, kind: 'page' | 'file', failureText = 'load url error'): void {
    const { page } = this.currentWindow;
    const startLoad = async () =>
      kind === 'page' ? page.loadURL(_isTips_(address)) : loadLocalPage(page, decodePath(address));
    startLoad().catch(error => {
      // The listener for "did-fail-load" has logged this failure already.
      if (error instanceof ShellError && error.kind === 'load-failed') return;
      this.log.error(`${failureText}, error detail: `, error);
    });
  }

  _show(): void {
    this.log.info(`显示bw: ${this.bwName}`);
    this.BW?.show();
  }

  _hide(): void {
    this.log.info(`隐藏bw: ${this.bwName}`);
    this.currentWindow.hide();
  }

  /** Asks the window to close; the close handling follows. */
  _closeBw(): void {
    this.log.info(`关闭bw: ${this.bwName}`);
    this.BW?.close();
  }

  /** Ends the window silently: the client goes on. */
  _destroy(): void {
    this.log.info(`销毁bw: ${this.bwName}`);
    behaviorLog.closeListenTask();
    this.reportFlow(FlowHookId.DESTORYED);
    this.currentWindow.destroy();
  }

  /** Takes every view out of the window; the views live on. */
  _removeBv(): void {
    for (const view of [...this.currentWindow.views]) {
      this.log.info(`${this.bwName} 移除bv: ${view.id}`);
      this.currentWindow.removeView(view);
    }
  }

  _max(): void {
    toggleWholeScreen(this.currentWindow);
  }

  _setBackGroundColor(color: string): void {
    this.currentWindow.setBackgroundColor(color);
  }

  _getContentSize(): [width: number, height: number] {
    const { width, height } = this.currentWindow.getContentSize();
    return [width, height];
  }

  _setZoomFactor(factor?: number): void {
    this.currentWindow.page.zoomFactor = factor || 1;
  }

  _injectCss(css: string): void {
    this.currentWindow.page
      .insertCSS(css)
      .catch(error => this.log.error(`${this.bwName} 注入css失败`, error));
  }

  _removeInjectCss(key: string): void {
    this.currentWindow.page
      .removeInsertedCSS(key)
      .catch(error => this.log.error(`${this.bwName} 移除css失败`, error));
  }

  /** Runs once the page has stopped loading, after the scripts given before it. */
  _injectJavaScript(code: string, userGesture = true): void {
    this.currentWindow.page.executeJavaScript(code, userGesture).then(
      () => this.log.info(`${this.bwName} 注入js成功`),
      (error: Error) => this.log.error(`${this.bwName} 注入js失败`, error.message, error.stack),
    );
  }

  _openDevTools(): void {
    this.currentWindow.page.openDevTools();
  }

  _closeDevTools(): void {
    if (this.currentWindow.page.isDevToolsOpen()) this.currentWindow.page.closeDevTools();
  }

  _getFocusedWindow(): Window | null {
    const focusedWindow = windows.focused();
    if (focusedWindow) this.log.info(`当前聚焦窗口: ${focusedWindow.id}`);
    return focusedWindow;
  }

  _getAllWindow(): Window[] {
    return windows.all();
  }
}
