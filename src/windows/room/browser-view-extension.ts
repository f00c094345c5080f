import { bvDialogEvent } from '../../base/events/event-bus';
import { BvmLog } from '../../base/log/logger';
import type { Rectangle } from '../../shell/types';
import { RegisterOtherBrowserViewType, type ValueOf } from '../../vocabulary';
import type { BrowserViewPool } from './browser-view-pool';

/** The operations after which the views that stay on top may have to be raised again. */
export const EXTENSION_STAGES = {
  CREATE_BROWSER_VIEW: 'createBrowserView',
  UPDATE_BROWSER_VIEW: 'updateBrowserView',
  SET_TOP_BROWSER_VIEW: 'setTopBrowserView',
  SET_BROWSER_VIEW_STATUS: 'setBrowserViewStatus',
} as const;
export type ExtensionStage = (typeof EXTENSION_STAGES)[keyof typeof EXTENSION_STAGES];

/** What the owners of outside views hear on the "bvDialog" namespace. */
export const BVM_EVENTS = { TOP_LEVEL_CHANGE: 'TopLevelChange', DESTROY: 'Destroy' } as const;

/** A view that someone else has put into the same window. */
export interface OutsideView {
  id: number;
  name?: string;
  bounding?: Rectangle;
  zIndex?: number;
  url?: string;
}

/** Keeps the window's UI views above the others, and tells the owners of outside views when layers have changed. */
export class BrowserViewExtensionService {
  private outsideViews: OutsideView[] = [];

  constructor(private readonly pool: BrowserViewPool) {}

  registerThirdParty(kind: RegisterOtherBrowserViewType, view: OutsideView): void {
    if (kind === RegisterOtherBrowserViewType.ADD) {
      this.outsideViews.push(view);
      BvmLog.info(`注册第三方BV_添加结束_options:${JSON.stringify(view)}`);
    } else if (kind === RegisterOtherBrowserViewType.DESTORY) {
      this.unregisterThirdParty(view.id);
      BvmLog.info(`[注册第三方BV]_销毁结束_id:${view.id}`);
    }
  }

  unregisterThirdParty(id: number): void {
    this.outsideViews = this.outsideViews.filter(view => view.id !== id);
  }

  getRegisteredViews(): OutsideView[] {
    return [...this.outsideViews];
  }

  /**
   * Raises the UI views again after another view was created, raised or shown. `id` is the id of that view, which is
   * in its place already.
   */
  reloadUI(id: number, stage: ExtensionStage): void {
    if (stage === EXTENSION_STAGES.UPDATE_BROWSER_VIEW) return;
    const views = this.pool.getUIViews();
    BvmLog.info(
      `reloadUI_开始 因为 stage=${stage} id=${id} name=${this.pool.getBrowserViewNameById(id)} 的变更引起, 当前容器层级${this.pool.getLayerOrder()}`,
      views.map(view => view.id),
    );
    for (const view of views) {
      if (view.id !== id && view.bv.isAttached && view.bv.set2Top()) this.pool.moveToTop(view.id);
    }
    BvmLog.info(`reloadUI_结束 当前容器层级${this.pool.getLayerOrder()}`);
    this.notifyThirdParty(BVM_EVENTS.TOP_LEVEL_CHANGE);
  }

  notifyThirdParty(notice: ValueOf<typeof BVM_EVENTS>): void {
    BvmLog.debug(`通知第三方_Action_${notice}`);
    bvDialogEvent.emit(notice);
  }

  clear(): void {
    this.outsideViews = [];
    BvmLog.info('BrowserView扩展服务_清理完成');
  }

  getStats() {
    return {
      registeredCount: this.outsideViews.length,
      registeredViews: this.outsideViews.map(({ id, name }) => ({ id, name })),
    };
  }
}
