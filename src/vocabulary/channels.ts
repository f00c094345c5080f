/**
 * Message channels between the main process and the bridge scripts of classroom windows and views. Both ends must
 * agree byte for byte, odd capitals included; pages call methods and never see these names.
 */
import { named, type ValueOf } from './table';

/** One request, one answer. */
export const HostHandleChannel = {
  // window, view and screen
  EV2Max: 'EV2Max',
  EV2Mini: 'EV2Mini',
  EV2IsMAx: 'EV2IsMax',
  EV2GetContentSize: 'EV2GetContentSize',
  EV2SetBrowserViewResetZoom: 'EV2SetBrowserViewResetZoom',
  EV2IsSupportEyepro: 'EV2IsSupportEyepro',
  EV2EyeproMode: 'EV2EyeproMode',
  EV2ErrorRefresh: 'ErrorRefresh',
  Ev2SetBvFocus: 'Ev2SetBvFocus',
  EV2ScreenShot: 'EV2ScreenShot',
  EV2SaveImg: 'EV2SaveImg',
  EV2DeletePic: 'EV2DeletePic',
  EV2Explorer: 'EV2Explorer',

  // application facts, state and reports
  GetAppInfo: 'GetAppInfo',
  EV2GetOSVersion: 'EV2GetOSVersion',
  EV2IsNetWorkAlive: 'EV2IsNetWorkAlive',
  EV2IsSystemIdle: 'EV2IsSystemIdle',
  EV2GetBaseOrigin: 'EV2GetBaseOrigin',
  EV2ApmSwitchMatch: 'EV2ApmSwitchMatch',
  PCGetMemoryData: 'PCGetMemoryData',
  PCSetMemoryData: 'PCSetMemoryData',
  EV2FeStorageLocalData: 'EV2FeStorageLocalData',
  EV2MarkPoint: 'EV2MarkPoint',
  EV2logcat: 'EV2logcat',

  // files, paths and downloads
  EV2GetAppDataTempDirectory: 'EV2GetAppDataTempDirectory',
  EV2GetScreenShotPath: 'EV2GetScreenShotPath',
  PCPathConfig: 'GetPCPathConfig',
  GetChildrenPath: 'GetChildrenPath',
  EV2FileReader: 'EV2FileReader',
  Ev2AssetsCheck: 'AssetsCheck',
  EV2UploadFile: 'EV2UploadFile',
  PCDownloadFile: 'PCDownloadFile',
  videoSaveFromRoom: 'videoSaveFromRoom',
  EV2GetFeedbackData: 'EV2GetFeedbackData',
  /** An event name of the first-generation event bus, not a request. */
  IpcLectureDownloadChannel: 'IpcLectureDownloadChannel',

  // network requests
  EV2HttpRequest: 'EV2HttpRequest',
  EV2CoreHttpRequest: 'EV2CoreHttpRequest',

  // classroom flow and containers
  EV2GoClassRoom: 'EV2GoClassRoom',
  EV2ExitClassRoom: 'EV2ExitClassRoom',
  EV2RegEnterRoomFlowConfig: 'EV2RegEnterRoomFlowConfig',
  EV2RegEnterRoomPageConfig: 'EV2RegEnterRoomPageConfig',
  EV2PageSwitch: 'EV2PageSwitch',
  PCStageSwitch: 'PCStageSwitch',
  EV2jumpUrl: 'EV2jumpUrl',
  EV2RealTimeClient: 'EV2RealTimeClient',
  EV2ExecuteMethod: 'EV2ExecuteMethod',
  EV2ContainerHookFinished: 'hookFinished',
  EV2ContainerRecoverFinished: 'recoverFinished',
  /** Sent without waiting; nothing answers it. */
  EV2RegisterContainerConfig: 'EV2RegisterContainerConfig',
  /** The bridge script answers this one itself. */
  EV2CreateCourseBV: 'EV2CreateCourseBV',

  // processes
  Ev2TrySpawn: 'PCTrySpawn',
  Ev2TryExec: 'PCTryExec',
  Ev2TryExecFile: 'PCTryExecFile',
} as const;
export type HostHandleChannel = ValueOf<typeof HostHandleChannel>;

