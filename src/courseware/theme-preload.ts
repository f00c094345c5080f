import { ThemeDownloadLog } from '../base/log/logger';
import { KeyedQueue } from '../base/tools/keyed-queue';
import type { ListedPackage } from '../vocabulary';
import { BatchTaskRunner } from './batch-task-runner';
import { theme } from './lesson-themes';
import { checkDataOK } from './package-run';
import { sourceManager } from './source-manager';

export interface ThemePreLoadRequest {
  resource: readonly ListedPackage[];
  /** The lesson. */
  curResourceId: number | string;
}

const BATCH_OPTIONS = { timeout: 10_000, whenErrorStop: true, parallel: 2 };

/**
 * Downloads the themes of a lesson without its other packages, one lesson after the other. For code that is added to the
 * client.
 */
export class ThemePreLoad {
  private readonly queue = new KeyedQueue();

  /** Also returns true if the download has failed. Then none of its themes is used. */
  _startLoad(request: ThemePreLoadRequest): Promise<true> {
    return this.queue.run('themes', () => this.load(request));
  }

  private async load({ resource, curResourceId }: ThemePreLoadRequest): Promise<true> {
    // Without a layout: the lesson may be open, and then keeps the one that it has.
    const items = sourceManager.formatSourceData(resource, curResourceId);
    ThemeDownloadLog.info('皮肤下载格式化之后的数据', items);
    if (!checkDataOK(items).isOk) {
      ThemeDownloadLog.info('皮肤下载格式化之后的数据 checkDataOK isok=false');
      return true;
    }
    const runner = new BatchTaskRunner(items, BATCH_OPTIONS, {
      onEnd: results => {
        for (const result of results) theme._cacheThemeConfig(curResourceId, result);
      },
      onError: error => ThemeDownloadLog.error('皮肤下载报错', error?.type ?? 0, error?.message ?? ''),
    });
    await runner.start();
    return true;
  }
}

export const themePreLoad = new ThemePreLoad();
