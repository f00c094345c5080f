/** Methods that isolated pages and pages without isolation have in common. */

import { IpcLog } from '../../base/log/logger';
import { qelLocalStorage } from '../../base/store/local-storage';
import { appState, STATE } from '../../base/store/state-hub';
import { APP_DATA_PATH, APP_USER_LOCAL_TEMP_PATH, NORMAL_SIZE, renderProtocol } from '../../config';
import { chooseInstallerPath } from '../../downloads/installer-place';
import { exerciseBusiness } from '../../home/exercise';
import { home } from '../../home/home-entry';
import { takeStorageSnapshot } from '../../home/home-page';
import { handleLogout } from '../../home/sign-in';
import { windowAdapter } from '../../home/window-adapter';
import { healthInstance } from '../../monitoring/reports/reports';
import { apmTool } from '../../monitoring/senders/apm';
import { doubleCloud } from '../../network/rules/double-cloud';
import { grayControl } from '../../settings/gray-control';
import type { Page } from '../../shell/types';
import { startInstaller } from '../../update/installer-by-page';
import { IAPMToolPointName, OSKAL_KEY } from '../../vocabulary';
import type { ExerciseBookMethod, StorageEntry } from '../../vocabulary/contracts/first-generation';
import { hideTintScript, showTintScript } from '../../windows/eye-protection';
import { enterClass } from './class-and-quit';
import { dir } from './file-primitives';
import { type PageMethod, readRecord, readText } from './page-call';
import { postForm } from './requests-for-pages';
import { handlePageFileRequest, readSharedData } from './stored-for-pages';
import { uploadPicture } from './uploads-for-pages';
import { goBackOrClose, readSize, toggleMaximized } from './window-actions';

const SUCCESS = { errNo: 0, errMsg: '' };
const DEFAULT_MAX_SIZE = { width: 900, height: 680 };

const createExerciseBookMethod =
  (name: ExerciseBookMethod): PageMethod =>
  async ({ event, args }) => {
    await askExerciseBook(name, event.page, args[0]);
  };

async function askExerciseBook(name: ExerciseBookMethod, page: Page, params: unknown): Promise<unknown> {
  const loggedName = name[0]!.toUpperCase() + name.slice(1);
  IpcLog.debug('v1', loggedName, JSON.stringify(params));
  const result = await exerciseBusiness[name](page, params);
  IpcLog.debug('v1', `${loggedName} result`, JSON.stringify(result));
  return result;
}
const ignoreCall: PageMethod = () => {};

/** Maximises or restores the window. `log` writes a line whose text differs between the two kinds of pages. */
export const createMaximizeMethod =
  (log: (isMaximized: boolean, id: number) => void): PageMethod =>
  call => {
    const isFullScreen = toggleMaximized(call.window);
    appState.setState(STATE.HOME.IS_MAX, isFullScreen);
    apmTool._log2APMV2({ point: IAPMToolPointName.MAX_WINDOW, isMax: isFullScreen ? 2 : 1 });
    log(isFullScreen, call.window.id);
    call.answer('RetMax', { ...SUCCESS, isFullScreen });
  };

/** Shows or hides the tint of eye protection, which fades in and out in `seconds`. */
export const createTintMethod =
  (seconds: number): PageMethod =>
  async ({ window, args: [flag, , ...color] }) => {
    await window.page.executeJavaScript(
      flag === 1 ? showTintScript(color.join(','), seconds) : hideTintScript(),
    );
  };

/** Pages without isolation call this by a name with a trailing space, isolated pages by the name without it. */
export const answerAppDataFolder: PageMethod = call =>
  call.answer('RetGetAppDataTemDirectory', { name: 'RetGetAppDataTemDirectory', path: APP_DATA_PATH });

