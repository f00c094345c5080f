import { messageOf } from '../../base/tools/failures';
import type { PagePort } from '../../shell/page';
import type { sharedPageMessages, V3Response } from '../../vocabulary/contracts/first-generation';
import {
  type DacetClientInvokeMethod,
  encryptV3Method,
  PAYLOAD_RULES,
  type PayloadRule,
} from '../../vocabulary/first-generation';
import type { TypedPort } from './typed-port';

/** A method as pages call it: nothing comes back, answers are events. */
export type PageMethod = (...args: unknown[]) => void;
export type PageMethods = Record<string, PageMethod>;

/** Lines that are written to the page's console before a call is sent, with the call's arguments. */
const CONSOLE_LINES: Partial<Record<DacetClientInvokeMethod, string>> = {
  IsNetWorkAlive: '在线离线',
  ReloadPage: 'ReloadPage重新加载页面',
  NeedUpdate: '检查更新',
  startUpdate: '开始下载',
  endUpdate: '下载完成',
  GetTestAudioFile: '下载完成',
  OpenUrl: 'OpenUrl',
  SetMaxSize: '设置窗口最大尺寸',
  SetMinSize: '设置窗口最小尺寸',
  'GetAppDataTemDirectory ': '获取文件缓存路径',
  StartUpload: '标记-图片上传',
  DeletePic: '删除图片',
  online: '在线',
  offline: '离线1',
  GetAppDataTempDirectory: '获取相对路径',
  UploadFile: '获取相对路径',
  SetTargetOrigin: '获取相对路径',
  upLoadHealthLog: '打点上传{健康度上报}',
  upLoadPerformanceLog: '打点上传{性能上报}}',
  pingCheck: 'ping值检查',
  ApmSwitchMatch: '策略开关',
  IsGoClassRoom: '已经进入教室',
};
/** The console is copied into the client's log: neither the sign-in's secrets nor pictures belong there. */
const CONSOLE_LINES_WITHOUT_ARGUMENTS: Partial<Record<DacetClientInvokeMethod, string>> = {
  Login: '登陆成功',
  savePic: 'SavePic保存图片',
  uploadPhotoToCDN: 'UploadPhotoToCDN上传图片',
  qelLocalStorage: '数据处理LocalStorage',
  ExitClassRoom: '退出直播教室',
  MethodNotFound: '方法不存在',
  onDragAreaMouse: 'onDragAreaMouse',
};

const PAYLOAD_CREATORS: Record<PayloadRule, (args: unknown[]) => [payload?: unknown]> = {
  none: () => [],
  first: args => [args[0]],
  all: args => [args],
  origin: args => [args[0] || `${location.origin}/`],
};

/** The table `InvokeMethodBody` of pages without isolation: for each method, the function that sends its calls. */
export function createFirstGenerationMethods(
  port: Pick<TypedPort<typeof sharedPageMessages>, 'send'>,
  getCallerId: () => number | string,
): PageMethods {
  const methods: PageMethods = Object.create(null);
  for (const [rule, names] of Object.entries(PAYLOAD_RULES) as [PayloadRule, DacetClientInvokeMethod[]][]) {
    for (const name of names) {
      methods[name] = (...args) => {
        logCall(name, args);
        port.send('DELEGATE_METHOD', [name, getCallerId(), ...PAYLOAD_CREATORS[rule](args)]);
      };
    }
  }
  return methods;
}

function logCall(name: DacetClientInvokeMethod, args: unknown[]): void {
  const lineWithoutArguments = CONSOLE_LINES_WITHOUT_ARGUMENTS[name];
  if (lineWithoutArguments) console.log(lineWithoutArguments);
  else if (CONSOLE_LINES[name]) console.log(CONSOLE_LINES[name], ...args.map(shorten));
}

const shorten = (value: unknown) => (typeof value === 'string' ? value.slice(0, 300) : value);

export type CallV3 = (name: string, params?: unknown) => Promise<V3Response>;

/** Never fails towards the page; an answer without a value counts as success. */
export function createCallV3(port: Pick<PagePort, 'request'>): CallV3 {
  return async (name, params) => {
    try {
      return (
        (await port.request(encryptV3Method(name), params)) || { errNo: 0, errMsg: 'success', data: true }
      );
    } catch (error) {
      const errMsg = messageOf(error);
      console.error(
        `call invokeMethodV3 error： channel=${name} params=${JSON.stringify(params)} error=${errMsg}`,
      );
      return { errNo: -1, errMsg, data: null };
    }
  };
}
