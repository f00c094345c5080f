/** Requests to the service: inside an app it sends them, else the page does. */
import { page } from '../native/page';
import { type Data, type Handler, readCall } from '../native/reply';
import type { Core } from './core';
import type { Edition } from './edition';
import { type HttpResponse, http } from './http';
import { type AppRequest, recordRequest } from './request-record';

export interface RequestOptions {
  /** The method. */
  type?: string;
  url: string;
  baseUrl?: string;
  headers?: Record<string, string>;
  params?: unknown;
}

type WebResult = { env: 'web'; errorTips: '' } & HttpResponse;

export function createRequests(edition: Edition, { call, jsBridgeInfo }: Core) {
  const isSentByApp = () =>
    edition.isInApp && (!edition.recordsRequests || edition.canUseCommon(jsBridgeInfo, 'request'));
  if (edition.recordsRequests) page.__nativeProxyRequests__ ??= {};

  function core_request(...given: [options?: AppRequest | Handler, answer?: Handler]) {
    const [options = {}, answer] = readCall(...given);
    const prepared = edition.prepare.core_httpRequest?.(options as Data) ?? { ...options };
    if (!edition.recordsRequests) return call('core_httpRequest', prepared, answer);
    if (options.headers) prepared.headers = { 'User-Agent': navigator.userAgent, ...options.headers };
    const result = call('core_httpRequest', prepared, answer);
    const end = recordRequest(result._action_callback_key, prepared as AppRequest);
    result.then(end, end);
    return result;
  }

  async function send({ type, url, headers, params, baseUrl }: RequestOptions): Promise<HttpResponse> {
    const request = { method: type, url, headers, data: params };
    return http(edition.recordsRequests ? { ...request, baseURL: baseUrl, withCredentials: true } : request);
  }

  /** `read` makes the result of what the page itself is answered. */
  const requestAs =
    <Value>(read: (response: HttpResponse) => Value) =>
    (options: RequestOptions, answer?: Handler): Promise<Value | Data> => {
      if (isSentByApp()) return core_request(options, answer);
      return send(options).then(response => {
        const value = read(response);
        answer?.(value);
        return value;
      });
    };
  const request = requestAs((response): WebResult => ({ env: 'web', errorTips: '', ...response }));
  /** The answer's body alone. */
  const pureRequest = requestAs<unknown>(({ data }) => data);

  return { core_request, request, pureRequest };
}
