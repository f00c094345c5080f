/** Looks up where pages navigate to, and takes the student away from addresses that the service calls unsafe. */

import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { netRequest } from '../../base/http/net-request';
import { APM, HttpLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { apis, endpoints, renderProtocol, runtimeConfig } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import type { Page, RequestDetails, ResourceType } from '../../shell/types';
import { IAPMToolPointName, OSKAL_KEY } from '../../vocabulary';
import { isOnlinePage } from '../rights/service-pages';
import { isDocumentRequest } from './request-kinds';

interface LookupAnswer {
  errNo: number;
  errMsg?: string;
  data?: { block?: unknown };
}

interface Verdict {
  isBlock: unknown;
  blockFailed: 0 | 1;
  queryTime: number;
}

type Navigation = Pick<RequestDetails, 'url' | 'resourceType' | 'page'>;

export interface UnSafeBlockDependencies {
  isLookUpOn(): boolean;
  replacesUnsafePages(): boolean;
  safeDomains: readonly string[];
  lookUp(query: Record<string, string>): Promise<unknown>;
  report(point: { point: string } & Record<string, unknown>): void;
}

export class UnSafeBlock {
  private passCount = 0;
  private queryCount = 0;
  /** For each host that is being looked up, the addresses that asked meanwhile. */
  private readonly waitingUrls = new Map<string, string[]>();

  constructor(private readonly dependencies: UnSafeBlockDependencies) {}

  /** `url` is where the request goes; what is looked up is the address that the page asked for. */
  async detectURL(request: Navigation, url: string): Promise<void> {
    this.passCount += 1;
    if (!this.urlMatch(url, request.resourceType) || !this.dependencies.isLookUpOn()) return;
    HttpLog.info(`[拦截到不安全 url] - [${url}]`);
    const { host } = new URL(url);
    const waitingUrls = this.waitingUrls.get(host);
    if (waitingUrls) waitingUrls.push(url);
    else await this.lookUpHost(host, url, request);
  }

  /** Navigations by plain HTTP, and by HTTPS to hosts that are not known to be good. */
  urlMatch(url: string, resourceType: ResourceType): boolean {
    // One wrong answer about the service's own pages would keep all students out of class.
    if (!isDocumentRequest(resourceType) || !URL.canParse(url) || isOnlinePage(url)) return false;
    const { protocol, hostname } = new URL(url);
    if (protocol === 'http:') return hostname !== 'localhost' && hostname !== '127.0.0.1';
    return protocol === 'https:' && !this.isInWhitelist(hostname);
  }

  isInWhitelist(hostname: string): boolean {
    return this.dependencies.safeDomains.some(
      domain => hostname === domain || hostname.endsWith(`.${domain}`),
    );
  }

  logCounts(): void {
    const { passCount, queryCount } = this;
    APM.info('安全拦截数据统计：', { passCount, queryCount });
  }

  private async lookUpHost(host: string, url: string, request: Navigation): Promise<void> {
    this.waitingUrls.set(host, []);
    const whenArrived = waitForArrival(request);
    const start = Date.now();
    const verdict = await this.requestForBlock(request.url, request.page?.url || 'pc_electron');
    this.reportData(host, url, { ...verdict, queryTime: Date.now() - start });
    if (verdict.blockFailed) return;
    this.queryCount += 1;
    HttpLog.info('处理不安全链接', `url: ${url}, isBlock: ${verdict.isBlock}`);
    if (verdict.isBlock) await this.toInterceptPage(request.page, host, whenArrived);
  }

  private async requestForBlock(url: string, refurl: string): Promise<Omit<Verdict, 'queryTime'>> {
    try {
      const query = { appId: runtimeConfig.pcAppId ?? '', refurl, requesturl: url, isMainFrame: '1' };
      const answer = (await this.dependencies.lookUp(query)) as LookupAnswer;
      if (answer.errNo === 0) return { isBlock: answer.data?.block, blockFailed: 0 };
      HttpLog.error(`[非安全链接拦截 - 接口异常] - [${answer.errMsg}]`);
    } catch (error) {
      logFailure(error);
    }
    return { isBlock: 0, blockFailed: 1 };
  }

  /** One point for the address that was looked up and one for each that has waited for the same host. */
  private reportData(host: string, url: string, verdict: Verdict): void {
    const urls = [url, ...(this.waitingUrls.get(host) ?? [])];
    this.waitingUrls.delete(host);
    for (const blockUrl of urls) {
      this.dependencies.report({ point: IAPMToolPointName.UNSAFE_BLOCK, blockUrl, host, ...verdict });
    }
  }

  private async toInterceptPage(
    page: Page | null,
    host: string,
    whenArrived: Promise<string>,
  ): Promise<void> {
    if (!this.dependencies.replacesUnsafePages()) return;
    try {
      if (!page) throw new Error('no page to replace');
      // The student may have gone on, or back, while the address was looked up. If he has clicked on a second link to the
      // unsafe host, the page arrived there only by that.
      const arrivalHost = await whenArrived;
      if (![arrivalHost, host].includes(hostShownBy(page))) return;
      // The way back must not lead to the unsafe address.
      await page.replaceURL(renderProtocol.unSafe);
    } catch (error) {
      logFailure(error);
    }
  }
}

/**
 * Waits until the navigation has ended, and returns the host that the page shows then. If the page were replaced
 * sooner, the student could not go back to the previous one. A download ends without a new page, so the host is that of
 * the page which started it.
 */
async function waitForArrival({ page, resourceType }: Navigation): Promise<string> {
  if (!page) return '';
  if (resourceType === 'mainFrame') {
    await new Promise<void>(resolve => {
      page.once('did-navigate', () => resolve());
      page.once('did-stop-loading', resolve);
    });
  }
  return hostShownBy(page);
}

/**
 * The host whose page is shown. Only the host is compared: its other pages are no safer, and a page may change the
 * rest of its address.
 */
const hostShownBy = ({ url }: Page): string => (URL.canParse(url) ? new URL(url).host : '');

function logFailure(error: unknown): void {
  HttpLog.error(`[非安全链接拦截 - 代码执行异常] - [${messageOf(error)} ]`);
}

export const unsafeBlock = new UnSafeBlock({
  isLookUpOn: () =>
    Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_UNSAFE_BLOCK_COMBINE) || runtimeConfig.pc_unsafe_block),
  replacesUnsafePages: () => Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_UNSAFE_BLOCK_SHOWPAGE_COMBINE)),
  safeDomains: endpoints.safeDomains,
  lookUp: async query => {
    const address = runtimeConfig.openDevApi ? apis.blockApiDev : apis.blockApi;
    return (await netRequest(address, { method: 'GET', query })).json();
  },
  report: point => apmTool._log2APMV2(point),
});

globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, () => unsafeBlock.logCounts());
