import { CORE_DOMAIN, runtimeConfig } from '../../config';
import { network } from '../../shell';
import type { HttpRequest, HttpResponse } from '../../shell/types';
import { REQUEST_SOURCE_HEADER, REQUEST_SOURCE_MAIN_PROCESS } from '../../vocabulary';
import { netRequestLog } from '../log/logger';
import { maskSecrets } from '../log/mask-secrets';
import { appState, STATE } from '../store/state-hub';
import { isObject } from '../tools/type-guards';
import { type Fields, toFormText, withQuery } from '../tools/urls';
import { netTrack } from './net-track';
import { dateOf, serverOffset } from './server-offset';
import { createSiteCheck } from './service-sites';

export {
  REQUEST_SOURCE_HEADER as NET_REQUEST_SOURCE_HEADER,
  REQUEST_SOURCE_MAIN_PROCESS as NET_REQUEST_SOURCE,
};

export interface NetRequestOptions extends Omit<HttpRequest, 'url' | 'body'> {
  query?: Fields;
  /** A record is sent as a form. */
  body?: HttpRequest['body'] | Fields;
}

export interface NetResponse extends HttpResponse {
  statusCode: number;
}

const ANSWER_LIMIT_MS = 30_000;
/** Long enough for pictures and logs over a slow connection. */
const UPLOAD_LIMIT_MS = 600_000;
/** The slowest line for which the time limit is long enough. Pages also send pictures as text. */
const SLOWEST_BYTES_PER_MS = 10;

let isServiceAddress: ((address: string) => boolean) | undefined;

/**
 * Sends a request from the main process. An address that is only a path goes to the application host. Requests to the
 * service's own hosts carry the session cookie. The promise resolves for an answer of any status, and rejects only when
 * no answer comes in time.
 */
export async function netRequest(url: string, options: NetRequestOptions = {}): Promise<NetResponse> {
  const request = _beforeRequest(url, options);
  let response: HttpResponse;
  try {
    response = await network.request(request);
  } catch (error) {
    trackFailure(request.url, error);
    throw error;
  }
  trackAnswer(request.url, response);
  return Object.assign(response, { statusCode: response.status });
}

/** Completes address and headers. */
export function _beforeRequest(url: string, { query, ...options }: NetRequestOptions): HttpRequest {
  const address = withQuery(toAbsoluteUrl(url), query);
  const request = withForm(options);
  const { cookies = true } = request;
  const shouldSendCookies = typeof cookies === 'function' ? cookies(address) : cookies;
  const requestHeaders = shouldSendCookies ? withSession(address, request.headers) : request.headers;
  const headers = { ...requestHeaders, ...sourceHeader };
  return { ...request, timeout: request.timeout ?? timeoutOf(request.body), url: address, headers };
}

/** Timeout of requests whose caller names none, so that a silent service doesn't keep it waiting for ever. */
const timeoutOf = (body: HttpRequest['body']) =>
  body instanceof FormData
    ? UPLOAD_LIMIT_MS
    : ANSWER_LIMIT_MS + Math.ceil((body?.length ?? 0) / SLOWEST_BYTES_PER_MS);

const sourceHeader = { [REQUEST_SOURCE_HEADER]: REQUEST_SOURCE_MAIN_PROCESS };

const isForm = (body: NetRequestOptions['body']): body is Fields => isObject(body);

function withForm({ body, ...rest }: Omit<NetRequestOptions, 'query'>): Omit<HttpRequest, 'url'> {
  if (!isForm(body)) return { ...rest, body };
  const headers = { 'Content-Type': 'application/x-www-form-urlencoded', ...rest.headers };
  return { ...rest, body: toFormText(body), headers };
}

function toAbsoluteUrl(url: string): string {
  if (/^https?:\/\//i.test(url)) return url;
  netRequestLog.debug('处理接口不带域名的情况', url);
  return new URL(url, runtimeConfig.appHost).href;
}

function withSession(address: string, headers: Record<string, string> = {}): Record<string, string> {
  isServiceAddress ??= createSiteCheck([runtimeConfig.appHost, ...CORE_DOMAIN]);
  const cookie = appState.getState(STATE.USER.COOKIE);
  // Over plain http anybody in the same network could read it.
  const isUnencrypted = /^http:/i.test(address) && runtimeConfig.appHost.startsWith('https:');
  if (!cookie || isUnencrypted || !isServiceAddress(address)) return headers;
  const otherHeaders = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'cookie');
  return { ...Object.fromEntries(otherHeaders), Cookie: cookie };
}

function trackAnswer(address: string, { status, ok, headers }: HttpResponse): void {
  const url = maskSecrets(address);
  netTrack._logPoint(
    ok ? { url, sCount: 1, eCount: 0 } : { url, sCount: 0, eCount: 1, erCode: status, eStack: '' },
  );
  serverOffset._syncServerTime(dateOf(headers));
  netRequestLog.debug(`response: ${status}, ${url}`);
}

function trackFailure(url: string, error: unknown): void {
  const { message, stack = '' } = error instanceof Error ? error : new Error(String(error));
  netTrack._logPoint({ url: maskSecrets(url), sCount: 0, eCount: 1, eCode: message, eStack: stack });
  netRequestLog.info(`error: ${message}`);
}
