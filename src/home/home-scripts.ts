/** What the host runs or inserts in the home page; none of it is part of the page. */
import { runtimeConfig } from '../config';

/** Hands the window's native handle to the page's embedded plug-ins, once they had time to start. */
export function injectPPApiText(hwnd: number): string {
  const message = JSON.stringify({ method: 'setHwnd', parameters: { hwnd }, callback: 'openImgDir' });
  return `if (window.localStorage) {
  localStorage.setItem('versionName', ${JSON.stringify(runtimeConfig.appVersion)});
  setTimeout(() => {
    for (const plugin of document.querySelectorAll('embed[id]')) plugin.postMessage(${JSON.stringify(message)});
  }, 3000);
}`;
}

/** The host changes between the online and the offline home page on these two calls. */
export function injectNetworkText(): string {
  return `for (const state of ['online', 'offline']) {
  window.addEventListener(state, () => DacetClient.invokeMethod(state, state));
}`;
}

/** The window has no frame: the page's header moves it, but not while the window fills the screen. */
export function injectDragText(isMaximized = false): string {
  return `.win-header, .header-bg, #playerToolTopbar .lesson-name { -webkit-app-region: ${isMaximized ? 'no-drag' : 'drag'}; }
header .left, .win-header .operate-item, .win-header .left { -webkit-app-region: no-drag; }`;
}

/**
 * Pages that are routed by the fragment run their route again. It stays as it is: the student may have gone to another
 * view since the page told its address.
 */
export function injectResetHash(): string {
  return `dispatchEvent(new HashChangeEvent('hashchange', { oldURL: location.href, newURL: location.href }));`;
}
