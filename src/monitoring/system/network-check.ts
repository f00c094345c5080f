import { CheckNetworkLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { apis } from '../../config';
import { TrackingPoint, tracingInstance } from '../senders/tracking';

export interface SiteCheck {
  url: string;
  ok: boolean;
  /** -1 without an answer. */
  status: number;
  ms: number;
  msg?: string;
}

const SITE_LIMIT_MS = 4000;

/** Checks whether a site answers, by a request without the client's cookies and request rules. Never rejects. */
export async function inetChecksite(url: string, limit = SITE_LIMIT_MS): Promise<SiteCheck> {
  const start = performance.now();
  try {
    const answer = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(limit) });
    const ms = Math.round(performance.now() - start);
    answer.body?.cancel().catch(() => {});
    return { url, ok: answer.status < 400, status: answer.status, ms };
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    return { url, ok: false, status: -1, ms: 0, msg: isLate ? 'timeout' : messageOf(error) };
  }
}

/** Online means that at least one of the service's sites answers. */
export class BaseCheckWork {
  constructor(private readonly sites: readonly string[] = apis.CHECK_NETWORK_SITES) {}

  /** Checks the sites, and reports whether the client is online. */
  async init(): Promise<boolean> {
    const isOnline = await this.checkHttpStatus();
    tracingInstance.log(TrackingPoint.CheckNetworkResult, isOnline ? 1 : -1);
    return isOnline;
  }

  async checkHttpStatus(): Promise<boolean> {
    const checks = await Promise.all(this.sites.map(site => inetChecksite(site)));
    const good = checks.filter(check => check.ok);
    CheckNetworkLog.info(`http检测，结果:${JSON.stringify(checks)} hasOk=${good.length > 0}`);
    if (good.length === 0) {
      CheckNetworkLog.info('HTTP检测: 全部检测离线');
      return false;
    }
    const average = good.reduce((sum, check) => sum + check.ms, 0) / good.length;
    CheckNetworkLog.info(`HTTP检测: 在线： ${good.length}次检测均在线, 接口请求平均耗时${average}ms`);
    tracingInstance.log(TrackingPoint.CheckNetworkHttp, average);
    return true;
  }
}

export const baseCheckWork = new BaseCheckWork();
