import { inBackground } from '../../base/log/background';
import { CheckNetworkLog } from '../../base/log/logger';
import { reasonOfFailedFetch } from '../../base/tools/failures';
import { apis } from '../../config';
import { withSystemAuthorities } from '../../shell/network/system-authorities';
import { TrackingPoint, tracingInstance } from '../senders/tracking';

interface SiteCheck {
  url: string;
  ok: boolean;
  /** -1 without an answer. */
  status: number;
  ms: number;
  msg?: string;
}

const SITE_LIMIT_MS = 4000;

/** Checks whether a site answers, by a request without the client's cookies and request rules. Never rejects. */
async function inetChecksite(url: string): Promise<SiteCheck> {
  const start = performance.now();
  try {
    const signal = AbortSignal.timeout(SITE_LIMIT_MS);
    const answer = await withSystemAuthorities(() => fetch(url, { redirect: 'manual', signal }));
    const ms = Math.round(performance.now() - start);
    answer.body?.cancel().catch(() => {});
    return { url, ok: answer.status < 400, status: answer.status, ms };
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    return { url, ok: false, status: -1, ms: 0, msg: isLate ? 'timeout' : reasonOfFailedFetch(error) };
  }
}

/**
 * Checks all sites at once. Returns true with the first good answer: the student waits for that when the client starts,
 * and a site that is silent would add seconds. `onResults` gets all results, which may be later.
 */
export async function checkSites(
  sites: readonly string[],
  onResults: (checks: SiteCheck[]) => void,
): Promise<boolean> {
  const pendingChecks = sites.map(site => inetChecksite(site));
  inBackground('network check', Promise.all(pendingChecks).then(onResults));
  const pendingSuccesses = pendingChecks.map(async check => (await check).ok || Promise.reject());
  return Promise.any(pendingSuccesses).catch(() => false);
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

  checkHttpStatus(): Promise<boolean> {
    return checkSites(this.sites, reportChecks);
  }
}

function reportChecks(checks: SiteCheck[]): void {
  const goodChecks = checks.filter(check => check.ok);
  CheckNetworkLog.info(`http检测，结果:${JSON.stringify(checks)} hasOk=${goodChecks.length > 0}`);
  if (goodChecks.length === 0) {
    CheckNetworkLog.info('HTTP检测: 全部检测离线');
    return;
  }
  const averageMs = goodChecks.reduce((sum, check) => sum + check.ms, 0) / goodChecks.length;
  CheckNetworkLog.info(`HTTP检测: 在线： ${goodChecks.length}次检测均在线, 接口请求平均耗时${averageMs}ms`);
  tracingInstance.log(TrackingPoint.CheckNetworkHttp, averageMs);
}

export const baseCheckWork = new BaseCheckWork();
