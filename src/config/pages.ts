const own = (page: string) => `vedozeroz://dist-render/render/pages/${page}/index.html`;
const fixed = (path: string) => `vedozeroz://static/${path}`;

/** Addresses of the pages that ship with the client; the path is one below the application root. */
export const renderProtocol = {
  launch_new: own('launch'),
  launch: fixed('qellaunch/index.html'),
  update_new: own('update'),
  update: fixed('update/index.html'),
  toast: own('toast'),
  dialog: own('dialog'),
  dialogDefault: fixed('clientUI/ui_dialog_default.html'),
  programError: own('programError'),
  notFound: own('notFound'),
  switchConfig: own('switchConfig'),
  debug: own('debug'),
  actionDebug: own('actionDebug'),
  bvmTest: own('bvmTest'),
  audio: fixed('assets/test.mp3'),
  unSafe: own('unSafe'),
  beforeClassCocosDemo: own('beforeClassCocosDemo'),
  offlineHome: fixed('common_resource/new-front-win-client/index.html'),
  offlineRoom: fixed('common_resource/mix-room-local/room.html'),
  /** These two are folders. */
  commonUI_AI: fixed('common_resource/common_ui_ai_v1'),
  commonUI_ENHANCED: fixed('common_resource/COMMON_UI_MIX_ROOM'),
  loading_goClass: fixed('loading/index.html'),
  loading_goClass_vrell: fixed('loading/vrell.html'),
} as const;
