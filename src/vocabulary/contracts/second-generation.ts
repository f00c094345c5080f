/** What pages of a classroom and the views in its window can ask through `EV2Client`. */
import type { BrowserViewStatus, BrowserViewType } from '../views';
import { channelsFor } from './channel';
import { overlayRequests } from './overlays';

/** The hosting window and the page itself, which most requests carry. */
export interface CallerIds {
  /** A text when it had to be read from the page's address. */
  bwId?: number | string;
  bvId?: number;
}

/** Answers most requests. */
export interface V2HandleResult<Data = unknown> {
  /** The channel that answers. */
  funcName: string;
  /** The request as it was received; some channels leave it empty or out. */
  arg?: unknown;
  /** 0 success, 1 failure, 2 failure with a text of its own. */
  errNo: number;
  errMsg: unknown;
  data?: Data;
}

type Answer<Data = never> = V2HandleResult<Data>;
/** An answer that has members of its own beside the common ones. */
type AnswerWith<More> = V2HandleResult & Partial<More>;
/** A request record; most callers add their ids to it. */
type Options<Fields = unknown> = CallerIds & Fields;

// ---------------------------------------------------------------------------------------------------------------
// The window, the system, shared data

export interface PageFileRequest {
  type: 'write' | 'read' | 'delete';
  name: string;
  data?: unknown;
}
export interface EyeMode {
  isOpen: boolean;
  color?: string;
}
export interface HookReport {
  hookName?: string;
}

const { request, message } = channelsFor('calling');
/** For channels that take the student into class and out of it, hide its window, or say what is downloaded for it. */
const controlling = channelsFor('controlling');
/** For channels that start programs, or put scripts into other pages. */
const acting = channelsFor('acting');
/** For channels that read and write files. */
const filing = channelsFor('filing');

export const windowRequests = {
  EV2Max: request<(ids: CallerIds) => Answer<{ isFullScreen: boolean }>>(),
  EV2Mini: controlling.request<(ids: CallerIds) => Answer>(),
  /** True while the window is NOT maximised. Pages of the service rely on this. */
  EV2IsMax: request<(ids: CallerIds) => AnswerWith<{ isMax: boolean }>>(),
  EV2GetContentSize: request<(ids: CallerIds) => Answer<[width: number, height: number]>>(),
  EV2SetBrowserViewResetZoom: request<(ids: CallerIds) => Answer>(),
  /**
   * Sent by the page that the client shows in place of an unsafe address. Closes the window; in a view of courseware it
   * goes back to the page before instead.
   */
  ErrorRefresh: request<(ids: CallerIds) => Answer>(),
  EV2IsSupportEyepro: request<(ids: CallerIds) => Answer<{ IsSupport: true; EyeState: true }>>(),
  EV2EyeproMode: request<(options: Options<EyeMode>) => Answer>(),
  Ev2SetBvFocus: request<(view: ViewIdentifier) => void>(),
};

/** Keys of the in-memory state that hold the student's session. "user." reads all entries that begin with it. */
const SESSION_KEYS = ['cookie', 'user.cookie', 'user.'];

/** What `EV2ExecuteMethod` carries out by name. */
export type ExecutedMethod =
  | 'decryptAI'
  | 'getDecodeM3U8Path'
  | 'getLocalFEResource'
  | 'getNowRuntimeContainer'
  | 'getOfflineThemeFile'
  | 'getThemePathById'
  | 'getThemeFileById'
  | 'getThemeConfig'
  | 'getMatchHost'
  | 'saveOfflinePlayProgress'
  | 'getDiskSize'
  | 'clearLectureCache'
  | 'clearDiskCache';
/**
 * Methods that need the right to act: they clear the disk, let the page read a film's folder, or store how far the
 * student has watched it.
 */
const ACTING_METHODS: readonly string[] = [
  'clearDiskCache',
  'getDecodeM3U8Path',
  'saveOfflinePlayProgress',
] satisfies ExecutedMethod[];

