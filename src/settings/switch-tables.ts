/** Which gray switches exist, what they are until the service has answered, and when the service is asked. */
import {
  OSKAL_KEY,
  PERFROMANCE_UPLOAD_CONFIG,
  VANTOR_KEY,
  ZOZODAD_OPTIMIZE_DEFAULT_CONFIG,
} from '../vocabulary';

/** Any JSON value; most switches are 0 or 1. */
export type SwitchTable = Record<string, unknown>;

/** A switch that is in none of the lists of keys below keeps its default, unless a one-key query asks for it. */
export function createDefaultSwitches(isMac: boolean): SwitchTable {
  return {
    [OSKAL_KEY.RUST]: 0,
    [OSKAL_KEY.PC_BW_MANAGER]: 0,
    [OSKAL_KEY.DISABLED_AI]: 1,
    [OSKAL_KEY.MEDIASDK_WEBRTCAUDIO]: 0,
    [OSKAL_KEY.ZOZODAD_OPTIMIZE]: { open: 0, ...ZOZODAD_OPTIMIZE_DEFAULT_CONFIG },
    [OSKAL_KEY.JORN_NEWPLAYER]: 1,
    [OSKAL_KEY.JORN_NEWPLAYER_CACHE]: 0,
    [OSKAL_KEY.rtcUseDOH]: 0,
    [OSKAL_KEY.NEW_TUVO_PLAYER]: 1,
    [OSKAL_KEY.PC_BEFORECLASS_BV]: 1,
    [OSKAL_KEY.PC_ACTION_SWITCH]: 0,
    [OSKAL_KEY.PC_NEWTHEME_API]: 1,
    [OSKAL_KEY.PC_IS_SUPPORT_SPK]: isMac ? 0 : 1,
    [OSKAL_KEY.PC_CONTAINER_PROTOCOL]: 0,
    [OSKAL_KEY.UPLOADLOG_CONFIG]: { time: 0, lock: 0 },
    // Unlike every fetched value, this is a whole match record; its readers expect it.
    [OSKAL_KEY.TUVOAPMSWITCHELE]: {
      name: OSKAL_KEY.TUVOAPMSWITCHELE,
      match: 1,
      val: PERFROMANCE_UPLOAD_CONFIG,
    },
    [OSKAL_KEY.PC_CDN_RETRY]: 0,
    [OSKAL_KEY.PCStuPlayerAGC]: 0,
    [OSKAL_KEY.PuclishNewAdd]: 0,
    [OSKAL_KEY.PC_UNSAFE_BLOCK_COMBINE]: 0,
    [OSKAL_KEY.PC_UNSAFE_BLOCK_SHOWPAGE_COMBINE]: 0,
    [OSKAL_KEY.NEW_GOCLASSROOM_FLOW_V2]: 0,
    [OSKAL_KEY.NEW_GOCLASSROOM_FLOW_AI]: 0,
    [OSKAL_KEY.TUVO_PLAYER_RENDER]: 0,
    [OSKAL_KEY.PC_LORQ_SWITCH]: 0,
    [OSKAL_KEY.PC_RUST_SYSTEM_V1]: 0,
    [OSKAL_KEY.PC_VIDEO_RENDER_D3D]: 1,
    [OSKAL_KEY.PC_VIDEO_RENDER_D3D_AI]: 0,
    [OSKAL_KEY.PC_VIDEO_RENDER_D3D_REPLAY]: 0,
    [OSKAL_KEY.PC_VIDEO_RENDER_D3D_LIVE]: 0,
  };
}

export const OSKAL_CONFIG_APP_READY_KEY: readonly string[] = [OSKAL_KEY.PC_LORQ_SWITCH];

export const OSKAL_CONFIG_LOGIN_KEY: readonly string[] = [
  OSKAL_KEY.DISABLED_AI,
  OSKAL_KEY.MEDIASDK_WEBRTCAUDIO,
  OSKAL_KEY.ZOZODAD_OPTIMIZE,
  OSKAL_KEY.JORN_NEWPLAYER_CACHE,
  OSKAL_KEY.rtcUseDOH,
  OSKAL_KEY.PC_ACTION_SWITCH,
  OSKAL_KEY.PC_ZOZODAD_REFACTOR,
  OSKAL_KEY.PCStuPlayerAGC,
  OSKAL_KEY.PuclishNewAdd,
  OSKAL_KEY.NEW_GOCLASSROOM_FLOW_V2,
  OSKAL_KEY.NEW_GOCLASSROOM_FLOW_AI,
  OSKAL_KEY.TUVO_PLAYER_RENDER,
  OSKAL_KEY.PC_CDN_RETRY,
  OSKAL_KEY.PC_UNSAFE_BLOCK_COMBINE,
  OSKAL_KEY.PC_UNSAFE_BLOCK_SHOWPAGE_COMBINE,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D_AI,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D_LIVE,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D_REPLAY,
  OSKAL_KEY.RUST,
  OSKAL_KEY.PC_RUST_SYSTEM_V1,
  OSKAL_KEY.PC_BW_MANAGER,
];

export const OSKAL_CONFIG_GOCLASS_KEY: readonly string[] = [
  OSKAL_KEY.PC_CONTAINER_PROTOCOL,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D_LIVE,
  OSKAL_KEY.PC_VIDEO_RENDER_D3D_REPLAY,
];

/** Read before the first sign-in of a run, so the last run's answer counts until then. */
export const OSKAL_CACHED_LAST_CONFIG_KEY: readonly string[] = [
  OSKAL_KEY.RUST,
  OSKAL_KEY.PC_RUST_SYSTEM_V1,
  OSKAL_KEY.PC_BW_MANAGER,
];

export const VANTOR_CONFIG_READY_KEY: readonly string[] = [
  VANTOR_KEY.PC_GLOBAL_CONFIG,
  VANTOR_KEY.BW_BV_PERFORMANCE,
];

export const VANTOR_CONFIG_LOGIN_KEY: readonly string[] = [];

export const ALL_VANTOR_KEY_DEFAULT_CONFIG: Record<string, unknown> = {
  [VANTOR_KEY.PC_GLOBAL_CONFIG]: JSON.stringify({
    pcvelmora: { lorq: { open: false, modules: [], uid: [] }, nsock: { uid: [] } },
  }),
  [VANTOR_KEY.BW_BV_PERFORMANCE]: { hit: 0, list: [] },
};
