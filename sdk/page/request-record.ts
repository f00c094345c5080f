/** Records requests that the app sends for the page, for the consoles that developers open within the page. */
import { page } from '../native/page';
import { recordOf } from '../native/record-of';
import type { Data } from '../native/reply';

interface RequestRecord {
  id: string;
  timeline: { feBeforeActionInvoke: number; feAfterActionCallback?: number };
  /** Without the query. */
  url: string;
  method: string;
  status: number;
  header?: unknown;
  getData?: Record<string, string>;
  postData?: unknown;
}

interface NetworkConsole {
  getUniqueID(): string;
  updateRequest(id: string, facts: Data): void;
}

export interface AppRequest {
  type?: string;
  url?: string;
  headers?: Record<string, string>;
  params?: unknown;
}

const getRecords = () => page.__nativeProxyRequests__ as Record<string, RequestRecord> | undefined;
const getTime = () => {
  const { timeOrigin } = performance;
  return timeOrigin ? timeOrigin + performance.now() : Date.now();
};

/** Records that a request begins. Call the returned function with the answer to record its end. */
export function recordRequest(key: string | undefined, request: AppRequest): (value: Data) => void {
  const { type = '', url = '', headers, params } = request;
  const startTime = getTime();
  const networkConsole = page.qelNativeProxyNetwork as NetworkConsole | undefined;
  const id = networkConsole?.getUniqueID();
  if (id !== undefined) {
    networkConsole?.updateRequest(id, { readyState: 1, responseType: 'json', startTime, status: 0 });
  }
  const method = type.toLowerCase();
  const newRecord = { id: String(startTime), timeline: { feBeforeActionInvoke: startTime } };
  const recordsAtStart = getRecords();
  if (recordsAtStart && key)
    recordsAtStart[key] = { ...newRecord, url: type ? url : '', method: type ? method : '', status: 0 };

  return value => {
    const endTime = getTime();
    const [address = '', query = ''] = splitOnce(url, '?');
    const facts = {
      url: address,
      header: headers,
      getData: recordOf(new URLSearchParams(query)),
      postData: params,
    };
    if (id !== undefined) {
      const times = { costTime: endTime - startTime, endTime, startTime };
      const state = { readyState: 4, responseType: 'json', status: 200 };
      networkConsole?.updateRequest(id, {
        ...facts,
        ...times,
        ...state,
        method: `P:${type.toUpperCase()}`,
        response: value,
      });
    }
    const answerKey = value?.__callbackKey__;
    const recordsAtEnd = getRecords();
    if (!recordsAtEnd || typeof answerKey !== 'string') return;
    const timeline = { feBeforeActionInvoke: startTime, feAfterActionCallback: endTime };
    const status = value.errorTips || value.errCode ? 600 : 200;
    recordsAtEnd[answerKey] = { id: answerKey, timeline, ...facts, method, status };
  };
}

function splitOnce(text: string, mark: string): [string, string] {
  const index = text.indexOf(mark);
  return index < 0 ? [text, ''] : [text.slice(0, index), text.slice(index + 1)];
}
