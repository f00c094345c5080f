import type { RuntimeConfig } from '../../config';
import { MemoryKey } from '../../vocabulary';

// The client itself doesn't use the keys after a blank line: they are for pages and the business layer.

export const USER_KEYS = {
  UID: 'user.uid',
  /** The id of the signed-in user as text. */
  HAS_LOGIN: 'user.hasLogin',
  COOKIE: 'user.cookie',
  /** The home page's host has set the session for itself. One for the whole domain is the client's copy then. */
  HAS_HOST_SESSION: 'user.hasHostSession',
  SETTING: 'user.setting.',
  SCREEN_SHOT_PATH: 'user.setting.screenShotPath',
  CACHE_VIDEO_PATH: 'user.setting.cacheVideoPath',
  DESKTOP_PATH: 'user.setting.desktopPath',
  DOCUMENTS_PATH: 'user.setting.documentsPath',
  VRELL_DOCUMENT_PATH: 'user.setting.vrellDocumentPath',

  TEL: 'user.tel',
  NAME: 'user.name',
  CACHE_FILE_PATH: 'user.setting.cacheFilePath',
} as const;

export const APP_KEYS = {
  APP_CONFIG: 'app.appConfig',
  APP_INFO: 'app.appInfo',
  QEL_SYS_INFO: 'app.qelSysInfo',
  IS_ONLINE: 'app.isOnline',
  /** -1: no display-sleep blocker. */
  PREVENT_SLEEP_ID: 'app.preventSleepId',
  /** JSON text of the request-domain rules in force. */
  CLOUD_RULES: 'app.cloudRules',
  /** Describes the last page failure; goes out with the next performance point. */
  APM_EE: 'app.apmEe',
  TIME: 'app.time.',
  MEDIA_SYNC_TIME: 'app.time.mediaSyncTime',
  SERVER_DIFF_TIME: 'app.time.serverDiffTime',
  NTP_DIFF_TIME: 'app.time.ntpDiffTime',
  DIFF_TIME_STATUS: 'app.time.diffTimeStatus',
  UPDATE_INFO: 'app.updateInfo.',
  IS_OPEN_APP_UPGRADE: 'app.updateInfo.isOpenAppUpgrade',
  IS_OPEN_UPDATE_WINDOW: 'app.updateInfo.isOpenUpdateWindow',
  DEBUG: 'app.debug.',
  /** Ids of the processes in which players have run, joined with ",". */
  PLAYER_PIDS: 'app.player_pids',

  BOUNDS: 'app.bwSize',
  RUNTIME_CONFIG: 'app.runtimeConfig',
  GRAY_CONFIG: 'app.grayConfig',
  HOT_UP_DATA_STATE: 'app.updateInfo.hotUpDataState',
  FILE_RESTORE_STATE: 'app.updateInfo.fileRestoreState',
  VERSION_MANIFEST_CON: 'app.updateInfo.versionManifestCon',
  VERSION_MANIFEST_PATH: 'app.updateInfo.versionManifestPath',
  QEL_EXE_PATH: 'app.updateInfo.qelExePath',
  IS_UPDATE: 'app.updateInfo.isUpdate',
  APP_UPGRADE_JUMP: 'app.updateInfo.appUpgradeJump',
  IS_OPEN_SWITCH_TEST_WINDOW: 'app.debug.isOpenSwitchTestWindow',
} as const;

export const HOME_KEYS = {
  IS_BEFORE_CLASS_READY: 'home.isBeforeClassReady',
  IS_BEFORE_CLASS_FINISH_LOAD: 'home.isBeforeClassFinishLoad',
  IS_MAX: 'home.isMax',
  /** Content size [width, height]. */
  BOUNDS: 'home.bwSize',
  BEFORE_CLASS_BW_URL: 'home.beforeClassBwUrl',
  BEFORE_CLASS_BW_ID: 'home.beforeClassBwId',
  IS_RELOAD: 'home.isReload',
  IS_IPC_INIT: 'home.isIpcInit',
} as const;

