/** Changes the size of this page's view, one change at a time. */
import type { ViewBounding, ViewIdentifier } from '../../../src/vocabulary/contracts/second-generation';
import { viewLog } from './logger';

export type SizedView = ViewIdentifier & { bounding: ViewBounding };
export type SizeOperation = 'setDefaultSizeBrowserView' | 'setMiniSizeBrowserView';

const STATUS_DURING = {
  setDefaultSizeBrowserView: 'defaultsizeing',
  setMiniSizeBrowserView: 'minisizeing',
} as const satisfies Record<SizeOperation, string>;
/** "pending" means that no change is under way. */
type ProxyBVStatus = 'pending' | (typeof STATUS_DURING)[SizeOperation];

export class SizeGuard {
  private status: ProxyBVStatus = 'pending';
  /** Tells the one change that waits whether its turn has come, or a later change has taken its place. */
  private resolveWaiting: ((isItsTurn: boolean) => void) | undefined;

  constructor(private readonly update: (view: SizedView) => Promise<{ errNo?: number }>) {}

  async change(operation: SizeOperation, view?: SizedView): Promise<true | undefined> {
    viewLog.info(operation, view);
    if (this.status !== 'pending') {
      viewLog.warn(`${operation}等一下，正在 ${this.status} 中`);
      if (!(await this.waitForTurn())) return undefined;
      viewLog.info(`${operation} from 忙后重放执行`, view);
      return this.change(operation, view);
    }
    this.status = STATUS_DURING[operation];
    try {
      if (view && (await this.update(view)).errNo !== 0) viewLog.error(`${operation} 更新失败`);
    } catch (error) {
      viewLog.error(`${operation} 发生错误`, error);
    }
    this.status = 'pending';
    this.resolveWaiting?.(true);
    this.resolveWaiting = undefined;
    return true;
  }

  private waitForTurn(): Promise<boolean> {
    this.resolveWaiting?.(false);
    return new Promise(resolve => {
      this.resolveWaiting = resolve;
    });
  }
}
