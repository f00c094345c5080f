import type { ValueOf } from './table';

/** Top-level entries of the persisted store, as they stand in the file. */
export const LocalDataKey = {
  ENTER_ROOM_CONFIG: 'ENTER_ROOM_CONFIG',
  ENTER_ROOM_PAGE_FLOW: 'ENTER_ROOM_PAGE_FLOW',
  LOG_PATH: 'logsPath',
  /** The text "true" or "false". */
  IS_MAX: 'isMax',
  ROOM_URL_CONFIG: 'roomUrlConfig',
  APP_INFO: 'appInfo',
  THEME_CONFIG: 'PC_THEME_CONFIG',
  APP_PATHS: 'APP_PATHS',
  /** Not a key but the beginning of one: the user id follows, then the live-room id. */
  LCS_CONNECT_ID_PREFIX: 'liveMsgWin_kelt_',
  LOW_DEVICE: 'lowDevice',
  OFFLINE_CACHE_DATA: 'OFFLINE_CACHE_DATA',
  OFFLINE_TRANSFER_DONE: 'OFFLINE_TRANSFER',
  OLD_FOLDERS_TAKEN: 'OLD_FOLDERS_TAKEN',
  SHARED_DATA: 'SHARED_DATA_CACHE',
  GRAY_CONFIG: 'GRAY_CONFIG',
  OSKAL_CONFIG: 'OSKAL_CONFIG',
  VANTOR_CONFIG: 'VANTOR_CONFIG',
  NET_REQUEST_TRACK: 'NET_REQUEST_TRACK',
  DAY_TRACK_STATS_DATA: 'DAY_TRACK_STATS_DATA',
  QEL_UPDATE_INFO: 'QEL_UPDATE_INFO',
  AI_CRASH: 'AI_CRASH',
  AI_STATUS: 'AI_STATUS',
  CDN_RETRY_CACHE: 'CDN_RETRY_CACHE',
  CDN_RETRY_CACHE_STATS_DATA: 'CDN_RETRY_CACHE_STATS',
  TEMP_COS_TOKEN: 'TEMP_COS_TOKEN',
  RENDER_D3D_EXCEPTION: 'RENDER_D3D_EXCEPTION',
  USE_D3D: 'USE_D3D',
  USE_D3D_AI: 'USE_D3D_AI',
  USE_D3D_REPLAY: 'USE_D3D_REPLAY',
  USE_D3D_LIVE: 'USE_D3D_LIVE',
  D3D_TYPE: 'D3D_TYPE',
  CLASSROOM_VISIT_HISTORY: 'CLASSROOM_VISIT_HISTORY',
  /** What each of the two collectors has found out about the computer. */
  LIBRARY_SYSTEM_INFO: 'IS_SYS_INFO',
  NATIVE_SYSTEM_INFO: 'SYSTEM_INFO',
  SYSTEM_TYPE: 'systemTypeName',
  PLUGIN_CRASHES: 'pluginCrashNmu',
  /** The path of an installer that a page has fetched. */
  INSTALLER: 'upDateExeName',
  HOT_UPDATE_FAILURES: 'hotUpdateErrorNum',
  HOT_UPDATES_FETCHED: 'hotUpdatesFetched',
  HOT_UPDATE_BASE: 'hotUpdateBaseVc',
  /** Milliseconds since the epoch. */
  BROWSER_LOST_AT: 'BROWSER_LOST_AT',
  /** The class that went down with the browser. */
  LOST_CLASS: 'LOST_CLASS',
} as const;
export type LocalDataKey = ValueOf<typeof LocalDataKey>;

/** Old flat names of in-memory state; pages still ask by them, and the state hub maps them to its own keys. */
export const MemoryKey = {
  AppConfig: 'AppConfig',
  APP_INFO: 'APP_INFO',
  QEL_SYS_INFO: 'QEL_SYS_INFO',
  AppStarTime: 'AppStarTime',
  AppReadyTime: 'AppReadyTime',
  Time_LaunchShow: 'Time_LaunchShow',
  Time_MainShow: 'Time_MainShow',
  crcl: 'crcl',
  roomType: 'roomType',
  pingCdnPktLoss: 'pingCdnPktLoss',
  pingCdnAvgTime: 'pingCdnAvgTime',
  pingHostPktLoss: 'pingHostPktLoss',
  pingHostAvgTime: 'pingHostAvgTime',
  apmEe: 'apmEe',
  MediaSyncTime: 'media_time',
  ServerDiffTime: 'ServerDiffTime',
  ntpDiffTime: 'ntpDiffTime',
  diffTimeStatus: 'diffTimeStatus',
  AIModelPath: 'AIModelPath',
  UID: 'uid',
  HasLogin: 'hasLogin',
  Tel: 'tel',
  courseId: 'courseId',
  lessonId: 'lessonId',
  cookie: 'cookie',
  isOnline: 'isOnline',
  BeforeClassBwUrl: 'BeforeClassBwUrl',
  BeforeClassBwId: 'BeforeClassBwId',
  isOpenAppUpgrade: 'isOpenAppUpgrade',
  isOpenUpDateWindow: 'isOpenUpDateWindow',
  UPDATE_INFO: 'UPDATE_INFO',
  isExitClassRoom: 'isExitClassRoom',
  preventSleepId: 'preventSleepId',
  goClassroomStart: 'goClassroomStart',
  PLAYER_PIDS: 'PLAYER_PIDS',
} as const;
export type MemoryKey = ValueOf<typeof MemoryKey>;

/** The texts that stand for absent and empty values in the persisted store. */
export const EmptyValueMap = { UNDEFINED: 'undefined', NULL: 'null' } as const;

/** What the offline snapshot keeps of the home page's local storage. */
export const OFFLINE_LOCALSTORAGE_CACHED_KEYS = [
  'captcha_webworker_supported',
  'versionName',
  'meskLogCuid',
  'qel_uid',
  'win_student_userInfo',
  '__qm_ruleDomain',
  'stuwin_cuid',
  'vsCode',
  '__qm_cuid',
  'goToClassTabGuideShowed',
  'APMPLUS1605820870',
  '__qm_uid',
  'classUser',
] as const;
