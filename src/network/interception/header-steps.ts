import { HttpLog } from '../../base/log/logger';
import type { Page, RequestDetails } from '../../shell/types';
import {
  PREVIEW,
  REQUEST_SOURCE_HEADER,
  REQUEST_SOURCE_MAIN_PROCESS,
  SESSION_COOKIE,
} from '../../vocabulary';
import { isPageCall } from './request-kinds';
import { SOURCE_KEY, warnOfOtherSource } from './url-steps';

export type Headers = Record<string, string>;

export interface HeaderSettings {
  appId: string;
  openPreview: boolean;
}

const alwaysFresh = new WeakSet<Page>();

/** From now on the page's documents come from the service itself, never from the browser's cache. */
export function keepFresh(page: Page): void {
  alwaysFresh.add(page);
}

/** The headers with which a request leaves the client: the given record itself when nothing has to change. */
export function requestHeaders(
  { url, resourceType, page }: Pick<RequestDetails, 'url' | 'resourceType'> & Partial<RequestDetails>,
  given: Headers,
  { appId, openPreview }: HeaderSettings,
): Headers {
  const source = given[REQUEST_SOURCE_HEADER];
  const isCall = url.startsWith('http') && isPageCall(resourceType);
  const added: Headers = {};
  if (isCall && given[SOURCE_KEY] === undefined) {
    added[SOURCE_KEY] = appId;
    HttpLog.debug(`[requestInterceptor - Header 添加流量特征 Key] - [${url}]`);
  } else if (isCall && given[SOURCE_KEY] !== appId) warnOfOtherSource('Header', given[SOURCE_KEY]!, appId);
  if (openPreview && (isCall || source === REQUEST_SOURCE_MAIN_PROCESS)) {
    added[PREVIEW] = 'true';
    HttpLog.debug(`[requestInterceptor - Header 添加全链路预演 Key] - [${url}]`);
  }
  if (page && resourceType === 'mainFrame' && alwaysFresh.has(page)) added.pragma = 'no-cache';
  const kept = removeRequestSource(url, given);
  return Object.keys(added).length > 0 ? { ...kept, ...added } : kept;
}

/** The mark of the main process's requests is meant for the steps above and never leaves the client. */
export function removeRequestSource(url: string, given: Headers): Headers {
  const { [REQUEST_SOURCE_HEADER]: source, ...others } = given;
  if (source === undefined) return given;
  HttpLog.debug(`[requestInterceptor - 移除自定义头部标记] - [${url}]`);
  return others;
}

/** Cookies must also travel with requests of pages on other sites. */
export function crossSiteCookies(headers: Record<string, string[]>): string[] {
  const name = Object.keys(headers).find(header => header.toLowerCase() === 'set-cookie');
  const lines = name ? headers[name]! : [];
  return lines.map(line => (line.includes('SameSite=None') ? line : `${line}; SameSite=None; Secure`));
}

/** Adds a line that also changes the client's copy of the host's session, which is for the whole `domain`. */
export const withSessionCopy = (lines: readonly string[], domain: string): string[] => [
  ...lines.filter(isSessionOfHost).map(line => `${line}; HttpOnly; Domain=${domain}`),
  ...lines,
];

const isSessionOfHost = (line: string) =>
  line.startsWith(`${SESSION_COOKIE}=`) && /;\s*path=\/(;|$)/i.test(line) && !/;\s*domain=/i.test(line);