export const systemRequests = {
  EV2IsNetWorkAlive: request<(ids: CallerIds) => Answer<{ isAlive: boolean }>>(),
  /** The threshold counts minutes. */
  EV2IsSystemIdle: request<(options?: { idleThreshold?: number }) => Answer<{ isIdle: boolean }>>(),
  GetAppInfo: request<(ids: CallerIds) => Answer<Record<string, unknown>>>(),
  EV2GetOSVersion:
    request<(ids: CallerIds) => Answer<{ name: string; versionCode: unknown; versionName: unknown }>>(),
  EV2ApmSwitchMatch: request<(ids: CallerIds) => AnswerWith<{ apmSwitchMatchData: unknown }>>(),
  EV2GetBaseOrigin: request<() => Answer<string>>(),
  GetPCPathConfig: request<() => Answer<Record<string, string>>>(),
  PCGetMemoryData: request<(entry: { key: string }) => Answer<unknown>>({
    asks: ({ key }) => [SESSION_KEYS.includes(String(key)) && 'acting'],
  }),
  PCSetMemoryData: request<(entry: { key: string; value: unknown }) => Answer<0 | ''>>({
    remembers: ({ key }) => [key],
  }),
  EV2FeStorageLocalData: request<(file: Options<PageFileRequest>) => Answer<unknown>>(),
  EV2MarkPoint: request<(point: { type: string; data: unknown }) => Answer<unknown>>(),
  EV2logcat: request<(record: unknown) => Answer>(),
  EV2RealTimeClient: controlling.request<(order: { type: 'start' | 'stop'; data: unknown }) => true>(),
  /** A container's page has finished a lifecycle hook (`Hooks`). */
  hookFinished: request<(report: HookReport) => void>(),
  recoverFinished: request<() => void>(),
  EV2ExecuteMethod: request<(call: { method: string; options: unknown }) => Answer<unknown>>({
    asks: ({ method }) => [ACTING_METHODS.includes(String(method)) && 'acting'],
    reads: ({ options }) => [(options as { path?: unknown } | undefined)?.path],
    changes: ({ method, options }) => (String(method) === 'decryptAI' ? [options] : []),
  }),
};

// ---------------------------------------------------------------------------------------------------------------
// Files, media, programs

export interface RecordingRequest {
  ids: CallerIds;
  /** Address of the recording, normally a blob URL of the window's page. */
  file: string;
  credentials: { tmpSecretId: string; tmpSecretKey: string; sessionToken: string };
  bucket: string;
  appId: string;
  regionName: string;
  filename: string;
}
export interface PictureTarget {
  fileType?: 'JPEG' | 'PNG';
  saveTo?: string;
  fileName?: string;
}
export interface ScreenShotRequest extends PictureTarget {
  containerType?: string;
  containerId?: number;
  containerName?: string;
  rect?: ViewBounding;
  useSetting?: boolean;
  lessonName?: string;
}
export interface ScreenShotAnswer {
  filePath: string;
  bufferData: Uint8Array;
  isScreenShotSuccess: 0;
  base64: string;
}
export interface FolderTimes {
  /** Milliseconds since the epoch. */
  accessTime: number;
  modifyTime: number;
  path: string;
}
export interface PackageRequest {
  url: string;
  /** Folder of the archive, which stays there. */
  tempDirectory: string;
  /** The archive's name without extension. */
  filename: string;
  /** Folder that receives the contents of the archive's top folder. */
  directory: string;
}
export interface TextReading {
  filePath: string;
  opts?: { encoding?: string };
}
/** A program's name, or the command with its arguments and options. */
export type ProgramRequest = string | { cmd: string; args?: string[]; options?: object };

/** `fileName` may lead into a subfolder. If it is missing, the client makes up a name. */
const picturePath = ({ saveTo, fileName }: PictureTarget) => [saveTo && `${saveTo}/${fileName || 'picture'}`];

