export type { WindowGeneration } from './home-window';
export { bwManager, windowAdapter } from './home-windows';
export { connectHomeWindow } from './neighbours';
export { DRAWING_LIMIT_MS, showsSomething, whenDrawn } from './page-arrival';
export { BVInitBounds } from './views/before-class-view';
export { beforeClassBvManager } from './views/before-class-view-manager';
