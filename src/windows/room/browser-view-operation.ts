import { BvmLog } from '../../base/log/logger';
import type { Transferable } from '../../shell/types';
import { BrowserViewStatus } from '../../vocabulary';
import type { EyeMode, ViewIdentifier } from '../../vocabulary/contracts/second-generation';
import type { QELBrowserView } from './browser-view';
import { type BrowserViewExtensionService, EXTENSION_STAGES } from './browser-view-extension';
import type { BrowserViewPool } from './browser-view-pool';

export interface MessageTarget {
  targetName?: string;
  targetId?: number;
}

/** Scripts that run in a view's page after each load. */
const INJECT_JS_TEMPLATES = {
  BASE_BV_INFO: (name: string, sourceType: number | undefined) =>
    `EV2Client.__browserViewName__ = ${JSON.stringify(name)};
EV2Client.__sourceType__ = ${JSON.stringify(String(sourceType))};`,
  PARENT_BV_NAME: (parentName: string) => `globalThis.__parentBVName__ = ${JSON.stringify(parentName)};`,
};

/** Operations on existing views. None of them throws: a page's request must not fail because a view has gone. */
export class BrowserViewOperationService {
  constructor(
    private readonly pool: BrowserViewPool,
    private readonly extension: BrowserViewExtensionService,
  ) {}

  /**
   * Tells a page the name and the source type of its view, and its parent's name. Each load of the page forgets them.
   */
  async injectBrowserViewInfo(
    view: QELBrowserView,
    name: string,
    sourceType?: number,
    parentName?: string,
  ): Promise<void> {
    const { BASE_BV_INFO, PARENT_BV_NAME } = INJECT_JS_TEMPLATES;
    try {
      await view.executeScript(
        BASE_BV_INFO(name, sourceType) + (parentName ? PARENT_BV_NAME(parentName) : ''),
      );
      BvmLog.debug(`BV注入基础信息成功: ${name}`);
    } catch (error) {
      const { message } = error as Error;
      BvmLog.error(`BV注入基础信息异常: ${message}`);
      view.executeScript(`console.log(${JSON.stringify(message)})`).catch(() => {});
    }
  }

  /** Shows or hides a view. A shown view lies above its neighbours, and below the views that stay on top. */
  setStatus(view: QELBrowserView, status: BrowserViewStatus): void {
    if (status === BrowserViewStatus.HIDE) view.hide();
    else {
      view.show();
      this.extension.reloadUI(view.id, EXTENSION_STAGES.SET_BROWSER_VIEW_STATUS);
    }
    BvmLog.debug(`设置BV状态成功: ${status}`);
  }

  setBrowserViewStatus({ status, ...identifier }: ViewIdentifier & { status: BrowserViewStatus }): void {
    void this.runOnView(identifier, '设置BV显隐状态', view => this.setStatus(view, status));
  }

  setBrowserViewResetZoom(identifier: ViewIdentifier): void {
    void this.runOnView(identifier, 'BV还原页面缩放比例', view => {
      view.page.zoomFactor = 1;
    });
  }

  eyeMode({ isOpen, color }: EyeMode): void {
    BvmLog.debug(`设置护眼模式: ${isOpen ? '开启' : '关闭'}`);
    for (const { bv } of this.pool.getAll()) {
      if (isOpen) bv.openProtectionEyeMode(color);
      else bv.closeProtectionEyeMode();
    }
  }

  /** Returns the key with which the style sheet can be removed again. */
  async insertCssToBrowserView({
    cssCode,
    ...identifier
  }: ViewIdentifier & { cssCode: string }): Promise<string | undefined> {
    return this.runOnView(identifier, 'BV注入CSS', view => view.page.insertCSS(cssCode));
  }

  async removeBrowserViewInsertedCss({
    key,
    ...identifier
  }: ViewIdentifier & { key: string }): Promise<boolean> {
    const isRemoved = await this.runOnView(identifier, '移除BV注入CSS', async view => {
      await view.page.removeInsertedCSS(key);
      return true;
    });
    return isRemoved ?? false;
  }

  setBrowserViewFocus(identifier: ViewIdentifier): void {
    void this.runOnView(identifier, '设置BV聚焦', view => view.page.focus());
  }

  executeScriptToBrowserView({ code, ...identifier }: ViewIdentifier & { code: string }): void {
    void this.runOnView(identifier, 'BV执行JS', view => view.executeScript(code));
  }

  /** Sends a message to one view, or to all if no target is given. */
  send2BrowserViewMessage(
    eventName: string,
    data: Transferable,
    extra: Transferable,
    target: MessageTarget = {},
  ): void {
    for (const view of this.findReceivers(target)) {
      try {
        view.page.send(eventName, data, extra);
      } catch (error) {
        BvmLog.error(`BV发送错误信息_异常_data:${JSON.stringify(data)}_${(error as Error).message}`);
      }
    }
  }

  private findReceivers({ targetName: name, targetId: id }: MessageTarget): QELBrowserView[] {
    if (!name && !id) return this.pool.getAll().map(({ bv }) => bv);
    const view = this.pool.get({ name, id });
    if (!view) {
      const key = name ? 'name' : 'id';
      BvmLog.info(`通过${key}获取BV_失败_${key}:${name ?? id}_未获取到对应BV`);
    }
    return view ? [view.bv] : [];
  }

  /**
   * Runs an operation on one view, at once. When there is no such view, or the operation fails, that is logged and the
   * result is undefined.
   */
  private async runOnView<T>(
    identifier: ViewIdentifier,
    logLabel: string,
    operation: (view: QELBrowserView) => T | Promise<T>,
  ): Promise<T | undefined> {
    try {
      const node = this.pool.get(identifier);
      if (!node) {
        BvmLog.info(`${logLabel}失败: ${JSON.stringify(identifier)} - 未找到对应BV`);
        return undefined;
      }
      const result = await operation(node.bv);
      BvmLog.debug(`${logLabel}成功: ${JSON.stringify(identifier)}`);
      return result;
    } catch (error) {
      BvmLog.error(`${logLabel}异常: ${JSON.stringify(identifier)} - ${error}`);
      return undefined;
    }
  }
}
