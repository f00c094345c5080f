import { isCocos, isCode } from '../../base/class-data/source-types';
import { inBackground } from '../../base/log/background';
import { BvmLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { renderProtocol, runtimeConfig } from '../../config';
import {
  containerInstance,
  goClassTrackingInstance,
  performanceInstance,
} from '../../monitoring/reports/reports';
import { restorePageAddress } from '../../network';
import type { Page, Rectangle, Transferable, Window } from '../../shell/types';
import {
  BrowserViewNameAlias,
  BrowserViewStatus,
  BrowserViewType,
  ContainerFlag,
  FlowHookId,
  type RegisterOtherBrowserViewType,
  RoomType,
} from '../../vocabulary';
import type { BrowserViewInfo, ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import type { QELBrowserView } from './browser-view';
import {
  BrowserViewCreateService,
  type BrowserViewOptions,
  DEFAULT_EYE_MODE_CONFIG,
  type EyeMode,
} from './browser-view-create';
import {
  BrowserViewExtensionService,
  BVM_EVENTS,
  EXTENSION_STAGES,
  type OutsideView,
} from './browser-view-extension';
import { BrowserViewOperationService, type MessageTarget } from './browser-view-operation';
import { type BrowserViewNode, BrowserViewPool } from './browser-view-pool';
import { SpareOverlay } from './spare-overlay';

/** What an overlay's page tells when it closes. */
const OVERLAY_CLOSED = 'onCloseClick';
const SPARE = 'spareOverlay';
/** Of live classes. */
const OVERLAY_PAGE = `${renderProtocol.commonUI_ENHANCED}/common-ui.html`;
/** A classroom page that loads anew opens these again, and could not while the old ones have their names. */
const OVERLAY_PAGES = [OVERLAY_PAGE, `${renderProtocol.commonUI_AI}/common-ui.html`];
/** Overlays of these names stay in the window: such a page takes them over. */
const LASTING_OVERLAYS = 'COMMON_UI_RESIDENT_';
/** An overlay's page lies on the disk. When it isn't there by then, its process has died as the load began (ms). */
const LOAD_LIMIT = 30_000;
const isOwnOverlay = ({ url }: Pick<QELBrowserView, 'url'>) =>
  OVERLAY_PAGES.some(page => url.startsWith(page));
const labelOf = ({ name, id }: ViewIdentifier) => name || id;
const identifierOf = (view: string | ViewIdentifier): ViewIdentifier =>
  typeof view === 'string' ? { name: view } : view;

/** The views of one classroom window: makes, stacks, shows and ends them. */
export class BrowserViewManager {
  /** The manager of the latest classroom window, for whoever only has a view's id. */
  private static latest: BrowserViewManager | undefined;

  private readonly pool = new BrowserViewPool();
  private readonly extension = new BrowserViewExtensionService(this.pool);
  private readonly creation = new BrowserViewCreateService();
  private readonly operation = new BrowserViewOperationService(this.pool, this.extension);
  private readonly spare = new SpareOverlay(url => {
    const { width, height } = this.window.getContentSize();
    const bounding = { x: 0, y: 0, width, height };
    return this.create({ name: SPARE, url, bounding, type: BrowserViewType.UIBV, clickThrough: true });
  });
  private eyeModeOptions: EyeMode = DEFAULT_EYE_MODE_CONFIG;

  constructor(private readonly window: Window) {
    BrowserViewManager.latest = this;
    BvmLog.info('BrowserViewManager 初始化完成，使用 BrowserViewPool 统一管理');
  }

  static getBrowserViewAliasById(id: number): string | undefined {
    return BrowserViewManager.latest?.getBrowserViewNameById(id);
  }

  // --- making and ending views

  /** Throws for a name that the window has already; every other failure is answered. */
  createBrowserView(options: BrowserViewOptions): BrowserViewInfo | { errMsg: unknown } {
    const { name, type } = options;
    const report = (hookid: number) => performanceInstance.bwbvReport({ hookid, name, type });
    report(FlowHookId.CREATE);
    if (this.pool.has({ name })) {
      BvmLog.error(`[CREATE] BrowserView ${name} - 重名错误`);
      throw new Error('bv name 重复！');
    }
    BvmLog.info(`[CREATE] BrowserView ${name} - 开始创建`);
    const attached = new Set(this.window.views);
    try {
      const ready = this.takeSpare(options);
      const view = ready ?? this.create(options);
      report(FlowHookId.INIT);
      this.register(view, options, ready?.page.isLoading === false);
      this.extension.reloadUI(view.id, EXTENSION_STAGES.CREATE_BROWSER_VIEW);
      BvmLog.info(`[CREATE] BrowserView ${name} - 创建成功`);
      report(FlowHookId.CREATED);
      return describe(view);
    } catch (error) {
      BvmLog.error(`[CREATE] BrowserView ${name} - 创建异常: ${error}`);
      report(FlowHookId.CREATEERROR);
      this.removeHalfMade(name, attached);
      return { errMsg: error };
    }
  }

  private create(options: BrowserViewOptions): QELBrowserView {
    return this.creation.createAndLoadBrowserView(options, this.window, this.eyeModeOptions);
  }

  private takeSpare(options: BrowserViewOptions): QELBrowserView | undefined {
    const { name, type, url, bounding, zIndex, urlSearch, parentBVName } = options;
    // The spare one has its address already.
    const isPlain = type === BrowserViewType.UIBV && !urlSearch && !parentBVName;
    const view = isPlain && bounding ? this.spare.take(url) : undefined;
    // Two pages that load at the same time would hinder each other.
    if (url === OVERLAY_PAGE) this.spare.prepare(url, 'opening');
    if (!view) return undefined;
    view.setName(name);
    view.zIndex = zIndex;
    view.setBounds(bounding!);
    view.set2Top();
    return view;
  }

  /** Nobody would hold the id of a view that failed on the way: it would cover the class for good. */
  private removeHalfMade(name: string, before: ReadonlySet<unknown>): void {
    this.pool.remove({ name });
    for (const view of [...this.window.views]) if (!before.has(view)) view.destroy();
  }

  private register(view: QELBrowserView, options: BrowserViewOptions, isLoaded: boolean): void {
    const { type, sourceType, zIndex, parentBVName } = options;
    const { id, name } = view;
    const createdAt = Date.now();
    this.pool.add({
      id,
      name,
      bv: view,
      status: BrowserViewStatus.SHOW,
      type: type ?? BrowserViewType.OTHER,
      sourceType,
      createdAt,
      zIndex,
    });
    const loaded = () =>
      inBackground(`loaded ${name}`, this.onLoaded(view, parentBVName, Date.now() - createdAt));
    view.finishLoad(loaded);
    if (isLoaded) loaded();
    view.failLoad((code, description) => {
      if (name === BrowserViewNameAlias.ROOM) performanceInstance.metricsReport({ hi: -66 });
      BvmLog.error(`[CREATE] BrowserView ${name} - 内容加载失败: ${code} ${description}`);
    });
    if (type === BrowserViewType.UIBV) this.keepLessonFree(view, options, isLoaded);
    if (name === BrowserViewNameAlias.ROOM) {
      view.page.once('did-finish-load', () =>
        view.page.on('did-navigate', () => this.endForgottenOverlays()),
      );
    }
  }

  /** A classroom page that loads anew doesn't know what it had opened: a question would lie over the lesson for good. */
  private endForgottenOverlays(): void {
    for (const { id, name, bv } of this.pool.getUIViews()) {
      if (!isOwnOverlay(bv) || name.startsWith(LASTING_OVERLAYS)) continue;
      inBackground(`forgotten overlay ${name}`, this.destroyBrowserView({ id }));
    }
  }

  /**
   * An overlay lies over the whole lesson. Until its page is there nobody sees it, and a host may never send it: clicks
   * go through. A page that is lost takes its view along, and whoever waits for its end hears of that as if it had
   * closed.
   */
  private keepLessonFree(
    { id, name, url, view, page }: QELBrowserView,
    { clickThrough = false }: BrowserViewOptions,
    isLoaded: boolean,
  ): void {
    view.setClickThrough(clickThrough || !isLoaded);
    page.once('did-finish-load', () => view.setClickThrough(clickThrough));
    const lost = () => {
      const source = { sourceID: id, sourceContainer: ContainerFlag.BV };
      this.operation.send2BrowserViewMessage(OVERLAY_CLOSED, { componentName: name }, source);
      inBackground(`lost overlay ${name}`, this.destroyBrowserView({ id }));
    };
    page.on('process-gone', lost);
    if (isLoaded || !isOwnOverlay({ url })) return;
    const timer = setTimeout(lost, LOAD_LIMIT);
    for (const end of ['did-finish-load', 'destroyed'] as const) page.once(end, () => clearTimeout(timer));
  }

  private async onLoaded(view: QELBrowserView, parentName: string | undefined, time: number): Promise<void> {
    const { name, type, sourceType } = view;
    await this.operation.injectBrowserViewInfo(view, name, sourceType, parentName);
    if (name === BrowserViewNameAlias.ROOM) {
      // It covers the window's own page, which would get the keys until the first click.
      if (this.window.page.isFocused()) view.page.focus();
      performanceInstance.metricsReport({ hi: -6 });
      goClassTrackingInstance.endTracking();
      const isLive = appState.getState(STATE.ROOM.ROOM_TYPE) === RoomType.MIX_ROOM_LIVE;
      if (isLive) this.spare.prepare(OVERLAY_PAGE, 'entry');
    }
    performanceInstance.bwbvReport({ hookid: FlowHookId.LOADED, name, type, time });
    containerInstance.bvPrefReport(await view.page.getOSProcessId(), sourceType ?? name, time);
    BvmLog.info(`[CREATE] BrowserView ${name} - 内容加载成功`);
  }

  /** True when it is gone, false when its end failed, nothing for an unknown view. */
  async destroyBrowserView(identifier: ViewIdentifier): Promise<boolean | undefined> {
    BvmLog.info(`[DESTROY] BrowserView ${labelOf(identifier)} - 开始销毁`);
    const node = this.pool.get(identifier);
    if (!node) {
      BvmLog.error(`[DESTROY] BrowserView ${labelOf(identifier)} - 未找到对应BV`);
      return undefined;
    }
    const { bv, name } = node;
    const report = (hookid: number) => performanceInstance.bwbvReport({ hookid, name, type: bv.type });
    report(FlowHookId.DESTORY);
    this.pool.remove({ id: node.id });
    if (bv.url.startsWith(OVERLAY_PAGE)) this.spare.prepare(OVERLAY_PAGE, 'overlay');
    try {
      bv.destroy();
      BvmLog.info(`[DESTROY] BrowserView ${name} - 销毁成功`);
      report(FlowHookId.DESTORYED);
      return true;
    } catch (error) {
      BvmLog.error(`[DESTROY] BrowserView ${name} - 销毁异常: ${error}`);
      report(FlowHookId.DESTORYERROR);
      return false;
    }
  }

  async destroyAllBrowserView(): Promise<void> {
    const nodes = this.pool.getAll();
    BvmLog.info(`[DESTROY] BrowserView ALL - 销毁 ${nodes.length} 个BV`);
    for (const { id } of nodes) await this.destroyBrowserView({ id });
    this.pool.clear();
    BvmLog.info('[DESTROY] BrowserView ALL - 销毁完成');
  }

  /** The class is over. */
  async destroy(): Promise<void> {
    this.extension.notifyThirdParty(BVM_EVENTS.DESTROY);
    await this.destroyAllBrowserView();
    this.spare.end();
    this.extension.clear();
  }

  /** Nothing but an empty record for an unknown view. */
  updateBrowserView(
    update: ViewIdentifier & { bounding?: Rectangle; url?: string },
  ): BrowserViewInfo | Record<string, never> | undefined {
    const view = this.getBrowserView(update);
    if (!view) {
      BvmLog.error(`[UPDATE] BrowserView ${labelOf(update)} - 未找到对应BV`);
      return {};
    }
    try {
      if (update.bounding) view.setBounds(update.bounding);
      if (update.url) view.loadURL(restorePageAddress(update.url));
      return describe(view);
    } catch (error) {
      BvmLog.error(`[UPDATE] BrowserView ${labelOf(update)} - 更新异常: ${error}`);
      return undefined;
    }
  }

  // --- layers

  /** The name of the highest of these views. */
  async judgeTopIndex(identifiers: ViewIdentifier[]): Promise<string | undefined> {
    const nodes = identifiers.map(identifier => this.pool.get(identifier)).filter(node => node !== undefined);
    const layers = nodes.map(({ id }) => this.pool.layerPosition(id));
    const name = nodes[layers.indexOf(Math.max(...layers))]?.name;
    BvmLog.info(`BV层级判断${name ? '成功' : '失败'}:${JSON.stringify(identifiers)},res:${name}`);
    return name;
  }

  async setTopBrowserView(view: string | ViewIdentifier): Promise<boolean> {
    const label = labelOf(identifierOf(view));
    BvmLog.info(`[LAYER] BrowserView ${label} - 开始置顶`);
    const node = this.pool.get(identifierOf(view));
    if (!node) {
      BvmLog.error(`[LAYER] BrowserView ${label} - 置顶失败，未找到BV`);
      return false;
    }
    const { isOn, hidden } = this.d3dRule();
    if (!isOn) node.bv.set2Top();
    else if (node.name === BrowserViewNameAlias.ROOM) this.raiseRoom(node, hidden);
    else if (node.bv.isAttached) node.bv.set2Top();
    else node.bv.show();
    this.pool.moveToTop(node.id);
    BvmLog.info(`[LAYER] BrowserView ${node.name} - 置顶成功`);
    this.extension.reloadUI(node.id, EXTENSION_STAGES.SET_TOP_BROWSER_VIEW);
    return true;
  }

  /** Whether the room draws its video natively, and which courseware then gives way to it. */
  private d3dRule(): { isOn: boolean; hidden: string[] } {
    const room = appState.getState(STATE.ROOM.GO_ROOM_OPTIONS) ?? {};
    const isOn = Boolean(runtimeConfig.enableBVShowHide ?? room.enableBVShowHide);
    const hidden = Array.isArray(room.d3dHideContainers) ? room.d3dHideContainers : [];
    BvmLog.info('D3D 开关值和隐藏容器配置', isOn, hidden);
    return { isOn, hidden };
  }

  private raiseRoom(room: BrowserViewNode, hidden: string[]): void {
    room.bv.set2Top();
    for (const { name, sourceType, bv } of this.pool.getAll()) {
      const givesWay = isCocos(sourceType) || isCode(sourceType) || hidden.includes(name);
      if (givesWay && bv.isAttached) bv.hide();
    }
  }

  /** Raises all others in their order: the window's own layers can only be changed from above. */
  async setBottomBrowserView(view: string | ViewIdentifier): Promise<boolean> {
    const label = labelOf(identifierOf(view));
    BvmLog.info(`[LAYER] BrowserView ${label} - 开始置底`);
    const node = this.pool.get(identifierOf(view));
    if (!node) {
      BvmLog.error(`[LAYER] BrowserView ${label} - 置底失败，未找到BV`);
      return false;
    }
    if (this.pool.isBottom(node.id)) {
      BvmLog.info(`[LAYER] BrowserView ${node.name} - 已是最底层，跳过操作`);
      return true;
    }
    for (const id of this.pool.getBottomOperationSteps(node.id)) {
      const other = this.pool.get({ id })?.bv;
      if (other?.isAttached) other.set2Top();
    }
    return this.pool.moveToBottom(node.id);
  }

  showOneBrowserView(identifier: ViewIdentifier): void {
    this.getBrowserView(identifier)?.show();
  }

  hideOneBrowserView(identifier: ViewIdentifier): void {
    this.getBrowserView(identifier)?.hide();
  }

  // --- questions

  getBrowserViews(): BrowserViewInfo[] {
    return this.pool.getAll().map(node => describeNode(node));
  }

  getTopBrowserView(): BrowserViewInfo | undefined {
    return describeNode(this.pool.getTop());
  }

  getBottomBrowserView(): BrowserViewInfo | undefined {
    return describeNode(this.pool.getBottom());
  }

  getOneBrowserView(identifier: ViewIdentifier): BrowserViewInfo | undefined {
    const view = this.getBrowserView(identifier);
    return view && { ...describe(view), type: view.type };
  }

  get browserViews(): Record<string, { id: number; bv: QELBrowserView }> {
    return Object.fromEntries(this.pool.getAll().map(({ id, name, bv }) => [name, { id, bv }]));
  }

  getBrowserView(identifier: ViewIdentifier | undefined): QELBrowserView | undefined {
    const view = identifier && this.pool.get(identifier)?.bv;
    if (!view) BvmLog.debug(`获取BV失败: ${JSON.stringify(identifier)}`);
    return view;
  }

  getBrowserViewByName(name: string): QELBrowserView | undefined {
    return this.getBrowserView({ name });
  }

  getBrowserViewById(id: number): QELBrowserView | undefined {
    return this.getBrowserView({ id });
  }

  getBrowserViewPageContents(identifier: ViewIdentifier): Page | undefined {
    return this.getBrowserView(identifier)?.page;
  }

  getBrowserViewNameById(id: number): string | undefined {
    return this.pool.getBrowserViewNameById(id);
  }

  getNameById(id: number): string | undefined {
    return this.getBrowserViewNameById(id);
  }

  hasBrowserViewId(id: number): boolean {
    return this.pool.hasBrowserViewId(id);
  }

  getIdNameMap(): Map<number, string> {
    return this.pool.getIdNameMap();
  }

  getPoolStats() {
    return this.pool.getStats();
  }

  getExtensionStats() {
    return this.extension.getStats();
  }

  /** Beside natively drawn video no view may be slowed down in the background: the shell slows none at any time. */
  setOpenD3D(_isOpen: boolean): void {}

  // --- what is done to the pages

  async send2BrowserViewMessage(
    eventName: string,
    data: Transferable,
    extra?: Transferable,
    target?: MessageTarget,
  ): Promise<void> {
    this.operation.send2BrowserViewMessage(eventName, data, extra, target);
  }

  /** For the views that are there and for those to come. */
  eyeMode(options: EyeMode): void {
    this.eyeModeOptions = options;
    this.operation.eyeMode(options);
  }

  insertCssToBrowserView(request: ViewIdentifier & { cssCode: string }): Promise<string | undefined> {
    return this.operation.insertCssToBrowserView(request);
  }

  removeBrowserViewInsertedCss(request: ViewIdentifier & { key: string }): Promise<boolean> {
    return this.operation.removeBrowserViewInsertedCss(request);
  }

  executeScriptToBrowserView(request: ViewIdentifier & { code: string }): void {
    this.operation.executeScriptToBrowserView(request);
  }

  setBrowserViewResetZoom(identifier: ViewIdentifier): void {
    this.operation.setBrowserViewResetZoom(identifier);
  }

  setBrowserViewStatus(request: ViewIdentifier & { status: BrowserViewStatus }): void {
    this.operation.setBrowserViewStatus(request);
  }

  setBrowserViewFocus(identifier: ViewIdentifier): void {
    this.operation.setBrowserViewFocus(identifier);
  }

  registerOtherBrowserView(kind: RegisterOtherBrowserViewType, view: OutsideView): void {
    this.extension.registerThirdParty(kind, view);
  }

  getRegisteredThirdPartyViews(): OutsideView[] {
    return this.extension.getRegisteredViews();
  }
}

function describe(view: QELBrowserView): BrowserViewInfo {
  const { id, name, url, bounds: bounding, zIndex, parentId } = view;
  return { id, name, url, bounding, zIndex, parentId };
}

function describeNode(node: BrowserViewNode): BrowserViewInfo;
function describeNode(node: BrowserViewNode | undefined): BrowserViewInfo | undefined;
function describeNode(node: BrowserViewNode | undefined): BrowserViewInfo | undefined {
  return node && { ...describe(node.bv), type: node.type };
}
