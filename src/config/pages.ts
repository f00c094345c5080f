const renderPage = (page: string) => `vedozeroz://dist-render/render/pages/${page}/index.html`;
const staticPage = (path: string) => `vedozeroz://static/${path}`;

/** Addresses of the pages that ship with the client; the path is one below the application root. */
export const renderProtocol = {
  launch_new: renderPage('launch'),
  launch: staticPage('qellaunch/index.html'),
  update_new: renderPage('update'),
  update: staticPage('update/index.html'),
  toast: renderPage('toast'),
  dialog: renderPage('dialog'),
  dialogDefault: staticPage('clientUI/ui_dialog_default.html'),
  programError: renderPage('programError'),
  notFound: renderPage('notFound'),
  switchConfig: renderPage('switchConfig'),
  debug: renderPage('debug'),
  actionDebug: renderPage('actionDebug'),
  bvmTest: renderPage('bvmTest'),
  audio: staticPage('assets/test.mp3'),
  unSafe: renderPage('unSafe'),
  beforeClassCocosDemo: renderPage('beforeClassCocosDemo'),
  offlineHome: staticPage('common_resource/new-front-win-client/index.html'),
  offlineRoom: staticPage('common_resource/mix-room-local/room.html'),
  /** These two are folders. */
  commonUI_AI: staticPage('common_resource/common_ui_ai_v1'),
  commonUI_ENHANCED: staticPage('common_resource/COMMON_UI_MIX_ROOM'),
  loading_goClass: staticPage('loading/index.html'),
  loading_goClass_vrell: staticPage('loading/vrell.html'),
} as const;
