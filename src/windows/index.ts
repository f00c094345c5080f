export { _isTips_, classifyAddress, formatUnCode, localPath } from './address';
export { bridgeScript } from './bridge-scripts';
export { getOnlineURL, type HomePageList, isLaunchLink, launchQuery, pageListURL } from './home-address';
export {
  BeforeClassWindow,
  connectHomeWindow,
  type HomeNeighbours,
  type WindowGeneration,
} from './home-window';
export { globalBwController, LaunchWindow } from './launch-window';
export {
  BW_WEB_PREFERENCE_OPTIONS,
  baseSafeConfig,
  nobookConfig,
  type PageSettings,
  roomConfig,
  superWindowConfig,
  webPreferencesConf,
} from './page-settings';
export { SuperWindow } from './super-window';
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
