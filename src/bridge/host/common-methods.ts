/** Methods that mean the same to pages of both kinds. */

import { qelLocalStorage, type StorageEntry } from '../../base/local-storage';
import { IpcLog } from '../../base/logger';
import { appState, STATE } from '../../base/state-hub';
import { APP_DATA_PATH, APP_USER_LOCAL_TEMP_PATH, renderProtocol } from '../../config';
import { healthInstance } from '../../monitoring/reports';
import { doubleCloud } from '../../network/rules/double-cloud';
import { grayControl } from '../../settings/gray-control';
import { IEntryEnum, OSKAL_KEY } from '../../vocabulary';
import type { ExerciseBookMethod } from '../../vocabulary/first-generation';
import { windowAdapter } from '../../windows';
import { hideTintText, showTintText } from '../../windows/eye-protection';
import { dir } from './file-primitives';
import { goOffline, goOnline, reloadHomePage, showLoadFailure } from './home-page';
import { postForm, uploadPicture } from './http-for-pages';
import { chooseInstallerPath, startInstaller } from './installer';
import { neighbours } from './neighbours';
import { type PageMethod, readRecord, readText } from './page-call';
import { readSharedData, usePageFile } from './stored-for-pages';
import { goBackOrClose, readSize, toggleMaximized } from './window-actions';

const DONE = { errNo: 0, errMsg: '' };
const SMALLEST = { width: 1070, height: 680 };
const LARGEST = { width: 900, height: 680 };

const forExerciseBook =
  (name: ExerciseBookMethod): PageMethod =>
  async ({ event, args }) => {
    await neighbours.exerciseBook[name](event.page, args[0]);
  };
const onlyLogged: PageMethod = () => {};

/** Known to the two kinds of pages by names that differ in one blank. */
export const appDataFolder: PageMethod = call =>
  call.answer('RetGetAppDataTemDirectory', { name: 'RetGetAppDataTemDirectory', path: APP_DATA_PATH });

export const commonMethods = {
  // window
  Max: call => call.answer('RetMax', { ...DONE, isFullScreen: toggleMaximized(call.window) }),
  Mini: call => {
    const { window } = call;
    call.answer('RetMini', DONE);
    window.minimize();
  },
  SetMaxSize: ({ window, args }) => window.setMaximumSize(...readSize(readRecord(args[0]), LARGEST)),
  SetMinSize: ({ window, args }) => window.setMinimumSize(...readSize(readRecord(args[0]), SMALLEST)),
  ErrorExit: ({ window }) => window.close(),
  ErrorRefresh: ({ window }) => goBackOrClose(window),
  setBrowserWindowResetZoom: () => {
    const home = windowAdapter.beforeClassMainWindow();
    if (home) home.page.zoomFactor = 1;
  },
  IsSupportEyepro: call => call.answer('RetIsSupportEyepro', { IsSupport: true, EyeState: true }),
  EyeproMode: async ({ window, args: [flag, , ...color] }) => {
    await window.page.executeJavaScript(flag === 1 ? showTintText(color.join(',')) : hideTintText());
  },
  onDragAreaMouse: onlyLogged,

  // home page and network
  AppLoadFail: showLoadFailure,
  ReloadPage: reloadHomePage,
  online: goOnline,
  offline: ({ asker }) => goOffline(asker),
  qelLocalStorage: ({ args }) => qelLocalStorage.createFile(args[0] as StorageEntry[]),
  RefreshCloudRules: () => doubleCloud.updateBeforeClassRules(),
  HttpRequest: async call => {
    const { url, params, additional } = readRecord(call.args[0]);
    const content = await postForm(readText(url), params);
    call.answer('RetHttpRequest', {
      ...DONE,
      httpErrorCode: 200,
      httpErrorMsg: '',
      httpContent: JSON.stringify(content),
      name: 'RetHttpRequest',
      additional,
    });
  },

  // student and class
  LogOut: () => neighbours.handleLogout(),
  GetCourseCloudReqCtrl: call =>
    call.answer('RetCourseCloudReqCtrl', { data: {}, ...DONE, name: 'RetCourseCloudReqCtrl' }),
  GetCourseInfo: ({ args }) => {
    const { lessonId, courseId } = readRecord(args[0]) as { lessonId: string; courseId: string };
    appState.setState(STATE.ROOM.LESSON_ID, lessonId);
    appState.setState(STATE.ROOM.COURSE_ID, courseId);
  },
  GoClassRoom: ({ asker, args }) => {
    appState.setState(STATE.PERFORMANCE.GO_CLASS_START, Date.now());
    neighbours.localModules._stop();
    neighbours.entryHandle(IEntryEnum.GoClassRoomEntry, [asker, ...args]);
  },

  // stored data
  FeStorageLocalData: call => {
    const answer = usePageFile(call.args[0]);
    if (answer) call.answer(...answer);
  },
  QuerySharedData: call => call.answer('ReQuerySharedData', readSharedData()),

  // client
  isPC: call => call.answer('ReisPC', true),
  GetAppDataTempDirectory: async call => {
    const { result } = await dir(APP_USER_LOCAL_TEMP_PATH);
    const path = result ? APP_USER_LOCAL_TEMP_PATH : '';
    call.answer('RetAppDataTempDirectory', { name: 'RetAppDataTempDirectory', path });
  },
  GetTestAudioFile: call => call.answer('RetTestAudioFile', { file: renderProtocol.audio }),
  ApmSwitchMatch: call =>
    call.answer('ReApmSwitchMatch', grayControl.queryGrayConfig(OSKAL_KEY.TUVOAPMSWITCHELE)),
  upLoadHealthLog: ({ args }) => healthInstance.healthLog(args),
  startUpdate: call => call.answer('UpdateDir', { PATH: chooseInstallerPath() }),
  endUpdate: startInstaller,
  uploadPhotoToCDN: async call => {
    const answer = (await uploadPicture(readText(call.args[0]))) ?? { errorN0: 2, mes: '上传接口报错' };
    call.answer('RetUploadPhotoToCDN', { strResponse: JSON.stringify(answer) });
  },
  NeedUpdate: onlyLogged,
  DevTestForce: onlyLogged,
  SetTargetOrigin: onlyLogged,
  upLoadPerformanceLog: onlyLogged,

  // exercise book
  exerciseBookProgramList: forExerciseBook('exerciseBookProgramList'),
  exerciseBookSourceList: forExerciseBook('exerciseBookSourceList'),
  exerciseBookChangeTid: forExerciseBook('exerciseBookChangeTid'),
  exerciseBookRemoveTid: forExerciseBook('exerciseBookRemoveTid'),
  exerciseBookCloseCocos: forExerciseBook('exerciseBookCloseCocos'),
  closeAllExerciseBook: forExerciseBook('closeAllExerciseBook'),
  /** Told that the page asks for the reset. */
  exerciseBookCocosReset: async ({ event }) => {
    await neighbours.exerciseBook.exerciseBookCocosReset(event.page, true);
  },
  exerciseBookOpenCocos: async call => {
    const result = await neighbours.exerciseBook.exerciseBookOpenCocos(call.event.page, call.args[0]);
    call.answer('ReExerciseBookOpenCocos', result);
  },
} satisfies Record<string, PageMethod>;