/** Requests of a classroom page to its in-class services. Updates travel on the event bus instead. */
export const LectureServiceLifeCycle = named(
  'LectureBootstrap',
  'LectureStart',
  'LectureClose',
  'LectureUpdate',
  'LectureRestart',
  'LectureSwitch',
);
export type LectureServiceLifeCycle = ValueOf<typeof LectureServiceLifeCycle>;

/** Requests about the views of the calling window. */
export const IpcBrowserViewManagerChannel = named(
  'EV2GetBrowserViewIdNameMap',
  'EV2InsertCssToBrowserView',
  'EV2RemoveBrowserViewInsertedCss',
  'EV2GetTopBrowserView',
  'EV2GetBottomBrowserView',
  'EV2GetBrowserViews',
  'EV2JudgeTopBrowserView',
  'EV2SetBrowserViewStatus',
  'EV2CreateBrowserView',
  'EV2DestroyBrowserView',
  'EV2UpdateBrowserView',
  'EV2SetTopBrowserView',
  'EV2SetBottomBrowserView',
  'EV2ShowBrowserView',
  'EV2HideBrowserView',
  'EV2DestroyAllBrowserView',
  'EV2CallbackNative',
  'EV2ExecuteJavaScript',
  'EV2GetBrowserViewInfo',
  'Ev2CreateD3DChildWindow',
  'Ev2GetNativeWindowHandleID',
  'Ev2SetRenderD3DException',
  'EV2ReadFileAsBase64',
  'Ev2ChangeD3DChildWindowVisible',
  'Ev2DestoryD3DChildWindow',
  'Ev2ChangeD3DChildWindow',
);
export type IpcBrowserViewManagerChannel = ValueOf<typeof IpcBrowserViewManagerChannel>;

/** One message from a page, any number of replies on the same name. */
export const HostOnChannel = named(
  'EV2Courseware2',
  'EV2StartIdleDownload',
  'EV2CoursewareAI',
  'EV2GeneralGetFile',
  /** Carries every message of the second-generation event bus as {eventName, data, options}. */
  'EV2Emit',
  /** Prefix of the one-off answer channels of that bus. */
  'EV2EmitReturnData',
  'EV2ReadyPage',
  'EV2BeforeBwClose',
  'EV2ContainerPeriod',
  'EV2Notice',
);
export type HostOnChannel = ValueOf<typeof HostOnChannel>;

/** Message names within the named channel "monitor". */
export const IpcMonitorChannel = named(
  'EV2NodePlayerError',
  'EV2NodePlayerUbs',
  'EV2GetSimpleLog',
  'EV2MarkPerfLog',
);
export type IpcMonitorChannel = ValueOf<typeof IpcMonitorChannel>;

/** Message names within the named channel "system"; `EV2SystemLock` is a one-way channel of its own. */
export const IpcSystemInfoChannel = named(
  'EV2GetVolume',
  'EV2SetVolume',
  'EV2GetNetwork',
  'EV2GetAppInfo',
  'EV2GetCpuUsage',
  'EV2SystemLock',
);
export type IpcSystemInfoChannel = ValueOf<typeof IpcSystemInfoChannel>;

/** The buttons of a native dialog. */
export const IpcRenderUIDialogEvent = {
  CloseBtnClick: 'closeBtnClick',
  ConfirmBtnClick: 'confirmBtnClick',
  RightCloseBtnClick: 'rightCloseBtnClick',
} as const;
export type IpcRenderUIDialogEvent = ValueOf<typeof IpcRenderUIDialogEvent>;

/** Event of the first-generation bus under which a page's file manager asks and is answered. */
export const IpcFileManagerChannel = named('FileManagerChannel');

/** Kind of addressee of a message on the second-generation event bus. */
export const TargetType = {
  BW: 'browserWindow',
  BV: 'browserView',
  MAINPROCESS: 'mainProcess',
} as const;
export type TargetType = ValueOf<typeof TargetType>;

/** The two fixed addressees; any other name is that of a view. */
export const TargetName = { PARENT: 'parent', MAINPROCESS: 'mainProcess' } as const;
export type TargetName = ValueOf<typeof TargetName>;

export const IpcChannelEventName = {
  /** A child view relays a page's plug-in action to the room view. */
  FEH5PLUGIN: '__h5PluginAction__',
} as const;
