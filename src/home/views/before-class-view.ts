import { BvLog, BvmLog, FeLog } from '../../base/log/logger';
import { isMac } from '../../base/tools/environment';
import { runtimeConfig, studentAppConfig } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { classifyAddress } from '../../network';
import { windows } from '../../shell';
import { LOAD_ABORTED } from '../../shell/tools/errors';
import type { LoadFileOptions, Page, Rectangle, View, Window } from '../../shell/types';
import {
  BEFORE_BROWSERVIEW_TYPE,
  BEFORE_EVENT_NAME,
  BV_FLAG,
  BV_NAME,
  BV_PARENTID_FLAG,
  IStatus,
} from '../../vocabulary';
import type { ViewPlace } from '../../vocabulary/contracts/before-class-views';
import { toPageOptions } from '../../windows/bridge-scripts';
import { loadLocalPage } from '../../windows/loadable-address';
import { evaluateInPage, IS_ERROR_RESPONSE_SCRIPT } from '../../windows/page-content';
import type { PageSettings } from '../../windows/page-settings';
import type { MainEventsCenter } from './events-center';

/** Height of the home page's header, below which views begin. Pixels. */
const HEADER_HEIGHT = 48;
/** Where a container's view begins over the home window. A parked view has the same `y`. */
export const BVInitBounds: Readonly<Rectangle> = { x: 0, y: 47, width: 0, height: 0 };

/** What a view over the home window is made from. */
export interface BeforeClassBVConfig {
  type: BEFORE_BROWSERVIEW_TYPE;
  /** Without a size the view fills the window below the header; `true` keeps it out of later resizing. */
  bounds?: ViewPlace | boolean;
  alias?: string;
}

export interface BeforeClassBVInfo {
  id: number;
  url: string;
  type: BEFORE_BROWSERVIEW_TYPE;
  alias: string;
  bounds: Rectangle;
}

/** One view over the home window. It stays without a size until its page is ready. */
export class BVInstance {
  readonly view: View;
  readonly type: BEFORE_BROWSERVIEW_TYPE;
  readonly staticSize: boolean;
  /** Nobody has asked for a size. */
  private readonly fillsWindow: boolean;
  name: string;
  /** Empty before the first load. */
  url = '';
  bounds: Rectangle;
  /** The page wants to be told before it is closed, and closes the view itself. */
  beforeCloseCallback = false;
  /** False for a code view that is parked beside the window. */
  isInsideWindow = true;
  /** When it was made; reports of one view have it in common. */
  readonly traceID = Date.now();
  /** The last load has failed. The view is hidden then, because it has the engine's error page. */
  hasFailed = false;
  /** The first page is there, so the view has its size. */
  private isReady = false;
  private query: Record<string, string> = {
    os: isMac ? 'macos' : 'stuwin',
    versionCode: String(runtimeConfig.appVersionCode),
    [BV_FLAG]: '1',
  };

  constructor(
    private readonly window: Window,
    private readonly events: MainEventsCenter,
    settings: PageSettings,
    { type, bounds, alias }: BeforeClassBVConfig,
  ) {
    const requestedPlace = bounds && typeof bounds === 'object' ? bounds : {};
    this.type = type;
    this.view = windows.createView(
      toPageOptions(
        { ...settings, transparent: requestedPlace.transparent ?? false },
        studentAppConfig._getUserAgent(),
      ),
    );
    this.name = alias || `${type}_${this.id}`;
    this.fillsWindow = !hasSize(requestedPlace);
    this.staticSize = this.fillsWindow ? Boolean(bounds) : requestedPlace.staticSize === true;
    this.bounds = chooseFirstBounds(requestedPlace, window);
    BvLog.debug('[课前_BV] handleBounds: ', this.bounds);
  }

  get id(): number {
    return this.view.id;
  }
  get page(): Page {
    return this.view.page;
  }
  get isDestroyed(): boolean {
    return this.view.isDestroyed;
  }
  get currentURL(): string {
    return this.page.url;
  }
  get currentBounds(): Rectangle {
    return this.view.getBounds();
  }
  get parentBounds(): Rectangle {
    return this.window.getContentBounds();
  }
  get isCodeType(): boolean {
    return this.type === BEFORE_BROWSERVIEW_TYPE.CODE_BV;
  }

