/** Chooses from where a package is downloaded: its own host, or the first alternative domain that answers. */

import { CDNRetry } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { backupDomainReg, cdnStats } from '../../config';
import { grayControl } from '../../settings/gray-control';
import { LocalDataKey, OSKAL_KEY } from '../../vocabulary';
import { replaceDomain } from '../rules/rule-sets';
import { type CdnRetryCache, cdnRetryRequest } from './cdn-retry-request';
import { checkDomain } from './probe';

const WRITE_AT_ONCE_AFTER_MS = 30_000;
const WRITE_DELAY_MS = 5000;
const SILENT_HOST_AVOIDED_MS = 300_000;

export interface CdnServiceDependencies {
  readSwitch(): unknown;
  readTable(): CdnRetryCache;
  probe(url: string): Promise<boolean>;
  stats: typeof cdnStats;
  saveStats(stats: typeof cdnStats): void;
}

export class CDNRetryService {
  private isOn = false;
  private readonly availableHosts = new Set<string>();
  /**
   * Hosts that have fallen silent in the middle of a file, and the time until which they come after all others, though they
   * may still answer. It is short because the student's own line may have been silent.
   */
  private readonly silentHosts = new Map<string, number>();
  private lastWriteTime = 0;
  private writeTimer: NodeJS.Timeout | undefined;

  constructor(private readonly dependencies: CdnServiceDependencies) {}

  /** The address to download from. Never fails. */
  async query(url: string): Promise<string> {
    // This may be called before the sign-in has brought the switch. Once on, the switch stays on for the run.
    this.isOn ||= Boolean(this.dependencies.readSwitch());
    return this.isOn ? this.checkCDNAvailability(url) : url;
  }

  /** After a failed download, every host is checked again. */
  clean(silentUrl?: string): void {
    this.availableHosts.clear();
    if (silentUrl) this.silentHosts.set(new URL(silentUrl).host, Date.now() + SILENT_HOST_AVOIDED_MS);
    else this.silentHosts.clear();
  }

  queryBackupUrl(host: string): string[] {
    const { alternativeDomains = {} } = this.dependencies.readTable();
    return Object.hasOwn(alternativeDomains, host) ? alternativeDomains[host]! : [];
  }

  private async checkCDNAvailability(url: string): Promise<string> {
    if (!/^https?:\/\//i.test(url)) {
      CDNRetry.error(`CDNRetry: Invalid URL provided: ${url}`);
      return url;
    }
    try {
      return await this.findWorkingUrl(url);
    } catch (error) {
      CDNRetry.info(`CDNRetry: 容灾检查出错: ${error}`);
      return url;
    } finally {
      this.scheduleDelayedWrite();
    }
  }

  private async findWorkingUrl(url: string): Promise<string> {
    const { stats } = this.dependencies;
    stats.totalRequest += 1;
    const { host } = new URL(url);
    if (this.availableHosts.has(host)) {
      stats.totalCached += 1;
      return url;
    }
    if (!backupDomainReg.test(host)) stats.mainRequestTotal += 1;
    if (await this.isAvailable(url, host)) {
      stats.mainSuccessRequests += 1;
      return url;
    }
    stats.mainFailRequests += 1;
    stats.fallbackTotal += 1;
    const alternativeUrl = await this.findAlternative(url, host);
    if (alternativeUrl) {
      stats.fallbackSuccess += 1;
      return alternativeUrl;
    }
    stats.fallbackFailure += 1;
    stats.totalFailure += 1;
    this.silentHosts.clear();
    CDNRetry.info('CDNRetry: 本地磁盘没有缓存，主域和备用域名无法使用');
    return url;
  }

  private async findAlternative(url: string, host: string): Promise<string | undefined> {
    for (const domain of this.queryBackupUrl(host)) {
      const alternativeUrl = replaceDomain(url, domain);
      const isAvailable = await this.isAvailable(alternativeUrl, domain);
      CDNRetry.info(`CDNRetry: 备用域名: ${domain} ${isAvailable ? '可用' : '不可用'}`);
      if (isAvailable) return alternativeUrl;
    }
    return undefined;
  }

  private async isAvailable(url: string, host: string): Promise<boolean> {
    if (Date.now() < (this.silentHosts.get(host) ?? 0)) return false;
    if (this.availableHosts.has(host)) return true;
    const hasAnswered = await this.dependencies.probe(url);
    if (hasAnswered) this.availableHosts.add(host);
    return hasAnswered;
  }

  private scheduleDelayedWrite(): void {
    if (Date.now() - this.lastWriteTime > WRITE_AT_ONCE_AFTER_MS) this.flushStats();
    else this.writeTimer ??= setTimeout(() => this.flushStats(), WRITE_DELAY_MS).unref();
  }

  private flushStats(): void {
    clearTimeout(this.writeTimer);
    this.writeTimer = undefined;
    this.lastWriteTime = Date.now();
    this.dependencies.saveStats({ ...this.dependencies.stats });
  }
}

export const cdnRetryService = new CDNRetryService({
  readSwitch: () => grayControl.queryGrayConfig(OSKAL_KEY.PC_CDN_RETRY),
  readTable: () => cdnRetryRequest.localCDNExits(),
  probe: checkDomain,
  stats: cdnStats,
  saveStats: stats => localData.set(LocalDataKey.CDN_RETRY_CACHE_STATS_DATA, stats),
});
