export { getOnlineURL, type HomePageList, isLaunchLink, launchQuery, pageListURL } from './home-address';
export {
  BeforeClassWindow,
  connectHomeWindow,
  type HomeNeighbours,
  type WindowGeneration,
} from './home-window';
export { DRAWING_LIMIT_MS, showsSomething, whenDrawn } from './page-arrival';
export {
  type BeforeClassBVConfig,
  type BeforeClassBVInfo,
  BVInitBounds,
  BVInstance,
} from './views/before-class-view';
export { BeforeClassBvManager, beforeClassBvManager } from './views/before-class-view-manager';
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
