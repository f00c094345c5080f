/** Requests to the service. Inside an app the app sends them, elsewhere the page itself. */
import { page } from '../native/page';
import { type Data, type Handler, readArguments } from '../native/reply';
import type { Core } from './core';
import type { Edition } from './edition';
import { type HttpResponse, sendHttpRequest } from './http';
import { type AppRequest, recordRequest } from './request-record';

export interface RequestOptions {
  /** The HTTP method. */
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

  /** Sends a request through the app. Rejects if the app doesn't know the action. */
  function core_request(...args: [options?: AppRequest | Handler, handler?: Handler]) {
    const [options = {}, handler] = readArguments(...args);
    const preparedOptions = edition.prepare.core_httpRequest?.(options as Data) ?? { ...options };
    if (!edition.recordsRequests) return call('core_httpRequest', preparedOptions, handler);
    if (options.headers) preparedOptions.headers = { 'User-Agent': navigator.userAgent, ...options.headers };
    const result = call('core_httpRequest', preparedOptions, handler);
    const recordEnd = recordRequest(result._action_callback_key, preparedOptions as AppRequest);
    result.then(recordEnd, recordEnd);
    return result;
  }

  async function send({ type, url, headers, params, baseUrl }: RequestOptions): Promise<HttpResponse> {
    const request = { method: type, url, headers, data: params };
    return sendHttpRequest(
      edition.recordsRequests ? { ...request, baseURL: baseUrl, withCredentials: true } : request,
    );
  }

  /** Makes a request function. `readResult` is for requests that the page itself sends. */
  const createRequestFunction =
    <Value>(readResult: (response: HttpResponse) => Value) =>
    (options: RequestOptions, handler?: Handler): Promise<Value | Data> => {
      if (isSentByApp()) return core_request(options, handler);
      return send(options).then(response => {
        const value = readResult(response);
        handler?.(value);
        return value;
      });
    };
  /**
   * Sends a request to the service, and resolves to the answer. Inside an app the app sends it. Elsewhere the page does
   * so itself, and the answer then has `env: 'web'`, the `status` and the body as `data`.
   */
  const request = createRequestFunction(
    (response): WebResult => ({ env: 'web', errorTips: '', ...response }),
  );
  /** Like `request`, but where the page itself sends the request, it resolves to the response's body alone. */
  const pureRequest = createRequestFunction<unknown>(({ data }) => data);

  return { core_request, request, pureRequest };
}
