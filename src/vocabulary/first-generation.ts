/**
 * The names of the host object's first generation. Pages of the service were written for exactly these texts: odd
 * capitals, doubled spellings and one trailing blank are part of them.
 */
import { enumOf, type ValueOf } from './table';

/** What pages without isolation can call. */
export const DacetClientInvokeMethod = {
  ...enumOf(
    'TESTMETHOD',
    'GoClassRoom',
    'FeStorageLocalData',
    'VideoShowExit',
    'IsSupportEyepro',
    'getOSVersion',
    'Max',
    'Mini',
    'GetCourseCloudReqCtrl',
    'Explorer',
    'ExitStudentInfo',
    'ErrorExit',
    'ErrorRefresh',
    'EyeproMode',
    'HttpRequest',
    'Login',
    'IsNetWorkAlive',
    'ReloadPage',
    'ScreenShot',
    'ExitClassRoom',
    'MethodNotFound',
    'NeedUpdate',
    'startUpdate',
    'endUpdate',
    'DevTestForce',
    'GetTestAudioFile',
    'OpenUrl',
    'onDragAreaMouse',
    'qelLocalStorage',
    'AppLoadFail',
    'SetMaxSize',
    'SetMinSize',
    'StartUpload',
    'DeletePic',
    'online',
    'offline',
    'GetAppDataTempDirectory',
    'UploadFile',
    'SetTargetOrigin',
    'upLoadPerformanceLog',
    'upLoadHealthLog',
    'pingCheck',
    'ApmSwitchMatch',
    'IsGoClassRoom',
    'LogOut',
    'GetCourseInfo',
    'isPC',
    'RefreshCloudRules',
    'GetAppInfo',
    'setBrowserWindowResetZoom',
    'GetChildrenPath',
    'PCTrySpawn',
    'PCTryExec',
    'PCTryExecFile',
    'FileReader',
    'FileWriter',
    'FileDelete',
    'PathChildren',
    'CacheSharedData',
    'QuerySharedData',
    'startPreDownload',
    'stopPreDownload',
  ),
  SavePic: 'savePic',
  UploadPhotoToCDN: 'uploadPhotoToCDN',
  GetAppDataTemDirectory: 'GetAppDataTemDirectory ',
  Emit: 'DACETEmit',
  PCPathConfig: 'GetPCPathConfig',
  ExerciseBookProgramList: 'exerciseBookProgramList',
  ExerciseBookSourceList: 'exerciseBookSourceList',
  ExerciseBookCloseCocos: 'exerciseBookCloseCocos',
  ExerciseBookCocosReset: 'exerciseBookCocosReset',
  CloseAllExerciseBook: 'closeAllExerciseBook',
  ExerciseBookOpenCocos: 'exerciseBookOpenCocos',
  ExerciseBookRemoveTid: 'exerciseBookRemoveTid',
  ExerciseBookChangeTid: 'exerciseBookChangeTid',
} as const;
export type DacetClientInvokeMethod = ValueOf<typeof DacetClientInvokeMethod>;

/** Names under which answers and events reach a page. */
export const DacetClientListenMethod = {
  ...enumOf(
    'TESTMETHOD',
    'RetIsSupportEyepro',
    'RetOSVersion',
    'RetMax',
    'RetMini',
    'RetCourseCloudReqCtrl',
    'RetHttpRequest',
    'RetIsNetWorkAlive',
    'PC_DeleteFileCB',
    'PC_WriteFileCB',
    'PC_ReadFileCB',
    'RetScreenShot',
    'RetSavePic',
    'RetUploadPhotoToCDN',
    'MethodNotFound',
    'RetIsUpdate',
    'UpdateDir',
    'SystemInfo',
    'DevTestForce',
    'RetTestAudioFile',
    'RetOpenUrl',
    'RetGetAppDataTemDirectory',
    'RetUpload',
    'RetDeletePic',
    'RetAppDataTempDirectory',
    'RetUploadFile',
    'OnExitVideoShow',
    'RetPingCheck',
    'ReApmSwitchMatch',
    'ReisPC',
    'RetGetAppInfo',
    'ReGetChildrenPath',
    'RePCTrySpawn',
    'RePCTryExec',
    'RePCTryExecFile',
    'ReFileReader',
    'ReFileWriter',
    'ReFileDelete',
    'RePathChildren',
    'ReCacheSharedData',
    'ReExerciseBookOpenCocos',
  ),
  RePCPathConfig: 'ReGetPCPathConfig',
  ReQueryCacheSharedData: 'ReQuerySharedData',
} as const;
export type DacetClientListenMethod = ValueOf<typeof DacetClientListenMethod>;

