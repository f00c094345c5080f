/** Requests that the page sends itself, without an app. */
import { parseJson } from '../../src/vocabulary/parse-json';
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

/** The type of a text such as "a=1&b=2". By default `fetch` calls it plain text, in which servers look for no fields. */
const FORM_TYPE = 'application/x-www-form-urlencoded';

/**
 * Sends a request from the page itself. Rejects if the server can't be reached, or if it answers with an error status.
 * In the second case the error has the answer as `response`.
 */
export async function sendHttpRequest(request: HttpRequest): Promise<HttpResponse> {
  const { method = 'get', url, baseURL, data, withCredentials } = request;
  const address = baseURL && !/^([a-z][a-z\d+.-]*:)?\/\//i.test(url) ? joinUrl(baseURL, url) : url;
  const isJson = typeof data === 'object' && data !== null && isRecord(data);
  const hasBody = data !== undefined && !/^(get|head)$/i.test(method);
  // `Headers` ignores case. In a plain record, a page's "Content-Type" would be sent beside our "content-type".
  const headers = new Headers(request.headers);
  const contentType = isJson ? 'application/json' : typeof data === 'string' && FORM_TYPE;
  if (hasBody && contentType && !headers.has('content-type')) headers.set('content-type', contentType);
  const fetchResponse = await fetch(address, {
    method: method.toUpperCase(),
    headers,
    credentials: withCredentials ? 'include' : 'same-origin',
    body: hasBody ? ((isJson ? JSON.stringify(data) : data) as BodyInit) : undefined,
  });
  const text = await fetchResponse.text();
  const response = {
    status: fetchResponse.status,
    statusText: fetchResponse.statusText,
    headers: recordOf(fetchResponse.headers),
    data: parseJson<unknown>(text, text),
  };
  if (fetchResponse.ok) return response;
  throw Object.assign(new Error(`Request failed with status code ${fetchResponse.status}`), { response });
}

const joinUrl = (base: string, path: string) => `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
/**
 * False for data that are sent unchanged: forms, files and streams. Compares the names of the classes, because objects
 * from another frame aren't instances of this frame's classes.
 */
const isRecord = (data: object) =>
  !/ (FormData|Blob|File|URLSearchParams|ArrayBuffer|ReadableStream)\]$/.test(
    Object.prototype.toString.call(data),
  ) && !ArrayBuffer.isView(data);
