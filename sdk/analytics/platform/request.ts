import { parsed } from '../../../src/vocabulary/parsed';
import { type Fields, hasValue, isRecord } from '../records';

export interface RequestOptions {
  url: string;
  baseUrl?: string;
  method?: 'get' | 'post';
  data?: unknown;
  headers?: Record<string, string>;
}

/** Resolves to the parsed JSON, or to the text if it is no JSON. Rejects if the status is no success (2xx). */
export async function sendRequest(options: RequestOptions): Promise<unknown> {
  const { url, baseUrl = '', method = 'get', data, headers = {} } = options;
  const isGet = method === 'get';
  const response = await fetch(baseUrl + (isGet ? withQuery(url, data) : url), {
    method: method.toUpperCase(),
    headers: { ...typeOf(data, headers), ...headers },
    body: isGet ? undefined : isRecord(data) ? JSON.stringify(data) : (data as BodyInit),
    credentials: 'omit',
  });
  const text = await response.text();
  if (!response.ok) throw new Error(`${response.status} ${url}`);
  return parsed<unknown>(text, text) ?? text;
}

/** Fields without a value are left out; a list is written as its items with commas. */
export function queryOf(fields: Fields, outer?: string): string {
  return Object.entries(fields)
    .filter(([, value]) => hasValue(value))
    .map(([field, value]) => {
      const name = outer ? `${outer}[${field}]` : field;
      return isRecord(value) ? queryOf(value, name) : `${encoded(name)}=${encoded(String(value))}`;
    })
    .filter(Boolean)
    .join('&');
}

/** Replaces half an emoji, as in a name that was cut in its middle: `encodeURIComponent` throws on a lone surrogate. */
const encoded = (text: string) => encodeURIComponent(text.replace(/[\ud800-\udfff]/gu, '\ufffd'));

function withQuery(url: string, data: unknown): string {
  if (!hasValue(data)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}${isRecord(data) ? queryOf(data) : data}`;
}

function typeOf(data: unknown, headers: Record<string, string>): Record<string, string> {
  if (Object.keys(headers).some(name => name.toLowerCase() === 'content-type')) return {};
  return { 'Content-Type': isRecord(data) ? 'application/json' : 'application/x-www-form-urlencoded' };
}