/**
 * How the arguments of a call travel from pages without isolation: not at all, the first alone, or all as one list.
 * `SetTargetOrigin` sends the page's own origin when it is given none. Methods that aren't listed are sent as
 * `MethodNotFound`, except for the two that `src/bridge/page/pre-download.ts` adds.
 */
export type PayloadRule = 'none' | 'first' | 'origin' | 'all';
export const PAYLOAD_RULES: Readonly<Record<PayloadRule, readonly DacetClientInvokeMethod[]>> = {
  none: [
    'exerciseBookCloseCocos',
    'closeAllExerciseBook',
    'IsSupportEyepro',
    'getOSVersion',
    'Max',
    'Mini',
    'ExitStudentInfo',
    'ErrorExit',
    'ErrorRefresh',
    'onDragAreaMouse',
    'LogOut',
    'setBrowserWindowResetZoom',
    'isPC',
    'RefreshCloudRules',
  ],
  first: [
    'exerciseBookProgramList',
    'exerciseBookSourceList',
    'exerciseBookCocosReset',
    'exerciseBookOpenCocos',
    'exerciseBookRemoveTid',
    'exerciseBookChangeTid',
    'GoClassRoom',
    'GetCourseCloudReqCtrl',
    'GetCourseInfo',
    'Explorer',
    'PCTrySpawn',
    'PCTryExec',
    'PCTryExecFile',
    'CacheSharedData',
    'QuerySharedData',
  ],
  origin: ['SetTargetOrigin'],
  all: [
    'TESTMETHOD',
    'FeStorageLocalData',
    'VideoShowExit',
    'EyeproMode',
    'HttpRequest',
    'Login',
    'IsNetWorkAlive',
    'ReloadPage',
    'ScreenShot',
    'savePic',
    'uploadPhotoToCDN',
    'ExitClassRoom',
    'MethodNotFound',
    'NeedUpdate',
    'startUpdate',
    'endUpdate',
    'GetTestAudioFile',
    'OpenUrl',
    'qelLocalStorage',
    'AppLoadFail',
    'SetMaxSize',
    'SetMinSize',
    'GetAppDataTemDirectory ',
    'StartUpload',
    'DeletePic',
    'online',
    'offline',
    'GetAppDataTempDirectory',
    'UploadFile',
    'upLoadHealthLog',
    'upLoadPerformanceLog',
    'pingCheck',
    'ApmSwitchMatch',
    'IsGoClassRoom',
    'GetAppInfo',
  ],
};

// ---------------------------------------------------------------------------------------------------------------
// Pages with isolated globals: every name has a channel of its own.

export const encryptInvokeMethod = <Name extends string>(name: Name) => `invoke_${name}` as const;
export const encryptFileManagerMethod = <Name extends string>(name: Name) => `fileManager_${name}` as const;
export const encryptLectureMethod = <Name extends string>(name: Name) => `lecture_${name}` as const;
export const encryptMediaDevicesMethod = <Name extends string>(name: Name) => `mediaDevices_${name}` as const;
export const encryptV3Method = <Name extends string>(name: Name) => `invoke_v3_${name}` as const;

/** Two names differ from those of pages without isolation, two are served here only. */
export type IsolatedMethod =
  | Exclude<DacetClientInvokeMethod, 'GetAppDataTemDirectory ' | 'IsGoClassRoom'>
  | 'GetAppDataTemDirectory'
  | 'IsGoclassRoom'
  | 'crashReport'
  | 'goBack';

export const LECTURE_DOWNLOAD = enumOf('startDownload', 'stopDownload', 'downloadNotes');
export type LectureDownloadMethod = ValueOf<typeof LECTURE_DOWNLOAD>;
