/**
 * Page methods that never reject. A failure is written to the console, and the page gets a fallback value as the
 * answer. The value differs from method to method, and pages rely on it.
 */
import { messageOf } from '../../../base/tools/failures';
import type { AnswerOf, ArgumentsOf } from '../../../vocabulary/contracts/channel';
import type {
  PackageRequest,
  ProgramRequest,
  ProxiedForm,
  ProxiedRequest,
  roomRequests,
  TextReading,
  ViewIdentifier,
} from '../../../vocabulary/contracts/second-generation';
import type { PC_STAGE_ENUM } from '../../../vocabulary/rooms';
import type { TypedPort } from '../typed-port';

export async function requestWithFallback<Answer, Fallback>(
  label: string,
  fallback: Fallback,
  request: () => Promise<Answer>,
): Promise<Answer | Fallback> {
  try {
    return await request();
  } catch (error) {
    console.log(label, error);
    return fallback;
  }
}

const dataOf = async <Data>(answer: Promise<{ data?: Data }>) => (await answer)?.data;
const trueAfter = async (answer: Promise<unknown>) => {
  await answer;
  return true as const;
};

type RequestTo<Channel extends keyof typeof roomRequests> = (
  ...args: ArgumentsOf<(typeof roomRequests)[Channel]>
) => Promise<Awaited<AnswerOf<(typeof roomRequests)[Channel]>>>;

export const createProxyRequest =
  (request: RequestTo<'EV2CoreHttpRequest'>) =>
  async (options: ProxiedRequest, callback?: (answer: object) => void) => {
    const answer = await request(options).then(
      response => ({ ...response, errorTips: response.errorTips ?? '', data: response.data ?? null }),
      error => ({ errorTips: messageOf(error), data: null, errCode: -1 }),
    );
    if (typeof callback === 'function') callback(answer);
    return answer;
  };

export const createFileReader =
  (label: string, request: RequestTo<'EV2FileReader'>) =>
  (
    filePath: string,
    opts?: TextReading['opts'] | null,
    callback?: (data: { content: string } | undefined) => void,
  ) =>
    requestWithFallback(label, '', async () => {
      const { errNo, errMsg, data } = await request({ filePath, opts: opts ?? {} });
      if (errNo === 1) console.log('fileReader:  ', errMsg);
      if (typeof callback !== 'function') return data;
      callback(data);
      return undefined;
    });

/** Logs a page's request, and the data that the page gets. */
export function logFormRequest({ url, params }: ProxiedForm, data: unknown): void {
  const lines = [
    `httpRequst代理请求-url:${url}`,
    `httpRequst代理请求-params:${JSON.stringify(params)}`,
    'httpRequst代理请求返回给业务方数据：',
    JSON.stringify(data),
  ];
  console.log(lines.join('\n'));
}

export function createForgivingRequests(room: Pick<TypedPort<typeof roomRequests>, 'request'>) {
  const { request } = room;
  return {
    // requests to the service
    httpRequst: (options: ProxiedForm) =>
      requestWithFallback('httpRequst代理请求失败', undefined, async () => {
        const data = await dataOf(request('EV2HttpRequest', options));
        logFormRequest(options, data);
        return data;
      }),
    core_httpRequest: createProxyRequest(options => request('EV2CoreHttpRequest', options)),

    // files
    fileReader: createFileReader('fileReader', file => request('EV2FileReader', file)),
    AssetsCheck: ({ path }: { path: string }) =>
      request('AssetsCheck', path).then(
        ([folder]) => {
          const children = JSON.stringify(folder?.children ?? {});
          console.log(`[CocosFramework][logcat]】 AssetsCheck: path=${path}\n${children}`);
          return true;
        },
        error => {
          console.error('[CocosFramework][logcat] AssetsCheck', error);
          return true;
        },
      ),
    getPCPathConfig: () =>
      requestWithFallback('getPCPathConfig', {}, () => dataOf(request('GetPCPathConfig'))),
    getChildrenPath: (parentPath: string, desc = true) =>
      requestWithFallback('getChildrenPath', {}, () =>
        dataOf(request('GetChildrenPath', { parentPath, desc })),
      ),
    downloadFile: (config: PackageRequest) =>
      requestWithFallback('downloadFile', {}, () => dataOf(request('PCDownloadFile', { config }))),
    getScreenShotPath: () =>
      requestWithFallback('getScreenShotPath', undefined, () => dataOf(request('EV2GetScreenShotPath'))),

    // data and reports
    getMemoryData: (key: string) =>
      requestWithFallback('getMemoryData', undefined, () => dataOf(request('PCGetMemoryData', { key }))),
    setMemoryData: (key: string, value: unknown) =>
      requestWithFallback('setMemoryData', undefined, () =>
        trueAfter(request('PCSetMemoryData', { key, value })),
      ),
    getBaseOrigin: () =>
      requestWithFallback('getBaseOrigin', undefined, () => dataOf(request('EV2GetBaseOrigin'))),
    markPoint: (type: string, data: unknown) =>
      requestWithFallback('markPoint', undefined, () => dataOf(request('EV2MarkPoint', { type, data }))),
    executeMethod: (method: string, options?: unknown) =>
      requestWithFallback('executeMethod', null, () =>
        dataOf(request('EV2ExecuteMethod', { method, options })),
      ),
    /** Resolves to undefined. The connection that it starts reports by signals. */
    realTimeClient: (type: 'start' | 'stop', data?: unknown) =>
      requestWithFallback('realTimeClient', undefined, async () => {
        await request('EV2RealTimeClient', { type, data });
      }),

    // the way into class and between its pages
    goClassRoom: (options: string) =>
      requestWithFallback('goClassRoom', '', () => trueAfter(request('EV2GoClassRoom', [options]))),
    pageSwitch: (from: string, to?: string, config?: object) =>
      requestWithFallback('pageSwitch', undefined, () => request('EV2PageSwitch', { from, to, config })),
    jumpUrl: (to?: string, config?: unknown) =>
      requestWithFallback('jumpUrl error: ', false, () => request('EV2jumpUrl', { to, config })),
    PCStageSwitch: (stage: PC_STAGE_ENUM, options?: object) =>
      requestWithFallback('PCStageSwitch', false, () =>
        trueAfter(request('PCStageSwitch', { stage, options })),
      ),
    registerEnterRoomFlowConfig: (config: unknown) =>
      requestWithFallback('registerEnterRoomFlowConfig', false, () =>
        trueAfter(request('EV2RegEnterRoomFlowConfig', config)),
      ),
    registerEnterRoomPageConfig: (config: unknown) =>
      trueAfter(request('EV2RegEnterRoomPageConfig', config)).catch(() => undefined),
    setBvFocus: (view: ViewIdentifier) =>
      requestWithFallback('setBvFocus error: ', true, () => {
        console.log(`setBvFocus: ${JSON.stringify(view)}`);
        return trueAfter(request('Ev2SetBvFocus', view));
      }),

    // programs
    trySpawn: (program: ProgramRequest) =>
      requestWithFallback('trySpawn', true, () => trueAfter(request('PCTrySpawn', program))),
    tryExec: (command: string) =>
      requestWithFallback('tryExec', true, () => trueAfter(request('PCTryExec', command))),
    tryExecFile: (program: string) =>
      requestWithFallback('tryExecFile', true, () => trueAfter(request('PCTryExecFile', program))),
  };
}
