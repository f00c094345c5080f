/** What each button calls; what comes back is written to the page's console. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import type { FileParams } from '../../src/vocabulary/contracts/first-generation';
import {
  answeredCalls,
  type CallExample,
  callsByHand,
  fileCalls,
  silentCalls,
} from '../../src/vocabulary/contracts/first-generation-calls';
import { FILE_METHOD } from '../../src/vocabulary/files';
import { COMING_COURSEWARE, LESSON_DOWNLOAD, NOTES, PICTURE_URL, SIGN_IN_TOKEN, USER_ID } from './fixtures';

/** Looked up at each call, because the page may be opened where this object doesn't exist. */
const getClient = () => (globalThis as unknown as { DacetClient: DacetClientApi }).DacetClient;
const logAnswer = (value: unknown) => console.log('response -------->', value);

type Manager = 'FileManager' | 'LectureDownloadManager';
const managers: Partial<Record<Manager, DacetClientApi[Manager]>> = {};

/** Isolated pages get the manager as a ready object, others as a class, of which this page makes one instance. */
function getManager(name: Manager): DacetClientApi[Manager] {
  const { openContextBridge, [name]: managerOrClass } = getClient();
  managers[name] ??= openContextBridge ? managerOrClass : new managerOrClass();
  return managers[name];
}

const FOLDER = 'D:/test';
const examples = [...answeredCalls(FOLDER, getClient()?.openContextBridge), ...silentCalls, ...callsByHand];

type Method = CallExample[0];
/** `args` replaces the arguments of the usual example. A function among them is the callback for the answer. */
type Button = [label: string, method: Method, args?: unknown[]];

const BUTTONS: readonly Button[] = [
  [
    '进入教室',
    'GoClassRoom',
    [JSON.stringify({ url: 'https://www.velmora.example', uid: 1, id: 2 }), { goRoomType: 1 }, logAnswer],
  ],
  ['测试Method', 'TESTMETHOD'],
  ['获取系统版本', 'getOSVersion'],
  ['最大化窗口', 'Max'],
  ['最小化窗口', 'Mini'],
  ['是否支持护眼模式', 'IsSupportEyepro', [logAnswer]],
  ['开启护眼模式', 'EyeproMode', [1, '202, 239, 209']],
  ['关闭护眼模式', 'EyeproMode', [0, '202, 239, 209']],
  ['截图测试', 'ScreenShot'],
  ['删除截图', 'DeletePic', [`${FOLDER}/page.jpg`]],
  ['上传图片测试', 'UploadFile', [`${FOLDER}/page.jpg`, 1]],
  ['保存图片到本地', 'savePic', [PICTURE_URL, `${FOLDER}/saved.png`]],
  ['获取课程信息', 'GetCourseInfo'],
  ['浏览器打开URL', 'Explorer'],
  ['关闭学生端', 'ExitStudentInfo'],
  ['登录', 'Login', [USER_ID, String(USER_ID), SIGN_IN_TOKEN]],
  ['获取课前灰度策略', 'ApmSwitchMatch'],
  ['spawn操作', 'PCTrySpawn', [{ cmd: 'cmd', args: ['/c', 'calc.exe'], options: { stdio: 'inherit' } }]],
  ['Error退出', 'ErrorExit'],
  ['开始更新', 'startUpdate'],
  ['检查网络状态', 'IsNetWorkAlive'],
  ['刷新页面', 'ReloadPage'],
  ['获取音视频测试路径', 'GetTestAudioFile'],
  ['打开本地目录', 'OpenUrl', [`${FOLDER}/page.jpg`]],
  ['客户端加载失败', 'AppLoadFail'],
  ['设置最大窗口尺寸', 'SetMaxSize'],
  ['获取文件缓存路径', 'GetAppDataTemDirectory'],
  ['是否为PC端', 'isPC'],
  ['更新课前规则', 'RefreshCloudRules'],
  ['获取App信息', 'GetAppInfo'],
  ['开始预下载', 'startPreDownload', [COMING_COURSEWARE, logAnswer]],
  ['结束预下载', 'stopPreDownload', []],
  ['设置最小窗口尺寸', 'SetMinSize', ['{"width":1500,"height":1000}']],
  [
    '操作win端本地缓存数据(读、写、删)',
    'FeStorageLocalData',
    ['{"type":"readfile","name":"keqian_auto_login","callback":"keqian_auto_login"}'],
  ],
];

export interface HostCall {
  label: string;
  run(): unknown;
}

export const hostCalls: readonly HostCall[] = BUTTONS.map(([label, method, buttonArgs]) => {
  // One name ends with a blank, except in isolated pages.
  const [name, args, answerEvent] = examples.find(example => example[0].trim() === method)!;
  return {
    label,
    run() {
      getClient().invokeMethod(name, ...(buttonArgs ?? args));
      if (answerEvent)
        getClient().addEventListener(answerEvent, value => console.log('args ---------->', value));
    },
  };
});

/** Buttons without a call: pressing them does nothing. */
export const IDLE_BUTTONS = [
  '调用win端存储',
  '移除系统版本',
  '获取双云规则',
  '发起代理请求',
  '发起登录请求',
  '强升下载',
  '强升下载结束',
  '通知前端设备检测',
  '窗口拖拽',
  '获取课中信息',
  '课前数据检测',
  'invokeMethodV2',
];

const fileExamples: Partial<Record<FILE_METHOD, Partial<FileParams>>> = {
  ...Object.fromEntries(fileCalls(FOLDER)),
  setDir: { type: 'screenshot', path: 'D:/', create: true },
  openDir: { path: FOLDER },
  getPcPathConfig: {},
  getLectureTotalCache: { uid: String(USER_ID) },
  removeLecture: { fileList: [LESSON_DOWNLOAD.id], uid: String(USER_ID) },
};

export const fileManagerCalls: readonly HostCall[] = Object.values(FILE_METHOD).map(method => ({
  label: method,
  // Isolated and other pages both know this method by the other spelling.
  run: () =>
    getManager('FileManager')[method === 'getPcPathConfig' ? 'getPCPathConfig' : method](
      fileExamples[method],
      logAnswer,
    ),
}));

const MEDIA_METHODS = [
  'initSDK',
  'releaseSDK',
  'getMicList',
  'getSpkList',
  'getCameraList',
  'getProcessorFile',
  'getVolume',
  'setDefaultMic',
  'setDefaultSpk',
] as const;

export const mediaCalls: readonly HostCall[] = MEDIA_METHODS.map(method => ({
  label: method,
  // Only the last two methods read this argument.
  run: async () => logAnswer(await getClient().MediaDevices[method]({ deviceId: '' })),
}));

export const lectureCalls: readonly HostCall[] = [
  {
    label: '下载资源',
    run: () => getManager('LectureDownloadManager').startDownload(LESSON_DOWNLOAD, logAnswer),
  },
  { label: '停止下载资源', run: () => getManager('LectureDownloadManager').stopDownload(LESSON_DOWNLOAD.id) },
  { label: '下载课件', run: () => getManager('LectureDownloadManager').downloadNotes(NOTES, logAnswer) },
];
