/**
 * Pages of the home window and the views over it reach the client through `DacetClient`. Pages that share their globals
 * with the bridge script call all methods on one channel; isolated pages have a channel for each name.
 */
import type { IPreDownloadStatus } from '../courseware';
import { FILE_METHOD } from '../files';
import {
  type DacetClientInvokeMethod,
  LECTURE_DOWNLOAD,
  type LectureDownloadMethod,
} from '../first-generation';
import { tableOf } from '../table';
import { type Channel, channelsFor, prefixed } from './channel';

const { request, message } = channelsFor('calling');
const acting = channelsFor('acting');
const filing = channelsFor('filing');
const controlling = channelsFor('controlling');
const failing = channelsFor('failing');

/** [method, the asking window's key, payload]; the key comes back in the answer as `fromid`. */
export type DelegateMessage = [method: string, windowKey: number | string, payload?: unknown];

export interface EmitOptions {
  targetType?: string;
  targetName?: string;
  targetId?: number;
  _sourceID?: number;
  _sourceContainer?: string;
  [other: string]: unknown;
}
export interface EmitEnvelope {
  eventName: string;
  data: unknown;
  options: EmitOptions;
}

export const sharedPageMessages = {
  /** Each method has a row of its own, below. */
  DELEGATE_METHOD: failing.message<(call: DelegateMessage) => void>(),
  /** The event bus. */
  DACETEmit: message<(envelope: EmitEnvelope) => void>(),
};

const EXERCISE_BOOK_METHODS = [
  'exerciseBookProgramList',
  'exerciseBookSourceList',
  'exerciseBookOpenCocos',
  'exerciseBookCloseCocos',
  'exerciseBookCocosReset',
  'closeAllExerciseBook',
  'exerciseBookRemoveTid',
  'exerciseBookChangeTid',
] as const;
export type ExerciseBookMethod = (typeof EXERCISE_BOOK_METHODS)[number];

/** The row of all methods on the common channel that have none of their own: only main pages may call them. */
export const METHOD_OF_MAIN_PAGES: Channel = acting.message();
/** The methods that other pages may call, too, and the rights that each of them needs. */
export const METHODS_OF_OTHER_PAGES: Readonly<Partial<Record<DacetClientInvokeMethod, Channel>>> = {
  ...tableOf(
    [
      'TESTMETHOD',
      'FeStorageLocalData',
      'IsSupportEyepro',
      'getOSVersion',
      'Max',
      'GetCourseCloudReqCtrl',
      'Explorer',
      'ErrorRefresh',
      'EyeproMode',
      'IsNetWorkAlive',
      'NeedUpdate',
      'DevTestForce',
      'GetTestAudioFile',
      'OpenUrl',
      'onDragAreaMouse',
      'GetAppDataTemDirectory ',
      'GetAppDataTempDirectory',
      'SetTargetOrigin',
      'upLoadPerformanceLog',
      'upLoadHealthLog',
      'pingCheck',
      'ApmSwitchMatch',
      'isPC',
      'RefreshCloudRules',
      'GetAppInfo',
      'setBrowserWindowResetZoom',
      'CacheSharedData',
      'QuerySharedData',
    ],
    () => message(),
  ),
  AppLoadFail: failing.message(),
  /** These open other pages, sign the student out, hide or resize the window, or change what the home page shows. */
  ...tableOf(
    [
      'GoClassRoom',
      'ExitClassRoom',
      'VideoShowExit',
      'Mini',
      'SetMaxSize',
      'SetMinSize',
      'GetCourseInfo',
      'LogOut',
      'ReloadPage',
      'online',
      'offline',
      'ErrorExit',
      'ExitStudentInfo',
    ],
    () => controlling.message(),
  ),
  qelLocalStorage: controlling.message(),
  ScreenShot: filing.message({ changes: path => [path] }),
  savePic: filing.message({ changes: (_picture, path) => [path] }),
  DeletePic: filing.message({ changes: path => [path] }),
  UploadFile: filing.message({ reads: path => [path] }),
  StartUpload: filing.message({ reads: path => [path] }),
  uploadPhotoToCDN: filing.message(),
  HttpRequest: message({ fetches: form => [(typeof form === 'string' ? JSON.parse(form) : form).url] }),
  /** What practice games play with. */
  ...tableOf(EXERCISE_BOOK_METHODS, () => controlling.message()),
};

/** Events of the bus (`DACETEmit`) that the main process listens to. */
export const busMessages = {
  /** Each operation has a row of its own, below. */
  FileManagerChannel:
    filing.message<(request: BusRequest<FILE_METHOD, { options: FileParams }>) => unknown>(),
  IpcLectureDownloadChannel: controlling.message<(request: BusRequest<LectureDownloadMethod>) => unknown>({
    changes: ({ data }) => [(data as { path?: unknown } | undefined)?.path],
  }),
};
interface BusRequest<Method, Data = unknown> {
  event: Method;
  data: Data;
}