export const fileRequests = {
  /**
   * The recording is fetched by the window's page, which may read more addresses than the caller. So an address other
   * than a blob URL needs the right to act.
   */
  videoSaveFromRoom: filing.request<
    (recording: RecordingRequest) => Answer<{ filename: string }> | undefined
  >({
    asks: ({ file }) => [!String(file).startsWith('blob:') && 'acting'],
  }),
  EV2ScreenShot: filing.request<(options: Options<ScreenShotRequest>) => ScreenShotAnswer>({
    changes: picturePath,
  }),
  EV2SaveImg: filing.request<
    (picture: PictureTarget & { data: string }) => Answer<{ filePath: string; base64: string }>
  >({ changes: picturePath }),
  EV2GetScreenShotPath: request<() => Answer<string>>(),
  EV2DeletePic: filing.request<(options: Options<{ path: string }>) => Answer>({
    changes: ({ path }) => [path],
  }),
  EV2GetAppDataTempDirectory: request<(ids: CallerIds) => Answer<{ path: string }>>(),
  GetChildrenPath: filing.request<(folder: { parentPath: string; desc?: boolean }) => Answer<FolderTimes[]>>({
    reads: ({ parentPath }) => [parentPath],
  }),
  PCDownloadFile: filing.request<(options: { config: PackageRequest }) => Answer<string>>({
    fetches: ({ config: { url } }) => [url],
    changes: ({ config: { tempDirectory, filename } }) => [`${tempDirectory}/${filename}`],
    replaces: ({ config: { directory } }) => [directory],
  }),
  EV2FileReader: filing.request<(file: TextReading) => Answer<{ content: string }>>({
    reads: ({ filePath }) => [filePath],
  }),
  AssetsCheck: filing.request<(path: string) => { path: string; children: string[] }[]>({
    reads: path => [path],
  }),
  EV2ReadFileAsBase64: filing.request<(path: string, options?: object) => string | null>({
    reads: path => [path],
  }),
  EV2UploadFile: filing.request<
    (options: Options<{ filePath: string; fileType: string }>) => Answer<unknown> | undefined
  >({ reads: ({ filePath }) => [filePath] }),
  EV2Explorer: request<(options: Options<{ url: string }>) => void>(),
  PCTrySpawn: acting.request<(program: ProgramRequest) => true>(),
  PCTryExec: acting.request<(command: string) => true>(),
  PCTryExecFile: acting.request<(program: string) => true>(),
};

// ---------------------------------------------------------------------------------------------------------------
// Requests to the service

export interface ProxiedForm {
  url: string;
  /** Fields, or the JSON text of them. */
  params?: unknown;
}
export interface ProxiedRequest extends ProxiedForm {
  type: string;
  headers?: Record<string, string>;
}

const networkRequests = {
  EV2HttpRequest: request<
    (form: ProxiedForm) => Answer<{ errorTips: string; errNo?: unknown; data?: unknown }>
  >({
    fetches: ({ url }) => [url],
  }),
  EV2CoreHttpRequest: request<
    (request: ProxiedRequest) => { errorTips: string; errCode: number; data: unknown }
  >({ fetches: ({ url }) => [url] }),
};

// ---------------------------------------------------------------------------------------------------------------
// Going to class, the pages on the way, the running lesson

export const classRequests = {
  EV2GoClassRoom: controlling.request<(args: [options: string]) => void>(),
  EV2ExitClassRoom: controlling.request<(ids: CallerIds) => void>(),
  EV2RegEnterRoomFlowConfig: controlling.request<(config: unknown) => void>(),
  EV2RegEnterRoomPageConfig: controlling.request<(config: unknown) => void>(),
  EV2PageSwitch: controlling.request<(change: { from: string; to?: string; config?: object }) => void>(),
  PCStageSwitch: controlling.request<(change: { stage: string; options?: object }) => void>(),
  EV2jumpUrl: controlling.request<(target: { to?: string; config?: unknown }) => unknown>(),
  LectureBootstrap: controlling.request<(options: Options<Record<string, unknown>>) => Answer>(),
  LectureStart: controlling.request<(options: Options<Record<string, unknown>>) => Answer>(),
  LectureClose: controlling.request<(options: Options<Record<string, unknown>>) => Answer>(),
  LectureSwitch: controlling.request<(options: Options) => void>(),
  LectureRestart: controlling.request<(options: Options) => void>(),
  EV2GetFeedbackData: request<(file: { name: string; type: number; id: number | string }) => unknown>(),
};

