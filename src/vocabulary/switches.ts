import type { ValueOf } from './table';

/** Gray switches, by the names that the switch service knows. 0 or 1 unless a record is named. */
export const OSKAL_KEY = {
  RUST: 'PC_RUST_SYSTEM',
  PC_RUST_LOG: 'PC_RUST_LOG',
  PC_BW_MANAGER: 'PC_BW_MANAGER',
  /** Set means that the in-class AI feature is off. */
  DISABLED_AI: 'pc_electron_model',
  MEDIASDK_WEBRTCAUDIO: 'useWebrtcPlayerAudio',
  /** Record {open, cosCpy, preDownload, classStep}. */
  ZOZODAD_OPTIMIZE: 'PC_ZOZODAD_OPTIMIZE',
  JORN_NEWPLAYER: 'WinStuJorn2NewPlayer',
  JORN_NEWPLAYER_CACHE: 'WinStuJorn2NewPlayerEnableCache',
  rtcUseDOH: 'rtcUseDOH1',
  NEW_TUVO_PLAYER: 'new_tuvo_player',
  CONTAINER_DISPATCH: 'pc_con_dispatch_switch',
  PC_BEFORECLASS_BV: 'pc_beforeclass_bv',
  PC_ACTION_SWITCH: 'pc_action_switch',
  PC_ZOZODAD_REFACTOR: 'pc_zozodad_refactor',
  PC_NEWTHEME_API: 'pc_newtheme_api',
  PC_IS_SUPPORT_SPK: 'pc_is_support_spk',
  PC_CONTAINER_PROTOCOL: 'IsCloseWebFileProtocol',
  /** Record {time, lock}. */
  UPLOADLOG_CONFIG: 'UPLOADLOG_CONFIG',
  /** Record {name, match, val}. */
  TUVOAPMSWITCHELE: 'tuvoApmSwitchEle',
  PC_CDN_RETRY: 'PC_CDN_RETRY',
  PCStuPlayerAGC: 'PCStuPlayerAGC',
  PuclishNewAdd: 'puclishNewAdd',
  PC_UNSAFE_BLOCK_COMBINE: 'pc_unsafe_block_combine',
  PC_UNSAFE_BLOCK_SHOWPAGE_COMBINE: 'pc_unsafe_block_showpage_combine',
  NEW_GOCLASSROOM_FLOW: 'new_goclassroom_flow',
  NEW_GOCLASSROOM_FLOW_V2: 'new_goclassroom_flow_v2',
  NEW_GOCLASSROOM_FLOW_AI: 'new_goclassroom_flow_AI',
  TUVO_PLAYER_RENDER: 'tuvo_player_render',
  PC_LORQ_SWITCH: 'pc_lorq_switch',
  PC_RUST_SYSTEM_V1: 'PC_RUST_SYSTEM_V1',
  PC_VIDEO_RENDER_D3D: 'pc_video_render_d3d',
  PC_VIDEO_RENDER_D3D_AI: 'pc_video_render_d3d_ai',
  PC_VIDEO_RENDER_D3D_REPLAY: 'pc_video_render_d3d_replay',
  PC_VIDEO_RENDER_D3D_LIVE: 'pc_video_render_d3d_live',
} as const;
export type OSKAL_KEY = ValueOf<typeof OSKAL_KEY>;

/** Structured settings, by the names that the strategy service knows. */
export const VANTOR_KEY = {
  /** Record {hit, list of {soucetype, interval}}. */
  BW_BV_PERFORMANCE: 'ClassProgressPerformance',
  /** A JSON text. */
  PC_GLOBAL_CONFIG: 'pcStudentGlobalConfig',
  ENTER_CLASS_ROOM_CONFIG: 'ZozodAdOptimizeConfig',
} as const;
export type VANTOR_KEY = ValueOf<typeof VANTOR_KEY>;
