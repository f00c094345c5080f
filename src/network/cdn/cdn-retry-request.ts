/** The service's table of alternative domains for the hosts of its content network. */

import { netRequest } from '../../base/http/net-request';
import { inBackground } from '../../base/log/background';
import { CDNRetry } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { apis } from '../../config';
import { LocalDataKey } from '../../vocabulary';

export interface CdnRetryCache {
  /** Seconds since the epoch. */
  alternativeDomainsExpireTime?: number;
  /** For each host the domains to try instead, in this order. */
  alternativeDomains?: Record<string, string[]>;
}

interface AlternativeDomainResponse {
  errNo: number;
  data: {
    alternativeDomainsExpireTime: number;
    /** Each record's one member is named by the domain. */
    alternativeDomains: Record<string, Record<string, unknown>[]>;
  };
}

export interface CdnTableDependencies {
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  requestTable(): Promise<unknown>;
}

export class CDNRetryRequest {
  constructor(private readonly dependencies: CdnTableDependencies) {}

  /** Called once at the start of the client: a table that expires during the run stays in use. */
  bootstrap(): void {
    const isEmpty = Object.keys(this.localCDNExits()).length === 0;
    if (isEmpty) CDNRetry.info('CDNRetry: 未查到本地缓存的CDN数据');
    else if (this.cdnExpired()) CDNRetry.info('CDNRetry: 查询到本地存储的数据过期了');
    else return;
    inBackground('alternative domains', this.queryRemote());
  }

  async queryRemote(): Promise<void> {
    const { errNo, data } = (await this.dependencies.requestTable()) as AlternativeDomainResponse;
    if (errNo !== 0) return;
    CDNRetry.info('CDNRetry: 获取CDN容灾配置列表成功');
    const table: CdnRetryCache = {
      alternativeDomainsExpireTime: data.alternativeDomainsExpireTime,
      alternativeDomains: this.formatCDNResponse(data.alternativeDomains),
    };
    this.dependencies.store.set(LocalDataKey.CDN_RETRY_CACHE, table);
  }

  cdnExpired(): boolean {
    const { alternativeDomainsExpireTime = 0 } = this.localCDNExits();
    const isExpired = Math.floor(Date.now() / 1000) > alternativeDomainsExpireTime;
    CDNRetry.info(isExpired ? 'CDNRetry: 本地存储的数据已过期' : 'CDNRetry: 本地存储的数据未过期');
    return isExpired;
  }

  localCDNExits(): CdnRetryCache {
    const table = this.dependencies.store.get(LocalDataKey.CDN_RETRY_CACHE) as CdnRetryCache | undefined;
    if (!table) CDNRetry.info('CDNRetry: 本地存储的数据为空');
    return table ?? {};
  }

  formatCDNResponse(
    domains: AlternativeDomainResponse['data']['alternativeDomains'],
  ): Record<string, string[]> {
    CDNRetry.info('CDNRetry: 格式化容灾数据');
    return Object.fromEntries(
      Object.entries(domains).map(([host, list]) => [host, list.flatMap(Object.keys)]),
    );
  }
}

export const cdnRetryRequest = new CDNRetryRequest({
  store: localData,
  requestTable: async () => (await netRequest(apis.cdnRetry, { method: 'GET' })).json(),
});
