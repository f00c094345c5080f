import { inBackground } from '../../base/log/background';
import { BvmLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { renderProtocol } from '../../config';
import {
  containerInstance,
  goClassTrackingInstance,
  performanceInstance,
} from '../../monitoring/reports/reports';
import { LOAD_ABORTED } from '../../shell/tools/errors';
import type { Window } from '../../shell/types';
import {
  BrowserViewNameAlias,
  BrowserViewStatus,
  BrowserViewType,
  ContainerFlag,
  FlowHookId,
  RoomType,
} from '../../vocabulary';
import type { BrowserViewInfo, EyeMode, ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import { evaluateInPage, IS_ERROR_RESPONSE_SCRIPT } from '../page-content';
import type { QELBrowserView } from './browser-view';
import {
  BrowserViewCreateService,
  type BrowserViewOptions,
  DEFAULT_EYE_MODE_CONFIG,
} from './browser-view-create';
import { type BrowserViewExtensionService, EXTENSION_STAGES } from './browser-view-extension';
import type { BrowserViewOperationService } from './browser-view-operation';
import type { BrowserViewPool } from './browser-view-pool';
import { SpareOverlay } from './spare-overlay';

/** What an overlay's page tells when it closes. */
const OVERLAY_CLOSED_EVENT = 'onCloseClick';
const SPARE_NAME = 'spareOverlay';
/** The address of the page that shows a live class's overlays. */
const LIVE_OVERLAY_URL = `${renderProtocol.commonUI_ENHANCED}/common-ui.html`;
/**
 * Pages of overlays that a classroom page opens again when it is loaded anew. The overlays that are open by then are
 * closed first, because they still have the names.
 */
const OVERLAY_URLS = [LIVE_OVERLAY_URL, `${renderProtocol.commonUI_AI}/common-ui.html`];
/** Overlays whose names begin with this stay open then: the new classroom page takes them over. */
const LASTING_OVERLAY_PREFIX = 'COMMON_UI_RESIDENT_';
/**
 * Matches the names of overlays in which there is nothing to press. Classroom pages with their own code for overlays
 * don't ask for `clickThrough`. It is a pattern because such pages may also open a view without a name.
 */
const CLICK_THROUGH_NAMES =
  /^(aiTipsShow|bigSkill|enhancedPraise|knockblackboard|screenshotAnimation|singlePraise)_/;
/** An overlay's page lies on the disk. If it isn't there by then, its process has died at the start of the load. */
const LOAD_LIMIT_MS = 30_000;
const isClientOverlay = ({ url }: Pick<QELBrowserView, 'url'>) =>
  OVERLAY_URLS.some(overlayUrl => url.startsWith(overlayUrl));

export const labelOf = ({ name, id }: ViewIdentifier) => name || id;

/** How the views of a classroom window begin and end. */
export class ViewLifecycle {
  /** Eye protection for the views to come. */
  eyeMode: EyeMode = DEFAULT_EYE_MODE_CONFIG;
  private isClassOver = false;
  private readonly creation = new BrowserViewCreateService();
  private readonly spareOverlay = new SpareOverlay(url => {
    const { width, height } = this.window.getContentSize();
    const bounding = { x: 0, y: 0, width, height };
    return this.makeView({ name: SPARE_NAME, url, bounding, type: BrowserViewType.UIBV, clickThrough: true });
  });

  constructor(
    private readonly window: Window,
    private readonly pool: BrowserViewPool,
    private readonly extension: BrowserViewExtensionService,
    private readonly operation: BrowserViewOperationService,
  ) {}

  /** Throws for a name that the window has already. Returns any other failure as `errMsg`. */
  create(options: BrowserViewOptions): BrowserViewInfo | { errMsg: unknown } {
    const { name, type } = options;
    const report = (hookid: number) => performanceInstance.bwbvReport({ hookid, name, type });
    report(FlowHookId.CREATE);
    if (this.pool.has({ name })) {
      BvmLog.error(`[CREATE] BrowserView ${name} - 重名错误`);
      throw new Error('bv name 重复！');
    }
    BvmLog.info(`[CREATE] BrowserView ${name} - 开始创建`);
    const viewsBefore = new Set(this.window.views);
    try {
      const spareView = this.takeSpare(options);
      const view = spareView ?? this.makeView(options);
      report(FlowHookId.INIT);
      this.register(view, options, spareView?.page.isLoading === false);
      this.extension.reloadUI(view.id, EXTENSION_STAGES.CREATE_BROWSER_VIEW);
      BvmLog.info(`[CREATE] BrowserView ${name} - 创建成功`);
      report(FlowHookId.CREATED);
      return view.info;
    } catch (error) {
      BvmLog.error(`[CREATE] BrowserView ${name} - 创建异常: ${error}`);
      report(FlowHookId.CREATEERROR);
      this.removeHalfMade(name, viewsBefore);
      return { errMsg: error };
    }
  }

  /**
   * Messages from pages still arrive for a moment after their window has closed. A view made then would cover the
   * next class.
   */
  private makeView(options: BrowserViewOptions): QELBrowserView {
    if (this.isClassOver) throw new Error('the class is over');
    return this.creation.createAndLoadBrowserView(options, this.window, this.eyeMode);
  }

  private takeSpare(options: BrowserViewOptions): QELBrowserView | undefined {
    const { name, type, url, bounding, zIndex, urlSearch, parentBVName } = options;
    // The spare view is loaded already, so its address can't take arguments any more.
    const isPlain = type === BrowserViewType.UIBV && !urlSearch && !parentBVName;
    const view = isPlain && bounding ? this.spareOverlay.take(url) : undefined;
    // Postpones the next spare view: two pages that load at the same time would slow each other down.
    if (url === LIVE_OVERLAY_URL) this.spareOverlay.prepare(url, 'opening');
    if (!view) return undefined;
    view.setName(name);
    view.zIndex = zIndex;
    view.setBounds(bounding!);
    view.set2Top();
    return view;
  }

  /** Ends a view that failed on the way: nobody has its id, and it would cover the class for good. */
  private removeHalfMade(name: string, viewsBefore: ReadonlySet<unknown>): void {
    this.pool.remove({ name });
    for (const view of [...this.window.views]) if (!viewsBefore.has(view)) view.destroy();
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
    const handleLoaded = () =>
      inBackground(`loaded ${name}`, this.onLoaded(view, parentBVName, Date.now() - createdAt));
    view.finishLoad(handleLoaded);
    if (isLoaded) handleLoaded();
    view.failLoad((code, description) => {
      if (name === BrowserViewNameAlias.ROOM) performanceInstance.metricsReport({ hi: -66 });
      BvmLog.error(`[CREATE] BrowserView ${name} - 内容加载失败: ${code} ${description}`);
    });
    if (type === BrowserViewType.UIBV) this.keepLessonUsable(view, options, isLoaded);
    if (name === BrowserViewNameAlias.ROOM) {
      view.page.once('did-finish-load', () =>
        view.page.on('did-navigate', url => {
          this.closeForgottenOverlays();
          if (url === renderProtocol.unSafe) this.uncover(view);
        }),
      );
    }
  }

  /** Puts a view above the courseware, which would hide the notice in it and the button that leads out of the class. */
  private uncover(view: QELBrowserView): void {
    view.set2Top();
    this.pool.moveToTop(view.id);
  }

  /**
   * Closes the overlays that a classroom page has opened before it was loaded anew. It doesn't know them any more, so
   * a question would cover the lesson for good.
   */
  private closeForgottenOverlays(): void {
    for (const { id, name, bv } of this.pool.getUIViews()) {
      if (!isClientOverlay(bv) || name?.startsWith(LASTING_OVERLAY_PREFIX)) continue;
      this.destroyView({ id });
    }
  }

  /**
   * Keeps an overlay, which covers the whole lesson, from blocking it. Clicks go through until its page is there,
   * since nobody sees the overlay before, and a server may never send the page. If the page can't be reached or is lost,
   * or the server sends an error instead, the view is removed, and all pages are told that the overlay has closed.
   */
  private keepLessonUsable(
    { id, name, url, view, page }: QELBrowserView,
    { clickThrough = CLICK_THROUGH_NAMES.test(name) }: BrowserViewOptions,
    isLoaded: boolean,
  ): void {
    view.setClickThrough(clickThrough || !isLoaded);
    const removeLost = () => {
      const source = { sourceID: id, sourceContainer: ContainerFlag.BV };
      this.operation.send2BrowserViewMessage(OVERLAY_CLOSED_EVENT, { componentName: name }, source);
      this.destroyView({ id });
    };
    page.on('process-gone', removeLost);
    const timer = isLoaded || !isClientOverlay({ url }) ? undefined : setTimeout(removeLost, LOAD_LIMIT_MS);
    page.once('destroyed', () => clearTimeout(timer));
    const onPageReady = () => {
      clearTimeout(timer);
      view.setClickThrough(clickThrough);
    };
    page.once('did-finish-load', onPageReady);
    // A picture that doesn't come can delay the end of the load for minutes, while the student sees the overlay.
    const removeReadyListener = page.once('dom-ready', onPageReady);
    page.on('did-fail-load', ({ code, isMainFrame }) => {
      removeReadyListener();
      if (!isMainFrame || code === LOAD_ABORTED) return;
      // The browser now shows a grey page of its own. If the view ended while that page starts, the classroom's page, which
      // may share its process, would hang for seconds.
      view.setVisible(false);
      page.once('did-stop-loading', removeLost);
    });
    const removeErrorPage = async () => {
      if (await evaluateInPage(page, IS_ERROR_RESPONSE_SCRIPT)) removeLost();
    };
    page.once('did-finish-load', () => inBackground(`overlay ${name}`, removeErrorPage()));
  }

  private async onLoaded(
    view: QELBrowserView,
    parentName: string | undefined,
    loadMs: number,
  ): Promise<void> {
    const { name, type, sourceType } = view;
    await this.operation.injectBrowserViewInfo(view, name, sourceType, parentName);
    if (name === BrowserViewNameAlias.ROOM) {
      // The room's view covers the window's own page, which would otherwise get the keys until the first click.
      if (this.window.page.isFocused()) view.page.focus();
      performanceInstance.metricsReport({ hi: -6 });
      goClassTrackingInstance.endTracking();
      const isLive = appState.getState(STATE.ROOM.ROOM_TYPE) === RoomType.MIX_ROOM_LIVE;
      if (isLive) this.spareOverlay.prepare(LIVE_OVERLAY_URL, 'entry');
    }
    performanceInstance.bwbvReport({ hookid: FlowHookId.LOADED, name, type, time: loadMs });
    containerInstance.bvPrefReport(await view.page.getOSProcessId(), sourceType ?? name, loadMs);
    BvmLog.info(`[CREATE] BrowserView ${name} - 内容加载成功`);
  }

  /** Returns true if the view is gone, false if that has failed, undefined for an unknown view. */
  destroyView(identifier: ViewIdentifier): boolean | undefined {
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
    if (bv.url.startsWith(LIVE_OVERLAY_URL)) this.spareOverlay.prepare(LIVE_OVERLAY_URL, 'closing');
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

  destroyAllViews(): void {
    const nodes = this.pool.getAll();
    BvmLog.info(`[DESTROY] BrowserView ALL - 销毁 ${nodes.length} 个BV`);
    for (const { id } of nodes) this.destroyView({ id });
    this.pool.clear();
    BvmLog.info('[DESTROY] BrowserView ALL - 销毁完成');
  }

  /** The class is over. */
  endClass(): void {
    this.isClassOver = true;
    this.destroyAllViews();
    this.spareOverlay.destroy();
  }
}
