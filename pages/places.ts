/** Below the application root: the build puts each page here, in a folder of the same name. */
export const COMMON_PLACE = 'dist-render/render/pages';

/** Pages that have a folder of another name there, because their addresses are fixed. */
export const FIXED_NAMES: Readonly<Record<string, string>> = {
  'action-debug': 'actionDebug',
  'bvm-test': 'bvmTest',
  'dacet-client-action': 'dacetClientAction',
  'not-found': 'notFound',
  'program-error': 'programError',
  'switch-config': 'switchConfig',
  unsafe: 'unSafe',
};

/** Pages that the client, the service and older pages look for at other places. */
export const PLACES: Readonly<Record<string, string>> = {
  'class-loading': 'static/loading',
  'default-dialog': 'static/clientUI',
  'offline-home': 'static/common_resource/new-front-win-client',
  'offline-room': 'static/common_resource/mix-room-local',
  'older-launch': 'static/qellaunch',
  'older-update': 'static/update',
  'playback/lesson': 'static/common_resource/win-client-player',
  'overlays/live': 'static/common_resource/COMMON_UI_MIX_ROOM',
  'overlays/ai': 'static/common_resource/common_ui_ai_v1',
};
