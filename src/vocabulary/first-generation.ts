/**
 * The names of the host object's first generation. Pages of the service were written for exactly these texts: odd
 * capitals, doubled spellings and one trailing blank are part of them.
 */
import { named, type ValueOf } from './table';

/** What pages without isolation can call. */
export const DacetClientInvokeMethod = {
  ...named(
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

/** Under which answers and events reach a page. */
export const DacetClientListenMethod = {
  ...named(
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
 * `SetTargetOrigin` sends the page's own origin when it is given none. Methods not listed have no body in the page.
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

/** The one channel on which pages without isolation call their methods. */
export const CommonMethods = named('DELEGATE_METHOD');

/** [method, the asking window's key, payload]; the key comes back in the answer as `fromid`. */
export type DelegateMessage = [method: string, windowKey: number | string, payload?: unknown];

// ---------------------------------------------------------------------------------------------------------------
// Pages with isolated globals: every name has a channel of its own.

export const encryptInvokeMethod = <Name extends string>(name: Name) => `invoke_${name}` as const;
export const encryptFileManagerMethod = <Name extends string>(name: Name) => `fileManager_${name}` as const;
export const encryptLectureMethod = <Name extends string>(name: Name) => `lecture_${name}` as const;
export const encryptV3Method = <Name extends string>(name: Name) => `invoke_v3_${name}` as const;

/** Two names differ from those of pages without isolation, two are served here only. */
export type IsolatedMethod =
  | Exclude<DacetClientInvokeMethod, 'GetAppDataTemDirectory ' | 'IsGoClassRoom'>
  | 'GetAppDataTemDirectory'
  | 'IsGoclassRoom'
  | 'crashReport'
  | 'goBack';

export const LECTURE_DOWNLOAD = named('startDownload', 'stopDownload', 'downloadNotes');
export type LectureDownloadMethod = ValueOf<typeof LECTURE_DOWNLOAD>;

/** Answered with a `V3Response`, in pages of both kinds. */
export type V3Method =
  'getLocalData' | 'setLocalData' | 'delLocalData' | 'useOpenDialog' | 'readFile' | ExerciseBookMethod;
export type ExerciseBookMethod =
  | 'exerciseBookProgramList'
  | 'exerciseBookSourceList'
  | 'exerciseBookOpenCocos'
  | 'exerciseBookCloseCocos'
  | 'exerciseBookCocosReset'
  | 'closeAllExerciseBook'
  | 'exerciseBookRemoveTid'
  | 'exerciseBookChangeTid';

export interface V3Response {
  /** 0, or -1 for a failure. */
  errNo: number;
  errMsg: string;
  data: unknown;
}

/** Before every key under which pages keep data through the v3 methods. */
export const BEFORECLASS_DATA_PREFIX = 'BFDATA_';

/** The event bus of pages without isolation. */
export interface EmitEnvelope {
  eventName: string;
  data: unknown;
  options: EmitOptions;
}
export interface EmitOptions {
  targetType?: string;
  targetName?: string;
  targetId?: number;
  _sourceID?: number;
  _sourceContainer?: string;
  [other: string]: unknown;
}

/** Pages and the persisted store. */
export const STORE_CHANNEL = {
  /** {action "get", "set" or "del", key, value}; the answer of "get" is the value. */
  sync: 'store-sync',
  async: 'store-async',
  /** Answers a copy of the store; the page is told every change from then on, its own included. */
  follow: 'store-follow',
  changed: 'store-changed',
  /** A change that the page has made in its copy. */
  change: 'store-change',
} as const;

/** A page and the window that shows it. */
export const HOST_WINDOW_CHANNEL = {
  close: 'beforeClass:close',
  /** From now on the page hears of the window's events. */
  follow: 'beforeClass:follow',
  /** "show" or "hide" */
  event: 'bwEvent',
} as const;

/** The offline home page asks for the stored entries of the online one. */
export const OFFLINE_SNAPSHOT_CHANNEL = 'offline-snapshot';