// ---------------------------------------------------------------------------------------------------------------
// Views

export interface ViewBounding {
  x: number;
  y: number;
  width: number;
  height: number;
}
/** Identifies a view by its name or by its page's id. With a name given, the id is ignored. */
export interface ViewIdentifier {
  id?: number;
  name?: string;
}
export interface ViewRequest {
  /** Unique in the window. */
  name: string;
  /** A page address or a local file. */
  url: string;
  urlSearch?: { query?: Record<string, unknown> };
  bounding?: ViewBounding;
  /** Stored and reported back, without effect on the order of the views. */
  zIndex?: number;
  type?: BrowserViewType;
  /** Courseware source type of the page. */
  sourceType?: number;
  parentBVName?: string;
  /** Clicks go to what lies below the view. For views that only show something. */
  clickThrough?: boolean;
}
export interface BrowserViewInfo {
  id: number;
  name: string;
  url: string;
  bounding: ViewBounding;
  zIndex?: number;
  parentId?: number;
  /** Told by listings and queries only. */
  type?: string;
}
type OneView = Options<ViewIdentifier>;
/** The host object puts the page's argument, a name or a record, into `options`. */
type Layer = Options<{ options: string | ViewIdentifier }>;

export const viewRequests = {
  EV2CreateBrowserView:
    request<
      (view: Options<ViewRequest>) => Answer<Partial<BrowserViewInfo> & { bvId?: number; errMsg?: unknown }>
    >(),
  EV2DestroyBrowserView: request<(view: OneView) => Answer>(),
  EV2UpdateBrowserView:
    request<
      (view: OneView & { bounding?: ViewBounding; url?: string }) => Answer<{ bvId?: number; name?: string }>
    >(),
  EV2SetTopBrowserView: request<(view: Layer) => Answer>(),
  EV2SetBottomBrowserView: request<(view: Layer) => Answer>(),
  EV2ShowBrowserView: request<(view: OneView) => Answer>(),
  EV2HideBrowserView: request<(view: OneView) => Answer>(),
  EV2DestroyAllBrowserView: request<(ids: CallerIds) => Answer>(),
  EV2GetTopBrowserView: request<() => Answer<BrowserViewInfo | null>>(),
  EV2GetBottomBrowserView: request<() => Answer<BrowserViewInfo | null>>(),
  EV2GetBrowserViews: request<() => Answer<BrowserViewInfo[]>>(),
  /** In the order in which the views were made. */
  EV2GetBrowserViewIdNameMap: request<() => Answer<Map<number, string>>>(),
  EV2GetBrowserViewInfo: request<(view: ViewIdentifier) => Answer<BrowserViewInfo | null>>(),
  EV2JudgeTopBrowserView: request<(views: (string | ViewIdentifier)[]) => AnswerWith<{ topName: string }>>(),
  EV2SetBrowserViewStatus: request<(view: OneView & { status: BrowserViewStatus }) => Answer>(),
  EV2InsertCssToBrowserView:
    acting.request<(sheet: ViewIdentifier & { cssCode: string }) => AnswerWith<{ insertedKey: string }>>(),
  EV2RemoveBrowserViewInsertedCss: acting.request<(sheet: ViewIdentifier & { key: string }) => Answer>(),
  /** Needs the right to act, because the view may show another page by the time the script runs. */
  EV2ExecuteJavaScript: acting.request<(script: ViewIdentifier & { code: string }) => Answer>(),
  EV2CallbackNative: request<(notice: Options<{ name: string; data: unknown }>) => Answer | undefined>(),

  // Windows in which the media engine draws by itself
  Ev2GetNativeWindowHandleID: request<() => Answer<number>>(),
  Ev2SetRenderD3DException: request<() => Answer<true>>(),
  Ev2CreateD3DChildWindow: request<(config: object) => Answer<unknown>>(),
  Ev2ChangeD3DChildWindowVisible: request<(config: object) => Answer>(),
  Ev2DestoryD3DChildWindow: request<(config: object) => Answer>(),
  Ev2ChangeD3DChildWindow: request<(config: object) => Answer>(),
};

