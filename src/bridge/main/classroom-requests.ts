/**
 * Requests that classroom pages leave to the main process, by their channels. They are served while a classroom is
 * open, by whoever serves its other channels.
 */

import { netRequest } from '../../base/http/net-request';
import { IpcLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { isObject } from '../../base/tools/type-guards';
import type { Fields } from '../../base/tools/urls';
import { FORM_TYPE, postForm, uploadFile } from './http-for-pages';

interface FormRequest {
  url: string;
  /** Fields, or the JSON text of them. */
  params?: unknown;
}
interface CoreRequest {
  url: string;
  type: string;
  params?: unknown;
  headers?: Record<string, string>;
}

const parsed = (value: unknown) => (typeof value === 'string' ? JSON.parse(value) : value);

export const classroomRequests = {
  /** Without an answer when it fails. */
  async EV2UploadFile(arg: { filePath?: string; fileType?: unknown }) {
    const { filePath = '', fileType = '' } = arg;
    IpcLog.info('v2', '文件上传', filePath, fileType);
    try {
      const data = await uploadFile(filePath, fileType);
      IpcLog.info('v2', '文件上传成功');
      return { funcName: 'EV2UploadFile', arg, errNo: 0, errMsg: 'success', data };
    } catch (error) {
      IpcLog.error('v2', '文件上传失败', messageOf(error));
      return undefined;
    }
  },

  async EV2HttpRequest(arg: FormRequest) {
    const answered = { funcName: 'EV2HttpRequest', arg };
    try {
      IpcLog.info('v2', arg.url);
      const data = await postForm(arg.url, parsed(arg.params));
      const { errNo } = data as { errNo?: unknown };
      return { ...answered, errNo: 0, errMsg: 'success', data: { errorTips: '', errNo, data } };
    } catch (error) {
      return { ...answered, errNo: 1, errMsg: messageOf(error), data: { errorTips: '' } };
    }
  },

  async EV2CoreHttpRequest({ url, type, params, headers = {} }: CoreRequest) {
    try {
      IpcLog.info('v2', url);
      const { 'Content-Type': _, ...others } = headers;
      const method = type.toUpperCase();
      const response = await netRequest(url, {
        method,
        headers: { ...FORM_TYPE, ...others },
        ...payload(method, params),
      });
      return { errorTips: '', errCode: 0, data: await response.json() };
    } catch (error) {
      return { errorTips: messageOf(error), errCode: -1, data: '' };
    }
  },
};

/** A request that has no body carries its fields in the address. */
function payload(method: string, params: unknown): { body?: string | Fields; query?: Fields } {
  const fields = isObject(params) ? (params as Fields) : undefined;
  if (method === 'GET' || method === 'HEAD') return { query: fields };
  return { body: fields ?? String(params ?? '') };
}
