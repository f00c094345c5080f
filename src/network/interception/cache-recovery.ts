import { HttpLog } from '../../base/log/logger';
import type { RequestDetails, ResourceType } from '../../shell/types';

/**
 * Errors of a damaged cache. A cache miss isn't one: it also occurs when a page goes back to the answer of a form,
 * which is never cached. Nor is ERR_CACHE_AUTH_FAILURE_AFTER_READ: a server has sent half of a file, and wants a password
 * for the rest. The browser forgets such a file by itself. Networks cause errors such as
 * ERR_DNS_CACHE_INVALIDATION_IN_PROGRESS.
 */
const DAMAGED_CACHE = /ERR_CACHE_(?!MISS|AUTH)/;
const PAGE_PARTS: readonly ResourceType[] = ['stylesheet', 'script', 'subFrame', 'mainFrame'];

export interface CacheRecoveryDependencies {
  /** Settles when nothing of the damaged cache is left. */
  clearCaches(): Promise<unknown>;
  showErrorBox(title: string, text: string): Promise<void>;
  quit(): void;
}

/** A damaged browser cache leaves pages without their parts: it is emptied, and the client has to start again. */
export class CacheRecovery {
  private isRunning = false;

  constructor(private readonly dependencies: CacheRecoveryDependencies) {}

  async cacheError({
    error,
    resourceType,
  }: Pick<RequestDetails, 'resourceType'> & { error: string }): Promise<void> {
    if (this.isRunning || !DAMAGED_CACHE.test(error) || !PAGE_PARTS.includes(resourceType)) return;
    this.isRunning = true;
    try {
      await this.dependencies.clearCaches();
      await this.dependencies.showErrorBox('提示', '数据异常，请重新启动软件哦');
      this.dependencies.quit();
    } catch (failure) {
      HttpLog.error('[requestInterceptor - 缓存清理失败]', failure);
    } finally {
      this.isRunning = false;
    }
  }
}