type FileOperation = (params: FileParams) => unknown;
const readingOperation = filing.message<FileOperation>({ reads: ({ path }) => [path] });
const changingOperation = filing.message<FileOperation>({ changes: ({ path }) => [path] });

export const busFileMethods: Readonly<Record<FILE_METHOD, Channel>> = {
  /** Only the student decides where pictures and lessons are kept, and which lessons are deleted. */
  setDir: acting.message(),
  removeLecture: acting.message(),
  getDir: filing.message(),
  getPcPathConfig: filing.message(),
  getLectureTotalCache: filing.message(),
  checkDiskSpace: readingOperation,
  openDir: readingOperation,
  readFile: readingOperation,
  exists: readingOperation,
  listDir: readingOperation,
  createDir: filing.message<FileOperation>({
    changes: ({ path }) => [path],
    replaces: ({ path, config }) => [config?.empty && path],
  }),
  writeFile: changingOperation,
  deleteFile: filing.message<FileOperation>({ replaces: ({ path }) => [path] }),
};

// ---------------------------------------------------------------------------------------------------------------
// Isolated pages

/** All methods have this form: their arguments, then a record whose `callback` says if the page waits for an answer. */
export const isolatedCall = acting.message<(args: unknown[]) => unknown>();
export const isolatedLoadFailure: typeof isolatedCall = failing.message();

export interface FileManagerRequest {
  params?: FileParams;
  /** True: the page has passed a callback, so the answer is pushed to the page instead of returned. */
  callback: boolean;
}
export interface FileParams {
  path: string;
  type?: string;
  create?: boolean;
  content?: unknown;
  uid?: unknown;
  fileList?: unknown[];
  config?: FileConfig;
}
/** Options; each operation reads only those that it knows. */
interface FileConfig {
  encoding?: BufferEncoding;
  type?: 'file' | 'dir' | 'other';
  fullPath?: boolean;
  empty?: boolean;
  mode?: number;
}

export const fileManagerRequests = prefixed(
  'fileManager_',
  tableOf(Object.values(FILE_METHOD), () => acting.request<(request: FileManagerRequest) => unknown>()),
);

export const lectureMessages = prefixed(
  'lecture_',
  tableOf(Object.values(LECTURE_DOWNLOAD), () =>
    acting.message<(request?: { event?: string; data?: unknown }) => unknown>(),
  ),
);

// ---------------------------------------------------------------------------------------------------------------
// Pages of both kinds

const V3_METHODS = [
  'getLocalData',
  'setLocalData',
  'delLocalData',
  'useOpenDialog',
  'readFile',
  ...EXERCISE_BOOK_METHODS,
] as const;
export type V3Method = (typeof V3_METHODS)[number];

export interface V3Response {
  /** 0, or -1 for a failure. */
  errNo: number;
  errMsg: string;
  data: unknown;
}

type V3Call = (params?: Record<string, unknown>) => V3Response;
export const v3Requests = prefixed('invoke_v3_', {
  ...tableOf(V3_METHODS, () => request<V3Call>()),
  ...tableOf(EXERCISE_BOOK_METHODS, () => controlling.request<V3Call>()),
  readFile: filing.request<V3Call>({ reads: params => [params?.filePath] }),
});

/** Messages from a page to the window that shows it. */
export const hostWindowMessages = {
  'beforeClass:close': controlling.message<() => void>(),
  /** From now on the window's events are pushed to the page. */
  'beforeClass:follow': message<() => void>(),
};
export interface HostWindowPushes {
  bwEvent(event: 'show' | 'hide'): void;
}

export interface StorageEntry {
  key: string;
  val: string;
}
/** The offline home page asks for the stored entries of the online one. The student's record is among them. */
export const snapshotQuestion = {
  'offline-snapshot': channelsFor('managing').question<() => StorageEntry[] | undefined>(),
};

export interface PreDownloadRequest {
  lectureConfig: unknown;
  uuid: number;
  /** The channel on which the page waits. */
  __cbEvent: string;
}
export interface PreDownloadReport {
  id: number;
  status: IPreDownloadStatus;
}
/** Courseware fetched ahead of class. Each generation of pages has channels of its own: "v1_startPreDownload". */
export const preDownloadMessages = {
  startPreDownload: controlling.message<(request: PreDownloadRequest) => PreDownloadReport>(),
  stopPreDownload: controlling.message<(id?: unknown) => void>(),
};
