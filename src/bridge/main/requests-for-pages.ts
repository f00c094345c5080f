/** Requests that pages leave to the main process, which adds the session and tracks the outcome. */
import { netRequest } from '../../base/http/net-request';
import { IpcLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { isObject } from '../../base/tools/type-guards';
import type { Fields } from '../../base/tools/urls';
import { cookieRuleFor } from '../../network/rights';
import { refuseLocalNetwork } from '../../network/rights/nearby';
import type { MessageEvent } from '../../shell/types';
import type { ProxiedForm, ProxiedRequest } from '../../vocabulary/contracts/second-generation';

const FORM_HEADERS = { 'Content-Type': 'application/x-www-form-urlencoded' };

/** Posts a form, and resolves to the parsed response. `params` are the form's fields, or its body as finished text. */
export async function postForm(sender: MessageEvent, url: string, params: unknown): Promise<unknown> {
  const body = isObject(params) ? (params as Fields) : String(params ?? '');
  await refuseLocalNetwork(url);
  const response = await netRequest(url, {
    method: 'POST',
    body,
    headers: FORM_HEADERS,
    cookies: cookieRuleFor(sender),
  });
  return response.json();
}

const parseIfText = (value: unknown) => (typeof value === 'string' ? JSON.parse(value) : value);

/** Returns a failure as an answer, and never throws. `funcName` is the name by which the page has asked. */
export async function proxyForm(sender: MessageEvent, funcName: string, arg: ProxiedForm) {
  const requestInfo = { funcName, arg };
  try {
    IpcLog.info(funcName, arg.url);
    const data = await postForm(sender, arg.url, parseIfText(arg.params));
    const { errNo } = data as { errNo?: unknown };
    return { ...requestInfo, errNo: 0, errMsg: 'success', data: { errorTips: '', errNo, data } };
  } catch (error) {
    logFailure(arg.url, error);
    return { ...requestInfo, errNo: 1, errMsg: messageOf(error), data: { errorTips: '' } };
  }
}

/** The same for a request whose method, fields and headers the page chooses, but not the form of its body. */
export async function proxyRequest(sender: MessageEvent, { url, type, params, headers }: ProxiedRequest) {
  try {
    IpcLog.info(url);
    await refuseLocalNetwork(url);
    const otherHeaders = Object.entries(headers ?? {}).filter(
      ([name]) => name.toLowerCase() !== 'content-type',
    );
    const method = type.toUpperCase();
    const response = await netRequest(url, {
      method,
      headers: { ...FORM_HEADERS, ...Object.fromEntries(otherHeaders) },
      cookies: cookieRuleFor(sender),
      ...toBodyOrQuery(method, params),
    });
    return { errorTips: '', errCode: 0, data: await response.json() };
  } catch (error) {
    logFailure(url, error);
    return { errorTips: messageOf(error), errCode: -1, data: '' };
  }
}

/** Without this line, the log would hide an answer that isn't JSON, such as the sign-in page of a hotel. */
const logFailure = (url: string, error: unknown) => IpcLog.error('请求发生错误', url, messageOf(error));

/** A request that has no body carries its fields in the address. */
function toBodyOrQuery(method: string, params: unknown): { body?: string | Fields; query?: Fields } {
  const fields = isObject(params) ? (params as Fields) : undefined;
  if (method === 'GET' || method === 'HEAD') return { query: fields };
  return { body: fields ?? String(params ?? '') };
}
