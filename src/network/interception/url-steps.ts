/**
 * What happens to the address of a request before it is sent. Each step sees the address as the steps before it have
 * left it, and returns another one or nothing.
 */
import { HttpLog } from '../../base/log/logger';
import { removeURLIgnoreArg } from '../../base/tools/urls';
import { pageUrlsOf } from '../../shell/network/frame-pages';
import { isNearby } from '../../shell/network/nearby-hosts';
import type { RequestDetails } from '../../shell/types';
import { IGNORE_CLOUD_MATCH, XUNJIAN } from '../../vocabulary';
import { splitAtToken } from '../local-files';
import { isOwnPage } from '../rights/service-pages';
import { checkHost } from '../rules/rule-sets';
import { isDocumentOrCall, isDocumentRequest } from './request-kinds';

export type ChainRequest = Pick<RequestDetails, 'url' | 'resourceType' | 'page' | 'frame' | 'isRedirected'>;
export type UrlStep = (url: string, request: ChainRequest) => string | undefined;

export interface UrlStepDependencies {
  appHost(): string;
  appId(): string;
  /** Port of the local HTTP server. */
  localPort(): number;
  localPackage: UrlStep;
  replaceRules(url: string): string | undefined;
  xunjian: boolean;
}

/** Marks the client's own traffic, as query argument and as header. */
export const SOURCE_KEY = 'na__qel_source__';
/** Local pages write this into addresses that belong to the service. */
export const NEED_REDIRECT = '*needredirect*';
const LOOPBACK = '127.0.0.1';

export function createUrlSteps(dependencies: UrlStepDependencies): readonly UrlStep[] {
  const localToOnline: UrlStep = (url, { resourceType }) => {
    if (!url.includes(NEED_REDIRECT)) return undefined;
    HttpLog.debug(`[requestInterceptor - needredirect] - [${url} ${resourceType}]`);
    const { pathname, search, hash } = new URL(url.replace(NEED_REDIRECT, ''));
    return dependencies.appHost() + pathname + search + hash;
  };

  const localResource: UrlStep = (url, { resourceType }) => {
    const match = url.includes(LOOPBACK) ? null : splitAtToken(url);
    if (!match) return undefined;
    HttpLog.debug(`[requestInterceptor - 拦截 cocos 课件、资源包请求] - [${url} ${resourceType}]`);
    return `http://${LOOPBACK}:${dependencies.localPort()}/${match.folder}${match.rest}`;
  };

  const doubleCloudIntercept: UrlStep = (url, { resourceType }) => {
    if (url.includes(IGNORE_CLOUD_MATCH)) return undefined;
    if (!isDocumentOrCall(resourceType) && !(resourceType === 'other' && isServiceCall(url)))
      return undefined;
    HttpLog.debug(`[requestInterceptor - 拦截匹配双云规则的 url] - [${url}]`);
    return dependencies.replaceRules(url);
  };

  const ignoreCloud: UrlStep = url => {
    if (!url.includes(IGNORE_CLOUD_MATCH)) return undefined;
    HttpLog.debug(`[requestInterceptor - 处理不需要走双云的 url] - [${url}]`);
    return removeURLIgnoreArg(url);
  };

  const doubleSlashes: UrlStep = (url, request) => {
    if (url.indexOf('//') === url.lastIndexOf('//')) return undefined;
    console.log(`[requestInterceptor - 过滤双斜杠] - [${request.url}]`);
    return checkHost(url);
  };

  /**
   * Fetches the scripts of the service's pages by https, even if a page says "http", as the browser itself does with
   * pictures. Anybody in the same network could change a script on the way, and it would have all rights of its page.
   */
  const secureScripts: UrlStep = (url, { resourceType, frame }) => {
    if (resourceType !== 'script' || !url.startsWith('http:') || isNearby(url)) return undefined;
    const [requestingUrl = ''] = pageUrlsOf(frame);
    const isAtRisk = dependencies.appHost().startsWith('https:') && isOwnPage(requestingUrl);
    return isAtRisk ? url.replace('http:', 'https:') : undefined;
  };

  const addKeyInQuery: UrlStep = (url, { resourceType, frame, isRedirected }) => {
    if (!isDocumentRequest(resourceType)) return undefined;
    const isReloaded = frame?.url.split('#', 1)[0] === url;
    // One more redirect would cost the page its cookies after a server's redirect, and its state at a reload. The header of
    // the same name is sent in any case.
    if (isRedirected || isReloaded) return undefined;
    const currentSource = new URL(url).searchParams.get(SOURCE_KEY);
    const appId = dependencies.appId();
    if (currentSource === null) {
      HttpLog.debug(`[requestInterceptor - Query 添加流量特征 Key] - [${url}]`);
      return withArgument(url, SOURCE_KEY, appId);
    }
    if (currentSource !== appId) warnOfOtherSource('Query', currentSource, appId);
    return undefined;
  };

  const addXunJianKeyInQuery: UrlStep = (url, { resourceType }) => {
    if (!dependencies.xunjian || !isDocumentOrCall(resourceType)) return undefined;
    HttpLog.debug(`[requestInterceptor - 自动化巡检追加参数] - [${url} ${resourceType}]`);
    return new URL(url).searchParams.get(XUNJIAN) === '1' ? undefined : withArgument(url, XUNJIAN, '1');
  };

  return [
    localToOnline,
    localResource,
    dependencies.localPackage,
    doubleCloudIntercept,
    ignoreCloud,
    doubleSlashes,
    secureScripts,
    addKeyInQuery,
    addXunJianKeyInQuery,
  ];
}

/** Where the request goes in the end. A step that fails on an address leaves it as it is. */
export function rewriteUrl(steps: readonly UrlStep[], request: ChainRequest): string {
  let url = request.url;
  for (const step of steps) {
    try {
      url = step(url, request) ?? url;
    } catch (error) {
      HttpLog.error(`[requestInterceptor] - [${url}]`, error);
    }
  }
  return url;
}

export function warnOfOtherSource(place: 'Query' | 'Header', source: string, appId: string): void {
  HttpLog.warn(
    `[requestIntercept] - ${place} 中携带流量特征 Key 与端内不一致 - [FE: ${source} | 端内：${appId}]`,
  );
}

/** Requests of the main process: calls and pages of the service, not files. */
function isServiceCall(url: string): boolean {
  const path = /\/\/[^/]*\/([^?]*)/.exec(url)?.[1] ?? '';
  return !path.includes('.') || path.includes('.html');
}

function withArgument(url: string, name: string, value: string): string {
  const [, address = '', fragment = ''] = /^([^#]*)(.*)$/s.exec(url) ?? [];
  return `${address}${address.includes('?') ? '&' : '?'}${name}=${value}${fragment}`;
}
