/** The client's host objects for pages that don't want to know where they find them, and the views of a window. */
export { BridgeBrowserView, BridgeBrowserViewState } from './browser-view';
export { createJSBridage, type HostV1, type HostV2, type JSBridageObject } from './host-objects';
export { JSBridage } from './js-bridage';
