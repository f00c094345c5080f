import { HttpLog } from '../../base/log/logger';
import { endsCookie } from '../../shell/network/cookie-rules';
import type { Page, RequestDetails } from '../../shell/types';
import {
  PREVIEW,
  REQUEST_SOURCE_HEADER,
  REQUEST_SOURCE_MAIN_PROCESS,
  SESSION_COOKIE,
} from '../../vocabulary';
import { isDocumentOrCall } from './request-kinds';
import { SOURCE_KEY, warnOfOtherSource } from './url-steps';

export type Headers = Record<string, string>;

export interface HeaderSettings {
  appId: string;
  openPreview: boolean;
}

const uncachedPages = new WeakSet<Page>();

/** From now on the page's documents come from the service itself, never from the browser's cache. */
export function bypassCache(page: Page): void {
  uncachedPages.add(page);
}

/** The headers with which a request leaves the client: the given record itself when nothing has to change. */
export function adaptRequestHeaders(
  { url, resourceType, page }: Pick<RequestDetails, 'url' | 'resourceType'> & Partial<RequestDetails>,
  headers: Headers,
  { appId, openPreview }: HeaderSettings,
): Headers {
  const source = headers[REQUEST_SOURCE_HEADER];
  const isCall = url.startsWith('http') && isDocumentOrCall(resourceType);
  const addedHeaders: Headers = {};
  if (isCall && headers[SOURCE_KEY] === undefined) {
    addedHeaders[SOURCE_KEY] = appId;
    HttpLog.debug(`[requestInterceptor - Header 添加流量特征 Key] - [${url}]`);
  } else if (isCall && headers[SOURCE_KEY] !== appId)
    warnOfOtherSource('Header', headers[SOURCE_KEY]!, appId);
  if (openPreview && (isCall || source === REQUEST_SOURCE_MAIN_PROCESS)) {
    addedHeaders[PREVIEW] = 'true';
    HttpLog.debug(`[requestInterceptor - Header 添加全链路预演 Key] - [${url}]`);
  }
  if (page && resourceType === 'mainFrame' && uncachedPages.has(page)) addedHeaders.pragma = 'no-cache';
  const keptHeaders = removeRequestSource(url, headers);
  return Object.keys(addedHeaders).length > 0 ? { ...keptHeaders, ...addedHeaders } : keptHeaders;
}

/** The mark of the main process's requests is meant for the steps above and never leaves the client. */
export function removeRequestSource(url: string, headers: Headers): Headers {
  const { [REQUEST_SOURCE_HEADER]: source, ...otherHeaders } = headers;
  if (source === undefined) return headers;
  HttpLog.debug(`[requestInterceptor - 移除自定义头部标记] - [${url}]`);
  return otherHeaders;
}

/** Cookies must also travel with requests of pages on other sites. */
export function toCrossSiteCookies(headers: Record<string, string[]>): string[] {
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

/**
 * Whether the host has a session of its own after these lines of an answer; undefined if they don't change it. `sentAt` is the
 * "Date" header of the answer.
 */
export function hasHostSessionAfter(
  lines: readonly string[],
  url: string,
  sentAt?: string,
): boolean | undefined {
  const lastLine = lines.findLast(isSessionOfHost);
  return lastLine === undefined ? undefined : !endsCookie(lastLine, url, sentAt);
}