// ---------------------------------------------------------------------------------------------------------------
// Streams of messages to the page, and the event bus

export type StreamRequest = { data: unknown; uuid: number } | { action: 'stop'; uuid: number };

export interface ContainerPeriodInfo {
  name: string;
  wantAction: number;
  /** 0 before the container handles the signal, 1 after it. */
  status: 0 | 1;
  extInfo: object;
}

export interface EmitTarget {
  targetType?: string;
  targetName?: string;
  targetId?: number;
}
export interface EmitExtInfo {
  sourceContainer: string;
  sourceID: number;
  /** Where the sender waits for a reply. */
  _callback?: { channel: string };
}
export interface RoomEmitEnvelope {
  eventName: string;
  data: unknown;
  options: EmitTarget & {
    _sourceID: number;
    _sourceContainer: string;
    _callback?: { channel: string };
  };
}

export const roomMessages = {
  EV2StartIdleDownload: controlling.message<(settings: object) => unknown[]>(),
  EV2Courseware2: controlling.message<(order: StreamRequest) => unknown>(),
  EV2CoursewareAI: controlling.message<(order: StreamRequest) => unknown>(),
  EV2GeneralGetFile: filing.message<(folder: { path: string }) => unknown>({ reads: ({ path }) => [path] }),
  EV2BeforeBwClose: message<() => void>(),
  EV2ContainerPeriod: message<() => ContainerPeriodInfo>(),
  EV2Notice: message<() => string>(),
  EV2Emit: message<(envelope: RoomEmitEnvelope) => void>({ announces: ({ eventName }) => [eventName] }),
  /** True when the screen locks or the computer sleeps, false afterwards. */
  EV2SystemLock: message<() => boolean>(),
};

/** `hookFinished` as a message, for courseware that doesn't wait for an answer. */
export const containerMessages = {
  hookFinished: message<(report: HookReport) => void>(),
};

// ---------------------------------------------------------------------------------------------------------------
// Channels that carry many named requests

export interface NamedChannelRequest {
  name: string;
  /** The JSON text of the arguments. */
  payload?: string;
}
export interface NamedChannelSuccess<Data = unknown> {
  type: 'success';
  data?: Data;
  funcName: string;
  errNo: 0;
  errMsg: 'success';
}
export interface NamedChannelError {
  type: 'error';
  errNo: 1;
  errMsg: string;
  funcName: string;
}

/** Sent by the main process to the pages that listen for this name. */
export interface NamedChannelPush {
  name: string;
  payload: unknown[];
}

/** On the channel "system". */
export interface SystemChannelMethods {
  /** 0 to 100; 0 also when the output is muted. */
  EV2GetVolume(): number;
  /** 0 mutes the output. */
  EV2SetVolume(volume: number): void;
  EV2GetNetwork(): unknown[];
  EV2GetAppInfo(): unknown;
  EV2GetCpuUsage(): unknown;
}
/** On the channel "monitor". */
export interface MonitorChannelMethods {
  EV2NodePlayerError(options: { catch: number; extcode?: unknown }): void;
  EV2NodePlayerUbs(options: { target: number | string }): void;
  EV2GetSimpleLog(): string[];
  /** Returns the line that it has logged. */
  EV2MarkPerfLog(mark: { extMsg?: string }): string;
}

export const namedRequests = {
  system: request<(request: NamedChannelRequest) => NamedChannelSuccess | NamedChannelError>({
    asks: ({ name }) => [String(name) === 'EV2SetVolume' && 'controlling'],
  }),
  monitor: request<(request: NamedChannelRequest) => NamedChannelSuccess | NamedChannelError>(),
};
export type NamedPushes = Record<keyof typeof namedRequests, (push: NamedChannelPush) => void>;

export const roomRequests = {
  ...windowRequests,
  ...systemRequests,
  ...fileRequests,
  ...networkRequests,
  ...classRequests,
  ...viewRequests,
  ...overlayRequests,
};
