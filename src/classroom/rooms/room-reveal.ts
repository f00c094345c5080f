import { EV2AppInitLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import type { Room } from './active-room';
import { roomSplash, SPLASH_AFTER_MS } from './launch-splash';
import type { MainWindow } from './main-window';
import { followPage } from './room-page';
import { showRoomWindow } from './room-window';

/** How long the next room waits for the background colour of the last one, whose page may be busy. */
const BACKGROUND_LIMIT_MS = 200;
/** How long a student who goes from one room to the next may see an empty window. Then the splash covers it. */
const NEXT_ROOM_SPLASH_AFTER_MS = 2500;

/**
 * Calls `show` when the room's page is there. If that takes long, calls `cover` first, to show that the room is coming.
 */
export function showWhenPageReady(window: Window, { cover, show }: { cover(): void; show(): void }): void {
  // A window that covers the last room is in sight already; `showNextRoom` covers it later.
  if (!window.isVisible()) coverLater(window, cover);
  window.page.once('dom-ready', show);
}

function coverLater(window: Window, cover: () => void, afterMs = SPLASH_AFTER_MS): void {
  const timer = setTimeout(cover, afterMs);
  for (const event of ['dom-ready', 'destroyed'] as const) window.page.once(event, () => clearTimeout(timer));
}

/** Brings a room into sight with its page, and offers a way out of one that doesn't come or hangs. */
export function revealRoom(mainWindow: MainWindow, window: Window, url: string): void {
  const show = () => {
    showRoomWindow(window);
    roomSplash.destroy();
    logArrival();
  };
  showWhenPageReady(window, { cover: () => coverUntilThere(window), show });
  followPage({ window, load: () => mainWindow.loadURL(url) });
  mainWindow.onRoomView = page => followPage({ window, page });
}

/** Shows that a room is on its way. */
function coverUntilThere(window: Window): void {
  roomSplash.launch({ remoteWin: window });
  showRoomWindow(window);
}

const READ_BACKGROUND_SCRIPT = `(() => {
  for (let element = document.elementFromPoint(innerWidth / 2, 1); element; element = element.parentElement) {
    const { backgroundColor } = getComputedStyle(element);
    if (backgroundColor.startsWith('rgb(')) return backgroundColor;
  }
})()`;

/** The colour that lies behind all that a page shows. */
export const backgroundOf = (page: Page): Promise<string | undefined> =>
  page.executeJavaScript<string | undefined>(READ_BACKGROUND_SCRIPT).catch(() => undefined);

/**
 * Shows the next room's window over the room that is being left, with the same background colour: between two dark
 * rooms anything bright would flash. So would the splash, which is therefore shown only when the service is slow.
 */
export async function showNextRoom({ getPage }: Room, nextWindow: Window): Promise<void> {
  const color = await within(backgroundOf(getPage()), BACKGROUND_LIMIT_MS);
  if (nextWindow.isDestroyed) return;
  if (color) nextWindow.setBackgroundColor(color);
  showRoomWindow(nextWindow);
  coverLater(nextWindow, () => coverUntilThere(nextWindow), NEXT_ROOM_SPLASH_AFTER_MS);
}

function logArrival(): void {
  const now = Date.now();
  const requestedAt = appState.getState(STATE.PERFORMANCE.GO_CLASS_START) || now;
  EV2AppInitLog.info('融合 - 进教室流程： bw 展示', now);
  EV2AppInitLog.info('融合 - 进教室流程： 进教室action - bw 展示', (now - requestedAt) / 1000);
}
