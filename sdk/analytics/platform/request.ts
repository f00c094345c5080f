import { parseJson } from '../../../src/vocabulary/parse-json';
import { type Fields, hasValue, isRecord } from '../records';

export interface RequestOptions {
  url: string;
  baseUrl?: string;
  method?: string;
  data?: unknown;
  headers?: Record<string, string>;
}

/** Gets the answer's parsed JSON, or its text if it is no JSON; the error if there was no answer. */
type Handler = (result: unknown, response?: Response) => void;

interface Outcome {
  isSuccess: boolean;
  result: unknown;
  response?: Response;
}

/** A request under way. Its functions return it, so that calls can be chained. It can also be awaited. */
export class PendingRequest {
  /** Undefined in old web views, which can't cancel a request. */
  private readonly abortController =
    typeof AbortController === 'undefined' ? undefined : new AbortController();
  private readonly outcome: Promise<Outcome>;
  /** Resolves after `outcome`, so that the handlers of `always` run first. */
  private readonly outcomeAfterAlways: Promise<Outcome>;

  constructor(options: RequestOptions) {
    this.outcome = send(options, this.abortController?.signal).catch(error => ({
      isSuccess: false,
      result: error,
    }));
    this.outcomeAfterAlways = this.outcome.then(outcome => outcome);
  }

  /** `fail` is called if there was no answer, or one whose status is no success (2xx). */
  // biome-ignore lint/suspicious/noThenProperty: this is what makes it awaitable
  then(succeed?: Handler, fail?: Handler): this {
    void this.outcomeAfterAlways.then(({ isSuccess, result, response }) =>
      (isSuccess ? succeed : fail)?.(result, response),
    );
    return this;
  }

  catch(fail: Handler): this {
    return this.then(undefined, fail);
  }

  always(handler: Handler): this {
    void this.outcome.then(({ result, response }) => handler(result, response));
    return this;
  }

  abort(): void {
    this.abortController?.abort();
  }
}

async function send(options: RequestOptions, signal?: AbortSignal): Promise<Outcome> {
  const { url, baseUrl = '', method = 'get', data, headers = {} } = options;
  const isGet = method.toLowerCase() === 'get';
  const response = await fetch(baseUrl + (isGet ? withQuery(url, data) : url), {
    method: method.toUpperCase(),
    headers: { ...createContentTypeHeader(data, headers), ...headers },
    body: isGet ? undefined : isRecord(data) ? JSON.stringify(data) : (data as BodyInit),
    credentials: 'omit',
    signal,
  });
  const text = await response.text();
  return { isSuccess: response.ok, result: parseJson<unknown>(text, text) ?? text, response };
}

/** Fields without a value are left out; a list is written as its items with commas. */
export function queryOf(fields: Fields, parentName?: string): string {
  return Object.entries(fields)
    .filter(([, value]) => hasValue(value))
    .map(([field, value]) => {
      const name = parentName ? `${parentName}[${field}]` : field;
      return isRecord(value) ? queryOf(value, name) : `${encode(name)}=${encode(String(value))}`;
    })
    .filter(Boolean)
    .join('&');
}

/** Replaces half an emoji, as in a name that was cut in its middle: `encodeURIComponent` throws on a lone surrogate. */
const encode = (text: string) => encodeURIComponent(text.replace(/[\ud800-\udfff]/gu, '\ufffd'));

function withQuery(url: string, data: unknown): string {
  if (!hasValue(data)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}${isRecord(data) ? queryOf(data) : data}`;
}

function createContentTypeHeader(data: unknown, headers: Record<string, string>): Record<string, string> {
  if (Object.keys(headers).some(name => name.toLowerCase() === 'content-type')) return {};
  return { 'Content-Type': isRecord(data) ? 'application/json' : 'application/x-www-form-urlencoded' };
}
