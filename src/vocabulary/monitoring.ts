import { enumOf, type ValueOf } from './table';

/** Names of the points sent to the performance-monitoring service. */
export const IAPMToolPointName = {
  CONTAINER_FILE_PROTOCOL: 'con_protocol_switch',
  GO_CLASS_DURATION: 'room_enter_done',
  GO_CLASS_START: 'GO_CLASS_START',
  GO_CLASS_DURATION_V2: 'GCV2',
  ROOM_CRASH: 'room_crash',
  CONTAINER_ERROR: 'container_error',
  CONTAINER_DISPATCH: 'container_dispatch',
  CONTAINER_DISPATCH_SINGLE: 'container_dispatch_s',
  CONTAINER_COCOS_RETRY: 'container_cocos_retry',
  LECTURE_DOWNLOAD_CACHE: 'lecture_download_cache',
  LECTURE_DOWNLOAD_TIME: 'lecture_download_time',
  LORQ_USED_MODULE: 'lorq_used_module',
  SYSTEM_BRAND: 'system_brand',
  CATCH_ERROR_METHOD: 'catch_error_method',
  BW_MANAGER: 'bw_manager',
  VIDEO_CACHE: 'video_cache',
  SYSTEM_ARCH: 'system_arch',
  LECTURE_DOWNLOAD_METRICS: 'lecture_download_metrics',
  SYSTEM_INFO_METRICS: 'system_info_metrics',
  SETUP_APP_PERFROMANCE_TIME: 'setup_app_perfromance_time',
  NET_TRACK: 'net_track',
  SERVER_DIFF_STATUS: 'server_diff_status',
  CDN_RETRY_CACHE_STATS: 'cdn_retry_cache_stats',
  UNSAFE_BLOCK: 'unsafe_block',
  /** Capital V here, small v in the gray switch of the same purpose. */
  NEW_GOCLASSROOM_FLOW_V2: 'new_goclassroom_flow_V2',
  NEW_GOCLASSROOM_FLOW_AI: 'new_goclassroom_flow_AI',
  MAX_WINDOW: 'max_window',
  UPDATE_STATIC: 'update_static',
  PERF_LX_HOTUPDATE_START: 'perf_lx_hotupdate_start',
  PERF_XL_HOT_UPDATED: 'perf_xl_hot_updated',
  PERF_LX_HOTUPDATE_PRE_SUC: 'perf_lx_hotupdate_pre_suc',
  MANUAL_DOWNLOAD: 'MANUAL_DOWNLOAD',
  JSAPI_CALL_STATISTIC: 'jsapi_call_statistic',
} as const;
export type IAPMToolPointName = ValueOf<typeof IAPMToolPointName>;

/** Steps in the life of a window or view; failures are negative. */
export const FlowHookId = {
  CREATE: 1,
  INIT: 2,
  LOADED: 3,
  CREATED: 4,
  DESTORY: 5,
  DESTORYED: 6,
  CRASHED: -1,
  CREATEERROR: -2,
  DESTORYERROR: -3,
} as const;
export type FlowHookId = ValueOf<typeof FlowHookId>;

/** Business flag of a view in reports. */
export const ContainerFlagId = {
  COCOS: 1,
  SHULT: 2,
  VRELL: 3,
  COMMON: 4,
  ROOM: 5,
  UI: 6,
  NOBOOK: 7,
  GGB: 8,
  OTHER: 9,
} as const;
export type ContainerFlagId = ValueOf<typeof ContainerFlagId>;

/** Points that a classroom signal passes. */
export const SignLogCode = {
  CenterSign: 2,
  KeepLiveSign: 7,
  GetSignFromLocal: 11,
  ContainerInitSign: 8,
  ContainerLoadSign: 9,
} as const;
export type SignLogCode = ValueOf<typeof SignLogCode>;

/** Where a traced signal came from. */
export const SignFrom = { ShortLive: 0, KeepLive: 1, StreamingMedia: 2, Local: 3, UnKnow: 4 } as const;
export type SignFrom = ValueOf<typeof SignFrom>;

const playerCodes = new Map([
  [1, '播放器-开始初始化'],
  [2, '播放器-初始化成功'],
  [3, '播放器-开始渲染'],
  [4, '播放器-拖动进度'],
]);
const playerErrors = new Map([[1, '播放器-初始化失败']]);

/** What the native player's behaviour codes mean in the behaviour log. */
export const nodePlayerCodeUbs = () => new Map(playerCodes);
export const nodePlayerCodeError = () => new Map(playerErrors);

/** What crashed, as crash reports tell it. */
export const CR_TYPE = { BV: 3, BW: 4, BWPLUGIN: 5, BVPLUGIN: 6 } as const;
export type CR_TYPE = ValueOf<typeof CR_TYPE>;

/** Where it crashed; texts, not numbers. */
export const CRASH_TYPE = { BEFORE_CLASS: '0', IN_CLASS: '1' } as const;
export type CRASH_TYPE = ValueOf<typeof CRASH_TYPE>;

/** Which generation of window handling reports a crash. */
export const VERSION = { old: 1, new: 2 } as const;
export type VERSION = ValueOf<typeof VERSION>;

/** Process kind handed to the native crash monitor. */
export const CrashType = enumOf('MainProcess', 'BeforeClass', 'V1', 'V2', 'BV');
export type CrashType = ValueOf<typeof CrashType>;

/** Kinds of marks that pages send. */
export const MARK_POINT_TYPE_ENUM = { LCS: 'LCS', APM: 'electronAPM', APMV2: 'electronAPMV2' } as const;
export type MARK_POINT_TYPE_ENUM = ValueOf<typeof MARK_POINT_TYPE_ENUM>;
