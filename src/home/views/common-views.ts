/** Web pages that the home page opens over itself, one above the other: how they are opened, changed and closed. */
import { inBackground } from '../../base/log/background';
import { BvmLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { apmTool } from '../../monitoring/senders/apm';
import { noteOpener } from '../../network/rights';
import { LOAD_ABORTED, type ShellError } from '../../shell/tools/errors';
import type { Page } from '../../shell/types';
import { BEFORE_BROWSERVIEW_TYPE, BEFORE_EVENT_NAME, IStatus } from '../../vocabulary';
import type { CommonBVLoadResult, ViewPlace } from '../../vocabulary/contracts/before-class-views';
import { bridgeScript } from '../../windows/bridge-scripts';
import { baseSafeConfig, type PageSettings } from '../../windows/page-settings';
import type { BeforeClassBVInfo, BVInstance } from './before-class-view';
import type { BeforeClassBvManager } from './before-class-view-manager';

const { COMMON_BV, MAIN_WINDOW } = BEFORE_BROWSERVIEW_TYPE;
const { AFTER_BV_ACTIVATED } = BEFORE_EVENT_NAME;

/** What a page measures of itself. */
interface PageMetric {
  name: string;
  value: number;
  rating: string;
  id: string;
}

/** Reports how the opening of a view goes, before there is one. */
const reportOpening = (progress: IStatus) => apmTool._log2APM({ bus_before_class_bv_progress: progress });

/** The address to which a view's links have led the student by now, for reports. */
const toAddressField = ({ currentURL }: BVInstance) => ({ bus_before_class_bv_url: currentURL });

/** Arguments of the event by which a page learns that the view over it has lost its page. */
export const createLostViewDetails = (view: BVInstance, errMsg = 'render-process-gone') => [
  view.getBaseInfo(),
  null,
  [{ errNo: 1, errMsg }],
];

/**
 * The first load may be replaced by another one: some pages lead on by a script, and the student may press "refresh" before
 * the page is there. The view is open then, too, unless the other page fails.
 */
async function loadOrLeadOn(view: BVInstance, url: string): Promise<void> {
  const { page } = view;
  let hasPage = false;
  page.once('did-navigate', () => (hasPage = true));
  try {
    await view.loadURL(url);
  } catch (error) {
    if ((error as ShellError).code !== LOAD_ABORTED) throw error;
    // Each further load that is replaced also stops.
    while (!hasPage && !view.isDestroyed && page.isLoading) {
      await new Promise<void>(resolve => {
        page.once('did-stop-loading', resolve);
        page.once('destroyed', resolve);
      });
    }
    if (!hasPage || view.hasFailed || view.isDestroyed) throw error;
  }
}

export class CommonBVBIZ {
  private hasInit = false;

  constructor(
    private readonly manager: BeforeClassBvManager,
    /** The newer windows give their pages an isolated host object. */
    private readonly isIsolated: () => boolean,
  ) {}

  /** Pages drive the views by events of these names. */
  bootstrap(): void {
    if (this.hasInit) return;
    this.hasInit = true;
    const { events } = this.manager;
    events
      .handleFrom('LOAD_URL_BY_COMMON_BV', (opener, url, bounds) =>
        this.loadURLByCommonBV(url, bounds, opener),
      )
      .handle('TRIGGER_CURRENT_BV_CLOSE', () => this.triggerCurrentBVClose())
      .handle('GET_BV_INFO', id => this.getBVInfo(id))
      .handle('GET_ALL_BV_INFO', () => this.manager.getAllBVBaseInfo())
      .handle('CLOSE_BV_BYID', id => this.manager.destroyBrowserView(id))
      .handle('GET_USER_INFO', () => ({ uid: appState.getState(STATE.USER.UID) }))
      .handle('SET_FRONT_BV', idOrName => this.manager.setFrontBV(idOrName))
      .handle('SET_BACKEND_BV', idOrName => this.manager.setBackendBV(idOrName))
      .handle('SET_BV_FOCUS', idOrName => this.manager.setBVFocus(idOrName))
      .on('BV_LOGGER_VITALS', metric => this.bvLogerVitals(metric))
      .on('RELOAD_CURRENT_BV', () => this.reloadCurrentBV())
      .on('SET_BEFORE_CURRENT_BV_CLOSE_CALLBACK', () => this.setBeforeCurrentBVCloseCallBack())
      .on('CLOSE_CURRENT_BV', (...args) => this.closeCurrentBV(...args))
      .on('RE_LOGIN', () => this.reLogin())
      .on('CLOSE_BV', (start, count) => this.closeBV(start, count))
      .on('PASS_MESSAGE', message => this.passMessage(message));
  }

  /** The front one of the pages that the home page has opened. Games over it don't count. */
  getCurrentBV(): BVInstance | undefined {
    return this.manager.bvPoolManager.findTopByType(COMMON_BV);
  }

  /**
   * Opens a view. It is closed when its page can't be loaded, but not when another load takes the place of the first.
   */
  async loadURLByCommonBV(url: string, bounds?: ViewPlace, opener?: Page): Promise<CommonBVLoadResult> {
    if (!url) {
      BvmLog.error('loadURLByCommonBV URL is required');
      return { id: -1, errNo: 1, errMsg: 'URL is required' };
    }
    BvmLog.info('【课前_BV】loadURLByCommonBV', bounds);
    reportOpening(IStatus.BV_START);
    let view: BVInstance | undefined;
    try {
      view = await this.manager.createBrowserView(this.createSettings(), { type: COMMON_BV, bounds });
      if (!view) throw new Error('the view could not be made');
      const openedView = view;
      openedView.page.on('process-gone', () => {
        openedView.report(IStatus.BV_RENDER_PROCESS_GONE, toAddressField(openedView));
        inBackground('end of a view', this.closeLostView(openedView, '渲染进程丢失'));
      });
      // A view that hangs is closed, because the home page may share its process and would hang too.
      openedView.page.on('unresponsive', () =>
        inBackground('end of a view', this.closeLostView(openedView, '渲染进程卡死', 'unresponsive')),
      );
      if (opener)
        noteOpener(view.page, opener, () => inBackground('end of a view', this.closeWithOpener(openedView)));
      BvmLog.info(`【课前_BV】打开 URL ${url}`);
      // Later a link in the page may fail to load. The view is hidden then, but would still be the one that "back"
      // closes.
      const watchLinks = () =>
        openedView.page.on('did-fail-load', () => {
          if (openedView.hasFailed)
            inBackground('end of a view', this.closeLostView(openedView, '加载失败', 'did-fail-load'));
        });
      await loadOrLeadOn(view, url).finally(watchLinks);
      return { id: view.id, errNo: 0, errMsg: 'success' };
    } catch (error) {
      BvmLog.error(`【课前_BV】打开失败 URL ${url} error: ${messageOf(error)}`);
      reportOpening(IStatus.BV_START_ERROR);
      if (view?.hasFailed) await this.manager.destroyBrowserView(view.id);
      return { id: -1, errNo: 1, errMsg: messageOf(error) };
    }
  }

  private async closeWithOpener(view: BVInstance): Promise<void> {
    if (view.isDestroyed) return;
    await this.closeView(view, '打开它的页面已关闭');
    this.notifyActivated(this.getCurrentBV(), null);
  }

  private createSettings(): PageSettings {
    const isolation = this.isIsolated();
    const bridge = bridgeScript(isolation ? 'home-isolated' : 'home');
    return { ...baseSafeConfig, plugins: true, isolation, bridge };
  }

  /** Closes the front view, or asks its page to close itself if the page has registered for that. */
  async triggerCurrentBVClose(): Promise<{ hasNext: boolean } | false> {
    const view = this.getCurrentBV();
    if (!view) return false;
    const { id, name, beforeCloseCallback } = view;
    BvmLog.info(`【课前_BV】triggerCurrentBVClose id=${id} name=${name} ${beforeCloseCallback}`);
    if (beforeCloseCallback) this.manager.events.emitTo(name, BEFORE_EVENT_NAME.BEFORE_CURRENT_BV_CLOSE);
    else await this.manager.destroyBrowserView(id);
    return { hasNext: this.manager.findById(id) !== undefined };
  }

  async closeCurrentBV(...args: unknown[]): Promise<void> {
    const view = this.getCurrentBV();
    if (!view || view.page.isDestroyed) {
      BvmLog.info('[课前_BV] closeCurrentBV  no found');
      return;
    }
    await this.closeView(view, 'closeCurrentBV 关闭');
    this.notifyActivated(this.getCurrentBV(), args);
  }

  /** Skips the `start` newest views, and closes the `count` views before them. Without numbers, closes all views. */
  async closeBV(start?: number, count?: number): Promise<void> {
    BvmLog.info('[课前_BV] closeBV!', start, count);
    const views = this.manager.getAllBrowserViewsByType(COMMON_BV);
    if (views.length === 0) {
      BvmLog.info('[课前_BV] closeBV no found');
      return;
    }
    const endIndex = Math.max(0, views.length - (start || 0));
    const startIndex = Math.max(0, endIndex - (count || views.length));
    const viewsToClose = views.slice(startIndex, endIndex).reverse();
    for (const [index, view] of viewsToClose.entries()) {
      if (index > 0) this.notifyActivated(view, null);
      await this.closeView(view, 'BV 关闭');
    }
    this.notifyActivated(views[startIndex - 1], null);
  }

  private async closeView(view: BVInstance, reason: string): Promise<void> {
    view.report(IStatus.BV_CLOSE, toAddressField(view));
    BvmLog.info(`[课前_BV] ${reason}`, view.currentURL);
    await this.manager.destroyBrowserView(view.id);
  }

  /** Tells a view's page that it is in front now. Without a view, tells all pages, the home page among them. */
  private notifyActivated(view: BVInstance | undefined, details: unknown): void {
    this.manager.events.emitTo(view?.name ?? '*', AFTER_BV_ACTIVATED, details);
  }

  private async getBVInfo(id: number): Promise<BeforeClassBVInfo | null> {
    if (!id || typeof id !== 'number') throw new Error('Invalid browser view ID');
    return (await this.manager.getBVInfo(id)) ?? null;
  }

  private reloadCurrentBV(): void {
    const view = this.getCurrentBV();
    if (!view) return;
    BvmLog.info(`[课前_BV] reloadCurrentBV id=${view.id}`);
    view.reload();
    view.report(IStatus.BV_HANDLE_RETRY, toAddressField(view));
  }

  private setBeforeCurrentBVCloseCallBack(): void {
    BvmLog.debug('[课前_BV] setBeforeCurrentBVCloseCallBack');
    const view = this.getCurrentBV();
    if (view) view.beforeCloseCallback = true;
  }

  private reLogin(): void {
    this.getCurrentBV()?.reload();
    this.manager.events.emitTo(MAIN_WINDOW, BEFORE_EVENT_NAME.RE_LOGIN);
  }

  private passMessage(message: unknown): void {
    BvmLog.debug('[课前_BV] passMessage to ', JSON.stringify(message));
    this.manager.send2BWMessage(message);
  }

  private bvLogerVitals({ name, value, rating, id }: PageMetric): void {
    const view = this.getCurrentBV();
    view?.reportFields({
      ...toAddressField(view),
      bus_before_class_bv_log_vital_type: name,
      bus_before_class_bv_log_vital_value: value,
      bus_before_class_bv_log_vital_rating: rating,
      bus_before_class_bv_log_vital_id: id,
    });
  }

  /** Closes a view that has lost its page. A view in front of it stays as it is. */
  private async closeLostView(view: BVInstance, reason: string, errMsg?: string): Promise<void> {
    if (view.isDestroyed) return;
    const wasCurrent = view === this.getCurrentBV();
    const details = createLostViewDetails(view, errMsg);
    await this.closeView(view, `${reason}，关闭`);
    if (wasCurrent) this.notifyActivated(this.getCurrentBV(), details);
  }
}