  setName(name: string): void {
    this.name = name;
  }

  /** Loads a page. The arguments that every view gets replace the caller's of the same names. */
  async loadURL(url: string, { query, search, hash }: LoadFileOptions = {}): Promise<void> {
    if (!url || this.isDestroyed) throw new Error('Cannot load URL on destroyed BVInstance');
    const isFirstLoad = !this.url;
    this.url = url;
    this.query = {
      ...query,
      ...this.query,
      [BV_PARENTID_FLAG]: String(this.window.page.id),
      [BV_NAME]: this.name,
    };
    if (isFirstLoad) this.followPage();
    try {
      await this.load(url, { query: this.query, search, hash });
    } catch (error) {
      BvmLog.error(`[课前_BV] 加载URL失败: ${(error as Error).message}`);
      throw error;
    }
  }

  private async load(url: string, options: LoadFileOptions): Promise<void> {
    if (classifyAddress(url) === 'page' && URL.canParse(url)) {
      const address = mergeQuery(url, this.query);
      BvmLog.info(`[课前_BV] 加载 url=${address}`);
      return this.page.loadURL(address);
    }
    const [filePath = ''] = url.split('?');
    BvmLog.info(`[课前_BV] 加载 url=${filePath} opt=${JSON.stringify(options)}`);
    await loadLocalPage(this.page, filePath, options);
    // A file that doesn't exist comes as an empty page, which would cover the home page for good. A game's file has been
    // looked for, and its page may be too busy to answer.
    if (this.isCodeType || !(await evaluateInPage(this.page, IS_ERROR_RESPONSE_SCRIPT))) return;
    this.hasFailed = true;
    throw new Error(`there is no page ${filePath}`);
  }

  async update({ bounds, url }: { bounds?: Rectangle; url?: string }): Promise<void> {
    BvLog.debug('[课前_BV] update ', { bounds, url });
    if (bounds) this.resize(bounds);
    if (url) await this.loadURL(url);
  }

  private followPage(): void {
    this.view.setBounds({ x: 0, y: 0, width: 0, height: 0 });
    this.report(IStatus.BV_OPEN);
    const { page } = this;
    page.on('console-message', ({ text, source }) => FeLog.info(`【课前_BV】 ${text}`, source));
    page.on('did-start-loading', () => {
      this.hasFailed = false;
    });
    page.on('did-fail-load', ({ code, isMainFrame }) => {
      this.report(IStatus.BV_FAIL_LOAD);
      BvmLog.info('[课前_BV] did-fail-load');
      // An aborted load is no failure: another one, such as a redirect, has taken its place.
      if (isMainFrame && code !== LOAD_ABORTED) this.hasFailed = true;
    });
    page.on('did-navigate', () => this.onNavigated());
    page.on('did-finish-load', () => {
      BvmLog.info('[课前_BV] did-finish-load');
      this.report(IStatus.BV_FINISH_LOAD, { bus_before_class_bv_url: this.currentURL });
    });
    page.once('dom-ready', () => {
      BvmLog.info('[课前_BV] dom-ready, setBounds', this.bounds);
      this.isReady = true;
      this.view.setAutoResize({ width: true, height: true });
      this.view.setBounds(this.bounds);
      this.events.emitTo('*', BEFORE_EVENT_NAME.BEFORE_BV_OPEN);
    });
    // After a failed load the view has the engine's error page, which would cover the home page and can't be closed.
    page.on('dom-ready', () => this.view.setVisible(!this.hasFailed));
    page.on('responsive', () => {
      this.report(IStatus.BV_RESPONSIVE);
      BvmLog.error('[课前_BV] responsive BV 渲染进程卡死恢复');
    });
    page.on('unresponsive', () => {
      this.report(IStatus.BV_UNRESPONSIVE);
      BvmLog.error('[课前_BV] unresponsive BV 渲染进程卡死了');
    });
  }

  private onNavigated(): void {
    // The page that has asked for this callback is gone, so it would never close the view.
    this.beforeCloseCallback = false;
    this.report(IStatus.BV_DID_NAVIGATE, {
      bus_before_class_bv_html_consumed_milliseconds: Date.now() - this.traceID,
    });
    BvmLog.info('[课前_BV] did-navigate');
    this.page
      .executeJavaScript(`globalThis.ele_winId = ${this.window.page.id}; console.log('ele_winId set done!');`)
      .catch((error: Error) => BvmLog.error(`[课前_BV] ele_winId ${error.message}`));
  }

