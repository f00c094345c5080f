const renderPageAddress = (page: string) => `vedozeroz://dist-render/render/pages/${page}/index.html`;
const staticAddress = (path: string) => `vedozeroz://static/${path}`;

/** Addresses of the pages that ship with the client; the path is one below the application root. */
export const renderProtocol = {
  launch_new: renderPageAddress('launch'),
  launch: staticAddress('qellaunch/index.html'),
  update_new: renderPageAddress('update'),
  update: staticAddress('update/index.html'),
  toast: renderPageAddress('toast'),
  dialog: renderPageAddress('dialog'),
  dialogDefault: staticAddress('clientUI/ui_dialog_default.html'),
  programError: renderPageAddress('programError'),
  notFound: renderPageAddress('notFound'),
  switchConfig: renderPageAddress('switchConfig'),
  debug: renderPageAddress('debug'),
  actionDebug: renderPageAddress('actionDebug'),
  bvmTest: renderPageAddress('bvmTest'),
  audio: staticAddress('assets/test.mp3'),
  unSafe: renderPageAddress('unSafe'),
  beforeClassCocosDemo: renderPageAddress('beforeClassCocosDemo'),
  offlineHome: staticAddress('common_resource/new-front-win-client/index.html'),
  offlineRoom: staticAddress('common_resource/mix-room-local/room.html'),
  /** These two are folders. */
  commonUI_AI: staticAddress('common_resource/common_ui_ai_v1'),
  commonUI_ENHANCED: staticAddress('common_resource/COMMON_UI_MIX_ROOM'),
  loading_goClass: staticAddress('loading/index.html'),
  loading_goClass_vrell: staticAddress('loading/vrell.html'),
} as const;
