export { getOnlineURL, type HomePageList, isLaunchLink, launchQuery, pageListURL } from './home-address';
export { BeforeClassWindow, type WindowGeneration } from './home-window';
export { BwManager, bwManager, type NamedWindows, WindowAdapter, windowAdapter } from './home-windows';
export { connectHomeWindow, type HomeNeighbours } from './neighbours';
export { DRAWING_LIMIT_MS, showsSomething, whenDrawn } from './page-arrival';
export {
  type BeforeClassBVConfig,
  type BeforeClassBVInfo,
  BVInitBounds,
  BVInstance,
} from './views/before-class-view';
export { BeforeClassBvManager, beforeClassBvManager } from './views/before-class-view-manager';
