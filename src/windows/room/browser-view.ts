import { roomControllerEvent } from '../../base/events/event-bus';
import { BvLog, feLogger } from '../../base/log/logger';
import { studentAppConfig } from '../../config';
import { performanceInstance } from '../../monitoring/reports/reports';
import { classifyAddress } from '../../network';
import { windows } from '../../shell';
import type { Page, ProcessGoneDetails, Rectangle, View, Window } from '../../shell/types';
import { BrowserViewType, ContainerName, CR_TYPE, CRASH_TYPE, FlowHookId, VERSION } from '../../vocabulary';
import type { BrowserViewInfo } from '../../vocabulary/contracts/second-generation';
import { bridgeScript, toPageOptions } from '../bridge-scripts';
import { closeMode, openMode } from '../eye-protection';
import { _isTips_, loadLocalPage } from '../loadable-address';
import { type Capture, getScreenShot } from '../page-capture';
import type { PageSettings } from '../page-settings';

/** In-class pages are transparent: what lies below a view shows wherever its page paints nothing. */
const defaultViewWebPreferences = (): PageSettings => ({
  systemModulesInFrames: true,
  isolation: false,
  sandbox: true,
  autoplay: true,
  transparent: true,
  bridge: bridgeScript('bv'),
});

/** The game engine in the course container logs very much. Only its lines that begin with this are kept. */
const COURSE_LOG_PREFIX = '[CocosFramework][logcat]';

export interface ViewSettings {
  window: Window;
  webPreferences?: PageSettings;
  zIndex?: number;
  type?: string;
  sourceType?: number;
}
export interface ViewLoadOptions {
  query?: Record<string, unknown>;
}

/** One view of a classroom window. Raising, attaching and loading log their failures and never throw. */
export class QELBrowserView {
  readonly view: View;
  zIndex: number | undefined;
  readonly type: string;
  readonly sourceType: number | undefined;
  private window: Window | null;
  private isTinted = false;
  isDestroyed = false;

  constructor(
    { window, webPreferences = {}, zIndex, type, sourceType }: ViewSettings,
    public name: string,
  ) {
    const settings = { ...defaultViewWebPreferences(), ...webPreferences };
    this.window = window;
    this.zIndex = zIndex;
    this.type = type ?? name;
    this.sourceType = sourceType;
    this.view = windows.createView(toPageOptions(settings, studentAppConfig._getUserAgent()));
    this.reportPageEvents();
  }

  get page(): Page {
    return this.view.page;
  }
  get id(): number {
    return this.view.id;
  }
  get parentId(): number | undefined {
    return this.window?.id;
  }
  get url(): string {
    return this.page.url;
  }
  get bounds(): Rectangle {
    return this.view.getBounds();
  }
  /** Whether it is in its window now; a hidden view is not. */
  get isAttached(): boolean {
    return this.window?.views.some(({ id }) => id === this.id) ?? false;
  }

  /** The record that pages get of the view. */
  get info(): BrowserViewInfo {
    const { id, name, url, bounds: bounding, zIndex, parentId } = this;
    return { id, name, url, bounding, zIndex, parentId };
  }

  setName(name: string): void {
    this.name = name;
  }

  setWindow(window: Window): void {
    this.window = window;
  }

  private reportPageEvents(): void {
    const { page } = this;
    page.on('console-message', ({ text }) => {
      if (this.name !== ContainerName.courseContainer || text.startsWith(COURSE_LOG_PREFIX)) {
        feLogger(`【${this.name}】`, text);
      }
    });
    page.on('did-fail-load', ({ code, description }) => {
      BvLog.error(`BV_加载页面失败_did-fail-load:${code} ${description}`);
      this.reportCrashed();
    });
    page.on('responsive', () => BvLog.info(`BV 渲染进程卡死恢复 name:${this.name}`));
    page.on('unresponsive', () => {
      BvLog.error(`BV 渲染进程卡死 name:${this.name}`);
      this.reportCrashed();
    });
    page.on('process-gone', details => this.onProcessGone(details));
  }