export const ROOM_KEYS = {
  LESSON_ID: 'room.lessonId',
  COURSE_ID: 'room.courseId',
  STREAM_ROOM_ID: 'room.streamRoomId',
  ROOM_TYPE: 'room.roomType',
  IS_SWITCH: 'room.isSwitch',
  AI_MODEL_PATH: 'room.aiModelPath',
  LECTURE_INFO: 'room.lectureInfo',
  CRCL: 'room.crcl',
  IS_EXIT_CLASS_ROOM: 'room.isExitClassRoom',
  GO_ROOM_OPTIONS: 'room.enterRoomConfig',

  LIVE_ROOM_ID: 'room.liveRoomId',
  IS_LOW_DEVICE: 'room.isLowDevice',
  QUALITY_CHECK: 'room.qualityCheck',
  CLASS_COMMON_DATA: 'room.classCommonData',
  LIVE_ROOM_EXTRA_INFO: 'room.liveRoomExtraInfo',
  IS_AI: 'room.isAi',
  STU_INFO: 'room.stuInfo',
  LCS_CONFIG: 'room.lcsConfig',
  PATH_INFO: 'room.pathInfo',
  THEME_INFO: 'room.themeInfo',
} as const;

export const PERFORMANCE_KEYS = {
  ALL: 'performance.',
  APP_START_TIME: 'performance.appStartTime',
  APP_READY_TIME: 'performance.appReadyTime',
  TIME_LAUNCH_SHOW: 'performance.timeLaunchShow',
  TIME_MAIN_SHOW: 'performance.timeMainShow',
  PING_CDN_PKT_LOSS: 'performance.pingCdnPktLoss',
  PING_CDN_AVG_TIME: 'performance.pingCdnAvgTime',
  PING_HOST_PKT_LOSS: 'performance.pingHostPktLoss',
  PING_HOST_AVG_TIME: 'performance.pingHostAvgTime',
  GO_CLASS_START: 'performance.goClassroomStart',
  PID_SOURCETYPE_MAP: 'performance.pidSourceTypeMap',
} as const;

export const COMMON_KEYS = {} as const;

export const STATE = {
  USER: USER_KEYS,
  APP: APP_KEYS,
  ROOM: ROOM_KEYS,
  HOME: HOME_KEYS,
  PERFORMANCE: PERFORMANCE_KEYS,
  COMMON: COMMON_KEYS,
} as const;

/** What a classroom page reports of its media clock. */
export interface MediaClock {
  timeStamp: number;
  ntpOffset: number;
  createTime?: number;
}

type StateRecord = Record<string, unknown>;

export interface StateValues {
  'user.uid': string | number;
  'user.hasLogin': string;
  'user.cookie': string;
  'user.hasHostSession': boolean;
  'user.setting.screenShotPath': string;
  'user.setting.cacheVideoPath': string;
  'user.setting.desktopPath': string;
  'user.setting.documentsPath': string;
  'user.setting.vrellDocumentPath': string;
  'app.appConfig': RuntimeConfig | undefined;
  'app.appInfo': StateRecord | undefined;
  'app.qelSysInfo': StateRecord | undefined;
  'app.isOnline': 'online' | 'offline';
  'app.preventSleepId': number;
  'app.cloudRules': string | undefined;
  'app.apmEe': string | undefined;
  'app.time.mediaSyncTime': MediaClock;
  'app.time.serverDiffTime': number;
  'app.time.ntpDiffTime': number;
  'app.time.diffTimeStatus': string;
  'app.updateInfo.isOpenAppUpgrade': boolean;
  'app.updateInfo.isOpenUpdateWindow': 0 | 1;
  'app.player_pids': string | undefined;
  'home.isBeforeClassReady': boolean;
  'home.isBeforeClassFinishLoad': boolean;
  'home.isMax': boolean;
  'home.bwSize': number[] | false;
  'home.beforeClassBwUrl': string;
  'home.beforeClassBwId': number | undefined;
  'home.isReload': 0 | 1;
  'home.isIpcInit': boolean;
  'room.lessonId': number | string;
  'room.courseId': number | string;
  'room.streamRoomId': string;
  'room.roomType': number;
  'room.isSwitch': boolean;
  'room.aiModelPath': string;
  'room.lectureInfo': unknown;
  'room.crcl': number;
  'room.isExitClassRoom': number;
  'room.enterRoomConfig': StateRecord;
  'performance.appStartTime': number;
  'performance.appReadyTime': number;
  'performance.timeLaunchShow': number;
  'performance.timeMainShow': number;
  'performance.pingCdnPktLoss': number;
  'performance.pingCdnAvgTime': number;
  'performance.pingHostPktLoss': number;
  'performance.pingHostAvgTime': number;
  'performance.goClassroomStart': number;
  /** Process id to the source type of its view. */
  'performance.pidSourceTypeMap': Map<number, string>;
}

