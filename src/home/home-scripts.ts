/** Scripts and styles that the client adds to the home page. */
import { runtimeConfig } from '../config';

/**
 * Stores the client's version in the page's local storage, and hands the window's native handle to the page's embedded
 * plug-ins, once they had time to start.
 */
export function injectPPApiText(hwnd: number): string {
  const message = JSON.stringify({ method: 'setHwnd', parameters: { hwnd }, callback: 'openImgDir' });
  return `if (window.localStorage) {
  localStorage.setItem('versionName', ${JSON.stringify(runtimeConfig.appVersion)});
  setTimeout(() => {
    for (const plugin of document.querySelectorAll('embed[id]')) plugin.postMessage(${JSON.stringify(message)});
  }, 3000);
}`;
}

/**
 * Has the page report when it goes online or offline. The client then changes between its online and offline home page.
 */
export function injectNetworkText(): string {
  return `for (const state of ['online', 'offline']) {
  window.addEventListener(state, () => DacetClient.invokeMethod(state, state));
}`;
}

/**
 * The window has no frame: the page's header moves it, but not while the window fills the screen. Without `touch-action`
 * the engine sometimes takes a finger's movement for scrolling, and the window stops.
 */
export function injectDragText(isMaximized = false): string {
  return `.win-header, .header-bg, #playerToolTopbar .lesson-name { -webkit-app-region: ${isMaximized ? 'no-drag' : 'drag'}; touch-action: none; }
header .left, .win-header .operate-item, .win-header .left { -webkit-app-region: no-drag; }`;
}

/**
 * Makes a page that is routed by the fragment of its address run its route again. The fragment itself is not changed:
 * the student may have gone to another view since the page was loaded.
 */
export function injectResetHash(): string {
  return `dispatchEvent(new HashChangeEvent('hashchange', { oldURL: location.href, newURL: location.href }));`;
}
