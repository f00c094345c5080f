/** What the log says of page calls: at their beginning and, where it matters, at their end. */
import { IpcLog } from '../../base/log/logger';

export interface CallTexts {
  /** First item of every line. */
  readonly mark?: string;
  readonly beginTexts: Readonly<Record<string, string>>;
  readonly endTexts?: Readonly<Record<string, { done?: string; failed?: string }>>;
}

/** Methods without a text are not logged: they speak for themselves, or their calls hold secrets. */
const COMMON_BEGIN_TEXTS = {
  TESTMETHOD: '测试Bridge通信是否成功，输出该日志说明成功了',
  Mini: 'Mini:窗口最小化',
  SetMaxSize: '设置窗口最大尺寸',
  SetMinSize: '设置窗口最小尺寸',
  ErrorExit: 'ErrorExit:关闭页面',
  ErrorRefresh: 'ErrorRefresh:刷新页面',
  setBrowserWindowResetZoom: '[还原BW缩放比例] ',
  IsSupportEyepro: 'IsSupportEyepro:是否支持护眼模式',
  qelLocalStorage: '缓存离线数据',
  RefreshCloudRules: 'RefreshCloudRules：刷新课前双云规则',
  GetCourseCloudReqCtrl: '获取课中规则，兼容旧双云切换方案:',
  GetCourseInfo: '======进入教室前版本检测，获取课程信息、lessonid、courseId:',
  GoClassRoom: '进入教室',
  ExitClassRoom: '退出直播教室',
  VideoShowExit: '回放退出教室',
  Explorer: 'Explorer:默认浏览器打开URL',
  OpenUrl: '浏览器打开地址或打开本地目录',
  savePic: 'SavePic保存图片到本地',
  DeletePic: '删除标记图片',
  uploadPhotoToCDN: 'UploadPhotoToCDN 上传图片',
  GetTestAudioFile: '获取测试音频文件路径',
  NeedUpdate: '检查更新',
  startUpdate: '下载',
  endUpdate: '下载完成',
  ApmSwitchMatch: '[IPC-策略开关] ',
};
const PICTURE_SENT = { done: 'UploadPhotoToCDN 上传图片成功' };

/** Calls of pages without isolation. */
export const DELEGATE_TEXTS: CallTexts = {
  mark: 'v1',
  beginTexts: {
    ...COMMON_BEGIN_TEXTS,
    Max: 'Max:Max',
    EyeproMode: 'EyeproMode护眼:',
    onDragAreaMouse: '拖动窗口',
    AppLoadFail: '页面加载失败，出现 [chrome-error://chromewebdata/] 异常',
    ReloadPage: 'ReloadPage重新加载页面:',
    ExitStudentInfo: 'ExitStudentInfo:关闭客户端',
    'GetAppDataTemDirectory ': '获取文件缓存路径',
    ScreenShot: 'ScreenShot截图:',
    UploadFile: '文件上传',
    StartUpload: '标记图片上传',
    pingCheck: '[IPC-pingCheck] ',
    upLoadHealthLog: '[IPC-健康度上报]',
    upLoadPerformanceLog: '[IPC-性能上报]',
    SetTargetOrigin: '设置远端目标地址',
  },
  endTexts: {
    uploadPhotoToCDN: PICTURE_SENT,
    UploadFile: { done: '文件上传成功', failed: '文件上传失败' },
    StartUpload: { done: '标记图片上传成功', failed: '标记图片上传失败' },
    ReloadPage: { failed: 'ReloadPage加载错误' },
    setBrowserWindowResetZoom: { failed: '[IPC-还原BW缩放比例] ' },
    ApmSwitchMatch: { failed: '[IPC-策略开关]报错' },
  },
};

/** Calls of isolated pages. */
export const ISOLATED_TEXTS: CallTexts = {
  beginTexts: {
    ...COMMON_BEGIN_TEXTS,
    onDragAreaMouse: '课前拖动窗口',
    AppLoadFail: '课前窗口加载失败',
    ExitStudentInfo: '退出/关闭学生端',
    FeStorageLocalData: '课前文件操作参数:',
    CacheSharedData: '课前存储数据, 参数:',
    GetAppInfo: '课前获取端配置信息',
    PCTryExec: '课前窗口执行exec操作',
    PCTryExecFile: '课前窗口执行exec file操作',
    PCTrySpawn: '课前窗口执行spawn操作',
    DevTestForce: '通知课前设备检测',
    ScreenShot: '课前截图功能, 参数: ',
    pingCheck: '课前网络ping值上报',
    upLoadHealthLog: '课前健康度上报',
    upLoadPerformanceLog: '课前性能上报',
    SetTargetOrigin: '课前设置远端目标地址',
    IsGoclassRoom: '课前已进入教室',
    GetPCPathConfig: '调用了getPCPathConfig Action',
    GetChildrenPath: '调用了getChildrenPath Action',
    FileReader: '调用了fileReader Action',
    FileWriter: '调用了fileWriter Action',
    FileDelete: '调用了fileDelete Action',
    PathChildren: '调用了pathChildren Action',
  },
  endTexts: {
    uploadPhotoToCDN: PICTURE_SENT,
    ScreenShot: { failed: '课前截图失败' },
    UploadFile: { done: '课前上传文件成功', failed: '课前上传文件失败' },
    StartUpload: { done: '课前三分屏标记上传成功', failed: '课前三分屏标记上传失败' },
  },
};

export function logBegin({ mark, beginTexts }: CallTexts, name: string, args: readonly unknown[]): void {
  const text = beginTexts[name];
  if (text)
    IpcLog.info(...toList(mark), text, ...(METHODS_WITH_PAGE_DATA.has(name) ? [] : args.filter(isShort)));
}

export function logDone({ mark, endTexts }: CallTexts, name: string): void {
  const text = endTexts?.[name]?.done;
  if (text) IpcLog.info(...toList(mark), text);
}

export function logFailure({ mark, endTexts }: CallTexts, name: string, error: unknown): void {
  const { name: errorName, message, stack } = error instanceof Error ? error : new Error(String(error));
  const text = endTexts?.[name]?.failed;
  if (text) IpcLog.error(...toList(mark), text, message);
  else {
    IpcLog.error(
      `channel: ${name}发生错误，\n错误原因: ${errorName},\n错误堆栈: ${stack},\n错误信息: ${message},`,
    );
  }
}

const toList = (mark: string | undefined) => (mark ? [mark] : []);

const METHODS_WITH_PAGE_DATA = new Set(['FeStorageLocalData']);

/** Long texts are pictures and whole documents: they stay out of the log. */
const isShort = (value: unknown) =>
  typeof value === 'number' ||
  typeof value === 'boolean' ||
  (typeof value === 'string' && value.length < 300);
