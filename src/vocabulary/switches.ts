import type { ValueOf } from './table';

/**
 * Gray switches, by the names that Oskal knows: 0 or 1, unless a record is named.
 * `src/settings/switch-tables.ts` has the values that hold until Oskal has answered, and lists the switches that
 * the client asks for. All others keep these values.
 */
export const OSKAL_KEY = {
  // What the client does

  /** Downloads more packages at once, and those of a live class without waiting for the room's page. */
  NEW_GOCLASSROOM_FLOW_V2: 'new_goclassroom_flow_v2',
  /** Downloads the packages of an AI class without waiting for the room's page. */
  NEW_GOCLASSROOM_FLOW_AI: 'new_goclassroom_flow_AI',
  /**
   * Downloads questions that are needed later during class. The client keeps this as a record, {open, cosCpy,
   * preDownload, classStep}, of which the service only decides `open`.
   */
  ZOZODAD_OPTIMIZE: 'PC_ZOZODAD_OPTIMIZE',
  /** Downloads courseware from another host if its own doesn't answer, and restarts failed downloads of lessons. */
  PC_CDN_RETRY: 'PC_CDN_RETRY',
  /** Gives pages their scripts and pictures from the disk, if `PC_GLOBAL_CONFIG` also allows it. */
  PC_LORQ_SWITCH: 'pc_lorq_switch',
  /** Asks the service whether an address to which a page leads is safe, and reports the answer. */
  PC_UNSAFE_BLOCK_COMBINE: 'pc_unsafe_block_combine',
  /** Replaces an unsafe page by one that explains why. Without this switch, the unsafe page stays. */
  PC_UNSAFE_BLOCK_SHOWPAGE_COMBINE: 'pc_unsafe_block_showpage_combine',
  /** Courseware in class sees its files under `qelliveprotocol`, not as file URLs. */
  PC_CONTAINER_PROTOCOL: 'IsCloseWebFileProtocol',
  /** Opens windows with the new window manager, from the next start on. */
  PC_BW_MANAGER: 'PC_BW_MANAGER',
  /** Facts about the computer come from the client's own code, not from a library. */
  PC_RUST_SYSTEM_V1: 'PC_RUST_SYSTEM_V1',
  /** Reports how often pages call each method. */
  PC_ACTION_SWITCH: 'pc_action_switch',

  // What the client's own pages do

  /** Turns the AI feature in class off. */
  DISABLED_AI: 'pc_electron_model',
  /** Themes come from the service's new interface. */
  PC_NEWTHEME_API: 'pc_newtheme_api',
  /** Record {name, match, val}: which figures pages report. */
  TUVOAPMSWITCHELE: 'tuvoApmSwitchEle',

  // Nothing in the client depends on these. Pages of the service can read them.

  MEDIASDK_WEBRTCAUDIO: 'useWebrtcPlayerAudio',
  JORN_NEWPLAYER_CACHE: 'WinStuJorn2NewPlayerEnableCache',
  rtcUseDOH: 'rtcUseDOH1',
  PCStuPlayerAGC: 'PCStuPlayerAGC',
  PuclishNewAdd: 'puclishNewAdd',
  RUST: 'PC_RUST_SYSTEM',
  PC_RUST_LOG: 'PC_RUST_LOG',
  JORN_NEWPLAYER: 'WinStuJorn2NewPlayer',
  NEW_TUVO_PLAYER: 'new_tuvo_player',
  CONTAINER_DISPATCH: 'pc_con_dispatch_switch',
  PC_BEFORECLASS_BV: 'pc_beforeclass_bv',
  PC_ZOZODAD_REFACTOR: 'pc_zozodad_refactor',
  PC_IS_SUPPORT_SPK: 'pc_is_support_spk',
  /** Record {time, lock}. */
  UPLOADLOG_CONFIG: 'UPLOADLOG_CONFIG',
  NEW_GOCLASSROOM_FLOW: 'new_goclassroom_flow',
  TUVO_PLAYER_RENDER: 'tuvo_player_render',
  PC_VIDEO_RENDER_D3D: 'pc_video_render_d3d',
  PC_VIDEO_RENDER_D3D_AI: 'pc_video_render_d3d_ai',
  PC_VIDEO_RENDER_D3D_REPLAY: 'pc_video_render_d3d_replay',
  PC_VIDEO_RENDER_D3D_LIVE: 'pc_video_render_d3d_live',
} as const;
export type OSKAL_KEY = ValueOf<typeof OSKAL_KEY>;

/** Structured settings, by the names that Vantor knows. */
export const VANTOR_KEY = {
  /** Record {hit, list of {soucetype, interval}}: which views report how long they take to load, and what they use. */
  BW_BV_PERFORMANCE: 'ClassProgressPerformance',
  /** A JSON text: whether modules of pages are kept on the disk, and which ones are not. */
  PC_GLOBAL_CONFIG: 'pcStudentGlobalConfig',
  ENTER_CLASS_ROOM_CONFIG: 'ZozodAdOptimizeConfig',
} as const;
export type VANTOR_KEY = ValueOf<typeof VANTOR_KEY>;
