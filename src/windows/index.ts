export { _isTips_, formatUnCode, loadLocalPage } from './address';
export { bridgeScript } from './bridge-scripts';
export { closeMode, hideTintText, openMode, showTintText } from './eye-protection';
export { globalBwController, LaunchWindow } from './launch-window';
export { setMenu } from './mac';
export { modal } from './overlays/dialog';
export type { RoomWindow } from './overlays/overlay-hub';
export { toast } from './overlays/toast';
export { type CaptureOptions, getScreenShot, SaveImg, sanitizeFileName } from './page-capture';
export {
  BW_WEB_PREFERENCE_OPTIONS,
  baseSafeConfig,
  nobookConfig,
  type PageSettings,
  roomConfig,
  superWindowConfig,
  webPreferencesConf,
} from './page-settings';
export { QELBrowserView } from './room/browser-view';
export type { BrowserViewOptions, EyeMode } from './room/browser-view-create';
export { BVM_EVENTS } from './room/browser-view-extension';
export { BrowserViewManager } from './room/browser-view-manager';
export { SuperWindow } from './super-window';
export { BW_OPTIONS, WindowController } from './window-controller';
export { WindowRegistry } from './window-registry';
