/** Requests to the service. When it no longer knows the student, the client asks for a new sign-in. */
import { parseJson } from '../../src/vocabulary/parse-json';
import { recordOf } from '../native/record-of';
import { queryToJson } from './query';
import type { PromptOptions, StrongPrompt } from './strong-prompt';
import { createTimeoutSignal } from './time-limit';

/** Options that aren't named here go to `fetch`. */
export interface HttpOptions extends Omit<RequestInit, 'headers'> {
  timeout?: number;
  withCredentials?: boolean;
  /** Called after a new sign-in. Without it the page is reloaded. */
  reLoginCallback?(): void;
  /** Shows the service's error page when a request fails. */
  strongPrompt?: boolean;
  strongPromptOptions?: PromptOptions;
  headers?: Record<string, string>;
}

export interface HttpFailure {
  errNo: 1;
  errResponse: Response | undefined;
  errstr: string;
}

const ERROR_TEXTS: Record<number, string> = {
  400: '错误请求',
  401: '未授权，请重新登录',
  403: '拒绝访问',
  404: '请求错误,未找到该资源',
  405: '请求方法未允许',
  408: '请求超时',
  500: '服务器端出错',
  501: '网络未实现',
  502: '网络错误',
  503: '服务不可用',
  504: '网络超时',
  505: 'http版本不支持该请求',
};
const SIGNED_OUT_CODES = [3, 99];

interface Dependencies {
  reLoginDialog(options: { needCallBack: 1 }, onAnswer: (answer?: { res?: number } | null) => void): void;
  prompt: Pick<StrongPrompt, 'showPrompt'>;
}

export function createHttp({ reLoginDialog, prompt }: Dependencies) {
  /** One question to the student is enough, however many requests were refused. */
  let isAsking = false;

  function askForSignIn({ reLoginCallback = () => location.reload() }: HttpOptions): void {
    if (isAsking) return;
    isAsking = true;
    try {
      reLoginDialog({ needCallBack: 1 }, answer => {
        isAsking = false;
        if (answer?.res === 1) reLoginCallback();
      });
    } catch (error) {
      isAsking = false;
      throw error;
    }
  }

  // biome-ignore lint/suspicious/noExplicitAny: each address answers with fields of its own
  return async function $http<Answer = any>(
    request: { method: string; url: string },
    data: object = {},
    options: HttpOptions = {},
  ): Promise<Answer> {
    try {
      const answer = await send<Answer & { errNo?: number }>(request, data, options);
      if (SIGNED_OUT_CODES.includes(answer?.errNo ?? 0)) askForSignIn(options);
      return answer;
    } catch (error) {
      if (options.strongPrompt) prompt.showPrompt(options.strongPromptOptions);
      throw error;
    }
  };
}

async function send<Answer>(
  { method, url }: { method: string; url: string },
  data: object,
  { timeout = 10_000, withCredentials, headers, ...fetchOptions }: HttpOptions,
): Promise<Answer> {
  const isGet = method.toLowerCase() === 'get';
  const fields = data instanceof URLSearchParams || data instanceof FormData ? recordOf(data) : data;
  const parameters = formOf({ _: Date.now(), ...readTestParameters(), ...fields });
  const defaultHeaders: Record<string, string> = isGet
    ? { Accept: 'application/json' }
    : { 'Content-Type': 'application/x-www-form-urlencoded; charset=UTF-8' };
  const response = await fetch(isGet ? `${url}${url.includes('?') ? '&' : '?'}${parameters}` : url, {
    method: method.toUpperCase() || 'POST',
    body: isGet ? undefined : parameters,
    headers: { 'X-Requested-With': 'XMLHttpRequest', ...defaultHeaders, ...headers },
    credentials: withCredentials ? 'include' : 'same-origin',
    signal: createTimeoutSignal(timeout),
    ...fetchOptions,
  }).catch(() => undefined);
  if (!response?.ok) throw failureOf(response);
  const text = await response.text().catch(() => Promise.reject(failureOf(undefined)));
  return parseJson<unknown>(text, text) as Answer;
}

function failureOf(response: Response | undefined): HttpFailure {
  const errstr = response
    ? (ERROR_TEXTS[response.status] ?? `连接错误!${response.status}`)
    : '连接到服务器失败';
  return { errNo: 1, errResponse: response, errstr };
}

/** Repeats the page's test parameters in every request. */
function readTestParameters(): Record<string, number> {
  const { __tips__, __tipsno__ } = queryToJson();
  if (Number.parseInt(String(__tips__), 10) !== 1) return {};
  return { __tips__: 1, ...(__tipsno__ && { __tipsno__: Number.parseInt(String(__tipsno__), 10) }) };
}

/** Encodes nested objects and arrays as in "a[b][0]=1". */
export function formOf(data: Record<string, unknown>): URLSearchParams {
  const form = new URLSearchParams();
  const add = (name: string, value: unknown): void => {
    if (value === undefined) return;
    if (value instanceof Date) add(name, value.toJSON());
    else if (typeof value !== 'object' || value === null) form.append(name, String(value ?? ''));
    else for (const [key, inner] of Object.entries(value)) add(`${name}[${key}]`, inner);
  };
  for (const [name, value] of Object.entries(data)) add(name, value);
  return form;
}

/** Never rejects: a failure is in `err`. */
export const promise = <Data>(pending: Promise<Data>): Promise<{ err?: unknown; data?: Data }> =>
  pending.then(
    data => ({ err: undefined, data }),
    err => ({ err }),
  );