/** Pages may ask for these; nothing in the main process uses them. */
const RESERVED_VALUES = {
  'user.tel': '',
  'user.name': '',
  'user.setting.cacheFilePath': '',
  'app.bwSize': '',
  'app.debug.isOpenSwitchTestWindow': false,
  'room.liveRoomId': 0,
  'room.isLowDevice': false,
  'room.qualityCheck': false,
  'room.classCommonData': '',
  'room.liveRoomExtraInfo': '',
  'room.isAi': false,
  'room.pathInfo': '',
};

export const APP_STATE_DEFAULT_VALUES: Readonly<Partial<StateValues>> = {
  ...RESERVED_VALUES,
  'user.uid': '0',
  'user.hasLogin': '',
  'user.cookie': '',
  'user.hasHostSession': false,
  'user.setting.screenShotPath': '',
  'user.setting.cacheVideoPath': '',
  'user.setting.desktopPath': '',
  'user.setting.documentsPath': '',
  'user.setting.vrellDocumentPath': '',
  'app.isOnline': 'online',
  'app.preventSleepId': -1,
  'app.time.mediaSyncTime': { timeStamp: 0, ntpOffset: 0 },
  'app.time.serverDiffTime': 0,
  'app.time.ntpDiffTime': 0,
  'app.time.diffTimeStatus': 'unknown',
  'app.updateInfo.isOpenAppUpgrade': false,
  'app.updateInfo.isOpenUpdateWindow': 0,
  'home.isBeforeClassReady': false,
  'home.isBeforeClassFinishLoad': false,
  'home.isMax': false,
  'home.bwSize': false,
  'home.beforeClassBwUrl': '',
  'home.isReload': 0,
  'home.isIpcInit': false,
  'room.lessonId': 0,
  'room.courseId': 0,
  'room.streamRoomId': '',
  'room.roomType': 0,
  'room.isSwitch': false,
  'room.aiModelPath': '',
  'room.crcl': -1,
  'room.isExitClassRoom': -1,
  'room.enterRoomConfig': {},
  'performance.appStartTime': 0,
  'performance.appReadyTime': 0,
  'performance.timeLaunchShow': 0,
  'performance.timeMainShow': 0,
  'performance.pingCdnPktLoss': 0,
  'performance.pingCdnAvgTime': 0,
  'performance.pingHostPktLoss': 0,
  'performance.pingHostAvgTime': 0,
  'performance.goClassroomStart': 0,
  'performance.pidSourceTypeMap': new Map(),
};

