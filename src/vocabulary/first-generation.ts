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
export const PAYLOAD_RULES = {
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
} as const satisfies Record<string, readonly DacetClientInvokeMethod[]>;
export type PayloadRule = keyof typeof PAYLOAD_RULES;

/** The channels that all pages without isolation share. */
export const CommonMethods = named(
  'DELEGATE_METHOD',
  /** Carries a copy of every call; the main process does not listen. */
  'ACTION_CB_EMIT',
);

/** [method, the asking window's key, payload]; the key comes back in the answer as `fromid`. */
export type DelegateMessage = [method: string, windowKey: number | string, payload?: unknown];

// ---------------------------------------------------------------------------------------------------------------
// Pages with isolated globals: every name has a channel of its own.

export const encryptInvokeMethod = <Name extends string>(name: Name) => `invoke_${name}` as const;
export const encryptFileManagerMethod = <Name extends string>(name: Name) => `fileManager_${name}` as const;
export const encryptLectureMethod = <Name extends string>(name: Name) => `lecture_${name}` as const;

/** Two names differ from those of pages without isolation, two are served here only. */
export type IsolatedMethod =
  | Exclude<DacetClientInvokeMethod, 'GetAppDataTemDirectory ' | 'IsGoClassRoom'>
  | 'GetAppDataTemDirectory'
  | 'IsGoclassRoom'
  | 'crashReport'
  | 'goBack';

export const LECTURE_DOWNLOAD = channels('lecture_', 'startDownload', 'stopDownload', 'downloadNotes');
export type LectureDownloadMethod = keyof typeof LECTURE_DOWNLOAD;

/** Where progress and results of lesson downloads reach the page. */
export const LECTURE_DOWNLOAD_CHANNEL = named('IpcLectureDownloadChannel');

/** Answered with a `V3Response`, in pages of both kinds. */
export const INVOKE_METHOD_V3 = channels(
  'invoke_v3_',
  'getLocalData',
  'setLocalData',
  'delLocalData',
  'useOpenDialog',
  'readFile',
  'exerciseBookProgramList',
  'exerciseBookSourceList',
  'exerciseBookOpenCocos',
  'exerciseBookCloseCocos',
  'exerciseBookCocosReset',
  'closeAllExerciseBook',
  'exerciseBookRemoveTid',
  'exerciseBookChangeTid',
);
export type V3Method = keyof typeof INVOKE_METHOD_V3;

export interface V3Response {
  /** 0, or -1 for a failure. */
  errNo: number;
  errMsg: string;
  data: unknown;
}

/** Before every key under which pages keep data through the v3 methods. */
export const BEFORECLASS_DATA_PREFIX = 'BFDATA_';

/** The event under which pages without isolation talk to the file manager. */
export const FILE_MANAGER_EVENT = 'FileManagerChannel';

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

/** What a page's persisted store asks of the main process. */
export interface StoreRequest {
  action: 'get' | 'set' | 'del';
  key: string;
  value?: unknown;
}
export const STORE_CHANNEL = { sync: 'store-sync', async: 'store-async', changed: 'store-changed' } as const;

function channels<const Prefix extends string, const Name extends string>(prefix: Prefix, ...names: Name[]) {
  return Object.fromEntries(names.map(name => [name, prefix + name])) as {
    readonly [N in Name]: `${Prefix}${N}`;
  };
}
