import { BeforeClassLog } from '../base/logger';
import { renderProtocol } from '../config';
import type { Window } from '../shell/types';
import { windowAdapter } from '../windows';

/** A page that ends again within this time is not tried a third time. */
const STABLE_AFTER = 60_000;

/** A home page whose process has ended would leave an empty window: it is loaded again, or an error page is. */
export function reviveLostPage({ page }: Window, now: () => number = Date.now): void {
  let lastLoss = Number.NEGATIVE_INFINITY;
  page.on('process-gone', ({ reason }) => {
    const isFirst = now() - lastLoss > STABLE_AFTER;
    lastLoss = now();
    BeforeClassLog.error('[课前页] 页面进程丢失', reason, isFirst ? '重新加载' : '显示错误页');
    const { online } = windowAdapter.beforeClassGetPageList();
    windowAdapter.beforeClassLoadURL(isFirst ? page.url || online : renderProtocol.programError);
  });
}