/** Old memory keys, as pages send them, to state keys. */
export const memoryKeyMapping: Readonly<Record<string, string>> = {
  [MemoryKey.AppConfig]: APP_KEYS.APP_CONFIG,
  [MemoryKey.APP_INFO]: APP_KEYS.APP_INFO,
  [MemoryKey.QEL_SYS_INFO]: APP_KEYS.QEL_SYS_INFO,
  [MemoryKey.apmEe]: APP_KEYS.APM_EE,
  [MemoryKey.isOnline]: APP_KEYS.IS_ONLINE,
  [MemoryKey.isOpenAppUpgrade]: APP_KEYS.IS_OPEN_APP_UPGRADE,
  [MemoryKey.isOpenUpDateWindow]: APP_KEYS.IS_OPEN_UPDATE_WINDOW,
  [MemoryKey.preventSleepId]: APP_KEYS.PREVENT_SLEEP_ID,
  [MemoryKey.MediaSyncTime]: APP_KEYS.MEDIA_SYNC_TIME,
  [MemoryKey.ServerDiffTime]: APP_KEYS.SERVER_DIFF_TIME,
  [MemoryKey.ntpDiffTime]: APP_KEYS.NTP_DIFF_TIME,
  [MemoryKey.diffTimeStatus]: APP_KEYS.DIFF_TIME_STATUS,
  [MemoryKey.AppStarTime]: PERFORMANCE_KEYS.APP_START_TIME,
  [MemoryKey.AppReadyTime]: PERFORMANCE_KEYS.APP_READY_TIME,
  [MemoryKey.Time_LaunchShow]: PERFORMANCE_KEYS.TIME_LAUNCH_SHOW,
  [MemoryKey.Time_MainShow]: PERFORMANCE_KEYS.TIME_MAIN_SHOW,
  [MemoryKey.pingCdnPktLoss]: PERFORMANCE_KEYS.PING_CDN_PKT_LOSS,
  [MemoryKey.pingCdnAvgTime]: PERFORMANCE_KEYS.PING_CDN_AVG_TIME,
  [MemoryKey.pingHostPktLoss]: PERFORMANCE_KEYS.PING_HOST_PKT_LOSS,
  [MemoryKey.pingHostAvgTime]: PERFORMANCE_KEYS.PING_HOST_AVG_TIME,
  [MemoryKey.UID]: USER_KEYS.UID,
  [MemoryKey.HasLogin]: USER_KEYS.HAS_LOGIN,
  [MemoryKey.cookie]: USER_KEYS.COOKIE,
  [MemoryKey.crcl]: ROOM_KEYS.CRCL,
  [MemoryKey.roomType]: ROOM_KEYS.ROOM_TYPE,
  [MemoryKey.AIModelPath]: ROOM_KEYS.AI_MODEL_PATH,
  [MemoryKey.courseId]: ROOM_KEYS.COURSE_ID,
  [MemoryKey.lessonId]: ROOM_KEYS.LESSON_ID,
  [MemoryKey.isExitClassRoom]: ROOM_KEYS.IS_EXIT_CLASS_ROOM,
  [MemoryKey.BeforeClassBwUrl]: HOME_KEYS.BEFORE_CLASS_BW_URL,
  [MemoryKey.BeforeClassBwId]: HOME_KEYS.BEFORE_CLASS_BW_ID,
  [MemoryKey.PLAYER_PIDS]: APP_KEYS.PLAYER_PIDS,
  [MemoryKey.goClassroomStart]: PERFORMANCE_KEYS.GO_CLASS_START,
};

/** The state key of an old memory key; any other key is used as it stands. */
export const stateKeyOf = (key: string): string => (isMemoryKeyMapped(key) ? memoryKeyMapping[key]! : key);

/** The way back, from state key to old memory key. */
export const reverseMemoryKeyMapping: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(memoryKeyMapping).map(([old, key]) => [key, old]),
);
export const isMemoryKeyMapped = (key: string): boolean => Object.hasOwn(memoryKeyMapping, key);

const memoryKeyNames = Object.keys(MemoryKey) as (keyof typeof MemoryKey)[];
export const getMappedMemoryKeys = () => memoryKeyNames.filter(name => isMemoryKeyMapped(MemoryKey[name]));
export const getUnmappedMemoryKeys = () => memoryKeyNames.filter(name => !isMemoryKeyMapped(MemoryKey[name]));