/** What the log says of a call. Where nothing stands, the method speaks for itself, or the call holds secrets. */
export const CALL_TEXTS: Readonly<Record<string, string>> = {
  TESTMETHOD: '测试Bridge通信是否成功，输出该日志说明成功了',
  Mini: 'Mini:窗口最小化',
  SetMaxSize: '设置窗口最大尺寸',
  SetMinSize: '设置窗口最小尺寸',
  ErrorExit: 'ErrorExit:关闭页面',
  ErrorRefresh: 'ErrorRefresh:刷新页面',
  setBrowserWindowResetZoom: '[还原BW缩放比例] ',
  IsSupportEyepro: 'IsSupportEyepro:是否支持护眼模式',
  EyeproMode: 'EyeproMode护眼:',
  onDragAreaMouse: '拖动窗口',
  qelLocalStorage: '缓存离线数据',
  RefreshCloudRules: 'RefreshCloudRules：刷新课前双云规则',
  GetCourseCloudReqCtrl: '获取课中规则，兼容旧双云切换方案:',
  GetCourseInfo: '======进入教室前版本检测，获取课程信息、lessonid、courseId:',
  GoClassRoom: '进入教室',
  ExitClassRoom: '退出教室',
  VideoShowExit: '退出回放教室',
  ExitStudentInfo: '退出/关闭学生端',
  Explorer: 'Explorer:默认浏览器打开URL',
  OpenUrl: '浏览器打开地址或打开本地目录',
  ScreenShot: 'ScreenShot截图:',
  savePic: 'SavePic保存图片到本地',
  DeletePic: '删除标记图片',
  UploadFile: '文件上传',
  uploadPhotoToCDN: 'UploadPhotoToCDN 上传图片',
  StartUpload: '标记图片上传',
  GetTestAudioFile: '获取测试音频文件路径',
  NeedUpdate: '检查更新',
  startUpdate: '下载',
  endUpdate: '下载完成',
  ApmSwitchMatch: '[IPC-策略开关] ',
  pingCheck: '[IPC-pingCheck] ',
  upLoadHealthLog: '[IPC-健康度上报]',
  upLoadPerformanceLog: '[IPC-性能上报]',
  SetTargetOrigin: '设置远端目标地址',
  DevTestForce: '通知课前设备检测',
  PCTryExec: '课前窗口执行exec操作',
  PCTryExecFile: '课前窗口执行exec file操作',
  PCTrySpawn: '课前窗口执行spawn操作',
};

/** Long texts are pictures and whole documents: they stay out of the log. */
export function logCall(name: string, args: readonly unknown[]): void {
  const text = CALL_TEXTS[name];
  if (text) IpcLog.info('v1', text, ...args.filter(isShort));
}

const isShort = (value: unknown) =>
  typeof value === 'number' ||
  typeof value === 'boolean' ||
  (typeof value === 'string' && value.length < 300);
