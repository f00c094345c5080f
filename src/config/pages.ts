const toPageAddress = (pageName: string) => `vedozeroz://dist-render/render/pages/${pageName}/index.html`;
const toStaticAddress = (path: string) => `vedozeroz://static/${path}`;

/** Addresses of the pages that ship with the client; the path is one below the application root. */
export const renderProtocol = {
  launch_new: toPageAddress('launch'),
  launch: toStaticAddress('qellaunch/index.html'),
  update_new: toPageAddress('update'),
  update: toStaticAddress('update/index.html'),
  toast: toPageAddress('toast'),
  dialog: toPageAddress('dialog'),
  dialogDefault: toStaticAddress('clientUI/ui_dialog_default.html'),
  programError: toPageAddress('programError'),
  notFound: toPageAddress('notFound'),
  switchConfig: toPageAddress('switchConfig'),
  debug: toPageAddress('debug'),
  actionDebug: toPageAddress('actionDebug'),
  bvmTest: toPageAddress('bvmTest'),
  audio: toStaticAddress('assets/test.mp3'),
  unSafe: toPageAddress('unSafe'),
  beforeClassCocosDemo: toPageAddress('beforeClassCocosDemo'),
  offlineHome: toStaticAddress('common_resource/new-front-win-client/index.html'),
  offlineRoom: toStaticAddress('common_resource/mix-room-local/room.html'),
  /** These two are folders. */
  commonUI_AI: toStaticAddress('common_resource/common_ui_ai_v1'),
  commonUI_ENHANCED: toStaticAddress('common_resource/COMMON_UI_MIX_ROOM'),
  loading_goClass: toStaticAddress('loading/index.html'),
  loading_goClass_vrell: toStaticAddress('loading/vrell.html'),
} as const;