  private reportCrashed(): void {
    performanceInstance.bwbvReport({ hookid: FlowHookId.CRASHED, name: this.name, type: this.type });
  }

  private onProcessGone(details: ProcessGoneDetails): void {
    this.reportCrashed();
    performanceInstance.crashReport({
      cr: CR_TYPE.BV,
      elename: this.name,
      eletype: CRASH_TYPE.IN_CLASS,
      elereason: details.reason,
      eleversion: VERSION.new,
    });
    roomControllerEvent.emit('render-process-gone', { name: this.name, ...details });
  }

  /** Parks the view below the visible part of its window. */
  setOffset(): void {
    this.attempt('偏移', window => {
      this.view.setBounds({ ...this.bounds, y: window.getContentSize().height });
    });
  }

  /** Raises the view above all others of the window; returns whether it got there. */
  set2Top(): boolean {
    return this.attempt('置顶', window => window.raiseView(this.view));
  }

  /** Puts the view into its window, above the views that are there already. */
  show(): boolean {
    return this.attempt('显示', window => window.addView(this.view));
  }

  /** Takes the view out of its window. Its page goes on running. */
  hide(): boolean {
    return this.attempt('隐藏', window => window.removeView(this.view));
  }

  private attempt(step: string, change: (window: Window) => void): boolean {
    BvLog.debug(`${step}_开始_type:${this.type},name:${this.name}`);
    try {
      if (this.window) change(this.window);
      BvLog.debug(`${step}_结束`);
      return this.window !== null;
    } catch (error) {
      BvLog.error(`${step}异常: name:${this.name} ,${(error as Error).message}`);
      return false;
    }
  }

  destroy(): void {
    this.isDestroyed = true;
    this.view.destroy();
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    this.view.setBounds({ x, y, width, height });
  }

  autoSize(): void {
    this.view.setAutoResize({ width: true, height: true });
  }

  getScreenShot(): Promise<Capture> {
    return getScreenShot(this.view);
  }

  /** Tints the page, unless it is an overlay: overlays are transparent, and the lesson below them is tinted already. */
  openProtectionEyeMode(color?: string, seconds?: number): void {
    if (this.isTinted || this.type === BrowserViewType.UIBV) return;
    this.isTinted = true;
    void openMode(this.page, color, seconds);
  }

  closeProtectionEyeMode(): void {
    if (!this.isTinted) return;
    this.isTinted = false;
    void closeMode(this.page);
  }

  /** A page address carries its arguments; a file gets them from the options. */
  loadURL(url: string, options: ViewLoadOptions = {}): void {
    BvLog.info(`加载loadURL_${url}, ${JSON.stringify(options)}`);
    this.load(url, options).catch((error: Error) => BvLog.error(`加载URL_异常_${error.message}`));
  }

  private async load(url: string, { query }: ViewLoadOptions): Promise<void> {
    if (classifyAddress(url) === 'page') return this.page.loadURL(_isTips_(url));
    const [path = ''] = url.split('?');
    return loadLocalPage(this.page, path, { query: toTextValues(query) });
  }

  reload(): void {
    this.page.reload();
  }

  openDevTools(): void {
    this.page.openDevTools();
  }

  executeScript(code: string): Promise<unknown> {
    return this.page.executeJavaScript(code, true);
  }

  /** Runs after every load that finishes. */
  finishLoad(listener: () => void): void {
    this.page.on('did-finish-load', listener);
  }

  failLoad(listener: (code: number, description: string) => void): void {
    this.page.on('did-fail-load', ({ code, description }) => listener(code, description));
  }
}

function toTextValues(query: Record<string, unknown> = {}): Record<string, string> {
  const definedEntries = Object.entries(query).filter(([, value]) => value !== undefined);
  return Object.fromEntries(definedEntries.map(([name, value]) => [name, String(value ?? '')]));
}