export const commonMethods = {
  // window
  Mini: call => {
    const { window } = call;
    call.answer('RetMini', SUCCESS);
    window.minimize();
  },
  SetMaxSize: ({ window, args }) => window.setMaximumSize(...readSize(readRecord(args[0]), DEFAULT_MAX_SIZE)),
  SetMinSize: ({ window, args }) => window.setMinimumSize(...readSize(readRecord(args[0]), NORMAL_SIZE)),
  ErrorExit: ({ window }) => window.close(),
  /** Leaves an error page, whatever the name says: nothing is loaded again. */
  ErrorRefresh: ({ event, window }) => goBackOrClose(event.page, window),
  setBrowserWindowResetZoom: () => {
    const window = windowAdapter.beforeClassMainWindow();
    if (window) window.page.zoomFactor = 1;
  },
  IsSupportEyepro: call => call.answer('RetIsSupportEyepro', { IsSupport: true, EyeState: true }),
  onDragAreaMouse: ignoreCall,

  // home page and network
  AppLoadFail: ({ event }) => home.page?.showLoadFailure(event.page),
  ReloadPage: () => home.page?.reload(),
  online: () => home.page?.goOnline(),
  offline: ({ callerId }) => home.page?.goOffline(callerId),
  qelLocalStorage: ({ args }) => qelLocalStorage.createFile(args[0] as StorageEntry[]),
  RefreshCloudRules: () => doubleCloud.updateBeforeClassRules(),
  HttpRequest: async call => {
    const { url, params, additional } = readRecord(call.args[0]);
    const content = await postForm(call.event, readText(url), params);
    call.answer('RetHttpRequest', {
      ...SUCCESS,
      httpErrorCode: 200,
      httpErrorMsg: '',
      httpContent: JSON.stringify(content),
      name: 'RetHttpRequest',
      additional,
    });
  },

  // student and class
  LogOut: ({ window }) => {
    handleLogout();
    // The page without a network shows this snapshot, which must no longer contain the student's lessons.
    takeStorageSnapshot(window.page);
  },
  GetCourseCloudReqCtrl: call =>
    call.answer('RetCourseCloudReqCtrl', { data: {}, ...SUCCESS, name: 'RetCourseCloudReqCtrl' }),
  GetCourseInfo: ({ args }) => {
    const { lessonId, courseId } = readRecord(args[0]) as { lessonId: string; courseId: string };
    appState.setState(STATE.ROOM.LESSON_ID, lessonId);
    appState.setState(STATE.ROOM.COURSE_ID, courseId);
  },
  GoClassRoom: ({ callerId, args }) => {
    appState.setState(STATE.PERFORMANCE.GO_CLASS_START, Date.now());
    enterClass([callerId, ...args]);
  },

  // stored data
  FeStorageLocalData: call => {
    const answer = handlePageFileRequest(call.args[0]);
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
  upLoadHealthLog: ({ args }) => healthInstance.healthLog(args[0]),
  startUpdate: call => call.answer('UpdateDir', { PATH: chooseInstallerPath() }),
  endUpdate: startInstaller,
  uploadPhotoToCDN: async call => {
    const answer = (await uploadPicture(readText(call.args[0]))) ?? { errorN0: 2, mes: '上传接口报错' };
    call.answer('RetUploadPhotoToCDN', { strResponse: JSON.stringify(answer) });
  },
  NeedUpdate: ignoreCall,
  DevTestForce: ignoreCall,
  SetTargetOrigin: ignoreCall,
  upLoadPerformanceLog: ignoreCall,

  // exercise book
  exerciseBookProgramList: createExerciseBookMethod('exerciseBookProgramList'),
  exerciseBookSourceList: createExerciseBookMethod('exerciseBookSourceList'),
  exerciseBookChangeTid: createExerciseBookMethod('exerciseBookChangeTid'),
  exerciseBookRemoveTid: createExerciseBookMethod('exerciseBookRemoveTid'),
  exerciseBookCloseCocos: createExerciseBookMethod('exerciseBookCloseCocos'),
  closeAllExerciseBook: createExerciseBookMethod('closeAllExerciseBook'),
  /** `true` means that a page has asked for the reset. */
  exerciseBookCocosReset: async ({ event }) => {
    await askExerciseBook('exerciseBookCocosReset', event.page, true);
  },
  exerciseBookOpenCocos: async call => {
    const result = await askExerciseBook('exerciseBookOpenCocos', call.event.page, call.args[0]);
    call.answer('ReExerciseBookOpenCocos', result);
  },
} satisfies Record<string, PageMethod>;
