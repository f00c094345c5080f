/** What the home window's bridge scripts do for their page beside the host object. */
import type { PagePort } from '../../shell/page';
import type { StorageEntry, snapshotQuestion } from '../../vocabulary/contracts/first-generation';
import { OFFLINE_LOCALSTORAGE_CACHED_KEYS } from '../../vocabulary/stored-keys';
import type { TypedPort } from './typed-port';

type Invoke = (method: string, ...args: unknown[]) => void;

const ERROR_PAGE_ADDRESS = 'chrome-error://chromewebdata/';
const OFFLINE_HOME_PATH = 'new-front-win-client/';
const USER_RECORD_KEY = 'win_student_userInfo';
const GARBAGE_COLLECTION_INTERVAL_MS = 2 * 60 * 1000;

/**
 * Reports to the client that this page is an error page of the engine or the server, so that the client can show a
 * friendlier one. In the window's own page the error page is hidden until the client's page has come.
 */
export function reportFailedLoad(
  invoke: Invoke,
  { pageId, windowId }: Pick<PagePort, 'pageId' | 'windowId'>,
): void {
  const isRefused = readDocumentStatus() >= 400;
  if (location.href !== ERROR_PAGE_ADDRESS && !isRefused) return;
  if (pageId === windowId) {
    const hidingStyle = new CSSStyleSheet();
    hidingStyle.replaceSync('html { display: none !important; }');
    document.adoptedStyleSheets.push(hidingStyle);
  }
  const report = () => invoke('AppLoadFail', {});
  if (isRefused) report();
  else addEventListener('DOMContentLoaded', report);
}

/** The status of the page's own document. */
function readDocumentStatus(): number {
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return navigation?.responseStatus ?? 0;
}

export function readLocalStorage(): StorageEntry[] {
  return Object.keys(localStorage).map(key => ({ key, val: localStorage.getItem(key) ?? '' }));
}

/** The offline home page starts with what the online one had stored, the signed-in student among it. */
export function restoreOfflineStorage(port: Pick<TypedPort<typeof snapshotQuestion>, 'requestSync'>): void {
  if (!location.pathname.endsWith(`/${OFFLINE_HOME_PATH}index.html`) || location.search || location.hash)
    return;
  try {
    const entries = port.requestSync('offline-snapshot');
    if (entries) for (const key of OFFLINE_LOCALSTORAGE_CACHED_KEYS) localStorage.removeItem(key);
    for (const { key, val } of entries ?? []) {
      localStorage.setItem(key, key === USER_RECORD_KEY ? withLocalAvatar(val) : val);
    }
  } catch (error) {
    console.error('离线注入数据异常', error);
  }
}

/** Makes the avatar's address a relative path, because the online home page's pictures also lie beside the offline one. */
function withLocalAvatar(userText: string): string {
  try {
    const user = JSON.parse(userText);
    user.avatar = user.avatar.split(OFFLINE_HOME_PATH)[1];
    return JSON.stringify(user);
  } catch {
    return userText;
  }
}

export function collectGarbageRegularly(): void {
  const { gc } = globalThis as { gc?: () => void };
  if (gc) setInterval(gc, GARBAGE_COLLECTION_INTERVAL_MS);
}

/** The globals of a frame that a page and its frames have in common. */
export interface CommonGlobals {
  parent: unknown;
  navigator: unknown;
  console: unknown;
  /** The page's own console, for the frames within it. */
  _console?: unknown;
}

/** Frames within the page write to its console and see its `navigator`, with whatever the page has added to it. */
export function shareWithFrames(scope: CommonGlobals, isRootFrame: boolean): void {
  if (isRootFrame) {
    scope._console = scope.console;
    return;
  }
  try {
    const parent = scope.parent as CommonGlobals;
    if (parent._console) scope._console = scope.console = parent._console;
    Object.defineProperty(scope, 'navigator', {
      get: () => parent.navigator,
      enumerable: true,
      configurable: true,
    });
  } catch {
    // A frame of another site keeps its own.
  }
}