  report(progress: IStatus, fields: Record<string, unknown> = {}): void {
    this.reportFields({ bus_before_class_bv_progress: progress, ...fields });
  }

  /** Reports what the view's page has measured, or how far it is. */
  reportFields(fields: Record<string, unknown>): void {
    apmTool._log2APM({
      bus_before_class_bv_url: this.url,
      bus_before_class_bv_trace: this.traceID,
      bus_before_class_bv_type: this.type,
      ...fields,
    });
  }

  resize(bounds: Rectangle): void {
    if (this.isDestroyed) throw new Error('Cannot resize destroyed BVInstance');
    const { x, y, width, height } = this.isCodeType && !this.isInsideWindow ? this.getParkedBounds() : bounds;
    this.bounds = { x, y, width, height };
    // Before its page is ready, the view would cover the home page with nothing.
    if (this.isReady) this.view.setBounds(this.bounds);
  }

  resizeFromBW({ width, height }: Rectangle): void {
    // A view resizes by itself only when its page is ready.
    const isStatic = this.staticSize && (this.isReady || !this.fillsWindow);
    if (isStatic) return;
    const { x, y } = this.bounds;
    this.resize({ x, y, width, height: height - y });
  }

  /** A code view in front covers the window; behind, it runs on beside the window's left edge. */
  codeTypeSizeHandler(isInsideWindow: boolean): void {
    this.isInsideWindow = isInsideWindow;
    if (!this.isCodeType) return;
    const { width, height } = this.parentBounds;
    this.resize(isInsideWindow ? { x: 0, y: 0, width, height } : this.getParkedBounds());
  }

  /** One column of pixels stays inside: a view wholly outside is no longer drawn. */
  private getParkedBounds(): Rectangle {
    const { width, height } = this.parentBounds;
    return { x: -width + 1, y: BVInitBounds.y, width, height: height - BVInitBounds.y };
  }

  set2Front(): void {
    try {
      this.codeTypeSizeHandler(true);
      this.window.addView(this.view);
    } catch (error) {
      BvLog.error(`[课前_BV]  set2Front error ${(error as Error).message}`);
    }
  }

  setFocus(): void {
    try {
      this.page.focus();
    } catch (error) {
      BvLog.error(`[课前_BV]  setFocus error ${(error as Error).message}`);
    }
  }

  reload(): void {
    this.page.reload();
  }

  getBaseInfo(): BeforeClassBVInfo {
    const { id, currentURL: url, type, name: alias, currentBounds: bounds } = this;
    return { id, url, type, alias, bounds };
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.bounds = { x: 0, y: 0, width: 0, height: 0 };
    this.url = '';
    this.view.destroy();
  }
}

const hasSize = ({ width, height }: Partial<Rectangle>) => Boolean(width || height);

function chooseFirstBounds(requestedPlace: Partial<Rectangle>, window: Window): Rectangle {
  const { width, height } = window.getContentSize();
  const areaBelowHeader = { x: 0, y: HEADER_HEIGHT, width, height: height - HEADER_HEIGHT };
  const place = hasSize(requestedPlace) ? requestedPlace : areaBelowHeader;
  return {
    x: Math.trunc(place.x ?? 0),
    y: Math.trunc(place.y ?? HEADER_HEIGHT),
    width: Math.trunc(place.width ?? 0),
    height: Math.trunc(place.height ?? 0),
  };
}

/**
 * Adds arguments to an address, in place of those with the same name, and sorts all by name. Escapes in the address are
 * not decoded, because they may stand for GBK.
 */
function mergeQuery(address: string, query: Record<string, string>): string {
  const url = new URL(address);
  const parseQuery = (text: string) => new URLSearchParams(text.replaceAll('%', '%25'));
  const mergedQuery = parseQuery(url.search);
  for (const [name, value] of parseQuery(String(new URLSearchParams(query)))) mergedQuery.set(name, value);
  mergedQuery.sort();
  url.search = String(mergedQuery).replaceAll('%25', '%');
  return url.href;
}
