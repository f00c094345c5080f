import { HttpLog } from '../../base/logger';
import type { RequestDetails } from '../../shell/types';
import { PREVIEW, REQUEST_SOURCE_HEADER, REQUEST_SOURCE_MAIN_PROCESS } from '../../vocabulary';
import { isPageCall, SOURCE_KEY, warnOfOtherSource } from './url-steps';

export type Headers = Record<string, string>;

export interface HeaderSettings {
  appId: string;
  openPreview: boolean;
}

/** The headers with which a request leaves the client. */
export function requestHeaders(
  { url, resourceType }: Pick<RequestDetails, 'url' | 'resourceType'>,
  given: Headers,
  { appId, openPreview }: HeaderSettings,
): Headers {
  // Main-process requests are known by a mark that must not leave the client.
  const { [REQUEST_SOURCE_HEADER]: source, ...headers } = given;
  if (source !== undefined) HttpLog.debug(`[requestInterceptor - 移除自定义头部标记] - [${url}]`);

  const isCall = url.startsWith('http') && isPageCall(resourceType);
  if (isCall && headers[SOURCE_KEY] === undefined) {
    headers[SOURCE_KEY] = appId;
    HttpLog.debug(`[requestInterceptor - Header 添加流量特征 Key] - [${url}]`);
  } else if (isCall && headers[SOURCE_KEY] !== appId)
    warnOfOtherSource('Header', headers[SOURCE_KEY]!, appId);

  if (openPreview && (isCall || source === REQUEST_SOURCE_MAIN_PROCESS)) {
    headers[PREVIEW] = 'true';
    HttpLog.debug(`[requestInterceptor - Header 添加全链路预演 Key] - [${url}]`);
  }
  return headers;
}

/** Cookies must also travel with requests of pages on other sites. */
export function crossSiteCookies(headers: Record<string, string[]>): string[] {
  const name = Object.keys(headers).find(header => header.toLowerCase() === 'set-cookie');
  const lines = name ? headers[name]! : [];
  return lines.map(line => (line.includes('SameSite=None') ? line : `${line}; SameSite=None; Secure`));
}
