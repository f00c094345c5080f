/** The client's host objects, found in the same way by a page and by a frame within it, and the views of a window. */
export { BridgeBrowserView, BridgeBrowserViewState } from './browser-view';
export { createJSBridage, type HostV1, type HostV2, type JSBridageObject } from './host-objects';
export { JSBridage } from './js-bridage';
