export { _isTips_, formatUnCode, loadLocalPage } from './address';
export type { EventCentre } from './before-class-events';
export {
  type BeforeClassBVConfig,
  type BeforeClassBVInfo,
  BVInitBounds,
  BVInstance,
} from './before-class-view';
export { BeforeClassBvManager, beforeClassBvManager } from './before-class-view-manager';
export { bridgeScript } from './bridge-scripts';
export { QELBrowserView } from './browser-view';
export type { BrowserViewOptions, EyeMode } from './browser-view-create';
export { BVM_EVENTS } from './browser-view-extension';
export { type BrowserViewInfo, BrowserViewManager } from './browser-view-manager';
export type { ViewIdentifier } from './browser-view-pool';
export { type DialogOptions, modal } from './dialog';
export { closeMode, hideTintText, openMode, showTintText } from './eye-protection';
export { getOnlineURL, type HomePageList, isLaunchLink, launchQuery, pageListURL } from './home-address';
export {
  BeforeClassWindow,
  connectHomeWindow,
  type HomeNeighbours,
  type WindowGeneration,
} from './home-window';
export { globalBwController, LaunchWindow } from './launch-window';
export { modifyUpdateConfig, setMenu } from './mac';
export type { ToastOptions } from './overlay-bounds';
export type { RoomWindow } from './overlay-hub';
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
export { isCocos, isCode } from './source-kinds';
export { SuperWindow } from './super-window';
export { toast } from './toast';
export {
  BwManager,
  bwManager,
  type NamedWindows,
  olderUpdateFlow,
  type UpdateCheck,
  type UpdateEvent,
  type UpdateWindowController,
  WindowAdapter,
  windowAdapter,
} from './window-adapter';
export { BW_OPTIONS, WindowController } from './window-controller';
export { WindowRegistry } from './window-registry';
