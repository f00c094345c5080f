/** Requests of a page that no app sends for it. */
import { parsed } from '../../src/vocabulary/parsed';
import { recordOf } from '../native/record-of';

export interface HttpRequest {
  method?: string;
  url: string;
  baseURL?: string;
  headers?: Record<string, string>;
  data?: unknown;
  withCredentials?: boolean;
}

export interface HttpResponse {
  status: number;
  statusText: string;
  headers: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: every address has its own answer
  data: any;
}

/** Rejects where the network or the server refuses; the error then has the `response`, if there was one. */
export async function http(request: HttpRequest): Promise<HttpResponse> {
  const { method = 'get', url, baseURL, data, withCredentials } = request;
  const address = baseURL && !/^([a-z][a-z\d+.-]*:)?\/\//i.test(url) ? joined(baseURL, url) : url;
  const isJson = typeof data === 'object' && data !== null && isRecord(data);
  const hasBody = data !== undefined && !/^(get|head)$/i.test(method);
  const answer = await fetch(address, {
    method: method.toUpperCase(),
    headers: { ...(hasBody && isJson && { 'content-type': 'application/json' }), ...request.headers },
    credentials: withCredentials ? 'include' : 'same-origin',
    body: hasBody ? ((isJson ? JSON.stringify(data) : data) as BodyInit) : undefined,
  });
  const text = await answer.text();
  const response = {
    status: answer.status,
    statusText: answer.statusText,
    headers: recordOf(answer.headers),
    data: parsed<unknown>(text, text),
  };
  if (answer.ok) return response;
  throw Object.assign(new Error(`Request failed with status code ${answer.status}`), { response });
}

const joined = (base: string, path: string) => `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
/**
 * False for what goes as it is: forms, files and streams. Those of another frame have other classes of the same names.
 */
const isRecord = (data: object) =>
  !/ (FormData|Blob|File|URLSearchParams|ArrayBuffer|ReadableStream)\]$/.test(
    Object.prototype.toString.call(data),
  ) && !ArrayBuffer.isView(data);
