import { isCocos, isCode } from '../../base/class-data/source-types';
import { BvmLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { runtimeConfig } from '../../config';
import { restorePageAddress } from '../../network';
import type { Page, Rectangle, Transferable, Window } from '../../shell/types';
import {
  BrowserViewNameAlias,
  type BrowserViewStatus,
  type RegisterOtherBrowserViewType,
} from '../../vocabulary';
import type { BrowserViewInfo, EyeMode, ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import type { QELBrowserView } from './browser-view';
import type { BrowserViewOptions } from './browser-view-create';
import {
  BrowserViewExtensionService,
  BVM_EVENTS,
  EXTENSION_STAGES,
  type OutsideView,
} from './browser-view-extension';
import { BrowserViewOperationService, type MessageTarget } from './browser-view-operation';
import { type BrowserViewNode, BrowserViewPool } from './browser-view-pool';
import { labelOf, ViewLifecycle } from './view-lifecycle';

const identifierOf = (view: string | ViewIdentifier): ViewIdentifier =>
  typeof view === 'string' ? { name: view } : view;

/**
 * The interface to the views of one classroom window. It orders their layers itself, and leaves everything else to
 * its services.
 */
export class BrowserViewManager {
  /** The manager of the latest classroom window, for callers that have only a view's id. */
  private static latestManager: BrowserViewManager | undefined;

  private readonly pool = new BrowserViewPool();
  private readonly extension = new BrowserViewExtensionService(this.pool);
  private readonly operation = new BrowserViewOperationService(this.pool, this.extension);
  private readonly lifecycle: ViewLifecycle;

  constructor(window: Window) {
    this.lifecycle = new ViewLifecycle(window, this.pool, this.extension, this.operation);
    BrowserViewManager.latestManager = this;
    BvmLog.info('BrowserViewManager 初始化完成，使用 BrowserViewPool 统一管理');
  }

  static getBrowserViewAliasById(id: number): string | undefined {
    return BrowserViewManager.latestManager?.getBrowserViewNameById(id);
  }

  // --- making and ending views

  /** Throws for a name that the window has already. Returns any other failure as `errMsg`. */
  createBrowserView(options: BrowserViewOptions): BrowserViewInfo | { errMsg: unknown } {
    return this.lifecycle.create(options);
  }

  /** Returns true if the view is gone, false if that has failed, undefined for an unknown view. */
  async destroyBrowserView(identifier: ViewIdentifier): Promise<boolean | undefined> {
    return this.lifecycle.destroyView(identifier);
  }

  async destroyAllBrowserView(): Promise<void> {
    this.lifecycle.destroyAllViews();
  }

  /** The class is over. */
  async destroy(): Promise<void> {
    this.extension.notifyThirdParty(BVM_EVENTS.DESTROY);
    this.lifecycle.endClass();
    this.extension.clear();
  }

  /** Changes a view's place or address; returns an empty record for an unknown view. */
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
      return view.info;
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
    const { isOn, hiddenNames } = this.readD3dRule();
    if (!isOn) node.bv.set2Top();
    else if (node.name === BrowserViewNameAlias.ROOM) this.raiseRoomAndHideCourseware(node, hiddenNames);
    else if (node.bv.isAttached) node.bv.set2Top();
    else node.bv.show();
    this.pool.moveToTop(node.id);
    BvmLog.info(`[LAYER] BrowserView ${node.name} - 置顶成功`);
    this.extension.reloadUI(node.id, EXTENSION_STAGES.SET_TOP_BROWSER_VIEW);
    return true;
  }

  /** Whether the room draws its video natively, and which courseware then gives way to it. */
  private readD3dRule(): { isOn: boolean; hiddenNames: string[] } {
    const room = appState.getState(STATE.ROOM.GO_ROOM_OPTIONS) ?? {};
    const isOn = Boolean(runtimeConfig.enableBVShowHide ?? room.enableBVShowHide);
    const hiddenNames = Array.isArray(room.d3dHideContainers) ? room.d3dHideContainers : [];
    BvmLog.info('D3D 开关值和隐藏容器配置', isOn, hiddenNames);
    return { isOn, hiddenNames };
  }

  private raiseRoomAndHideCourseware(room: BrowserViewNode, hiddenNames: string[]): void {
    room.bv.set2Top();
    for (const { name, sourceType, bv } of this.pool.getAll()) {
      const shouldHide = isCocos(sourceType) || isCode(sourceType) || hiddenNames.includes(name);
      if (shouldHide && bv.isAttached) bv.hide();
    }
  }

  /** Puts a view at the bottom by raising all others in their order: a window can only raise views. */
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
      const otherView = this.pool.get({ id })?.bv;
      if (otherView?.isAttached) otherView.set2Top();
    }
    return this.pool.moveToBottom(node.id);
  }

  showOneBrowserView(identifier: ViewIdentifier): void {
    this.getBrowserView(identifier)?.show();
  }

  hideOneBrowserView(identifier: ViewIdentifier): void {
    this.getBrowserView(identifier)?.hide();
  }

  // --- facts about the views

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
    return view && { ...view.info, type: view.type };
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

  /**
   * Has no effect. While video is drawn natively, no view may be throttled in the background, and the shell never
   * throttles any.
   */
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

  /** Eye protection for the views that are there and for those to come. */
  eyeMode(options: EyeMode): void {
    this.lifecycle.eyeMode = options;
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

function describeNode(node: BrowserViewNode): BrowserViewInfo;
function describeNode(node: BrowserViewNode | undefined): BrowserViewInfo | undefined;
function describeNode(node: BrowserViewNode | undefined): BrowserViewInfo | undefined {
  return node && { ...node.bv.info, type: node.type };
}
