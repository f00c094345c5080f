import { inBackground } from '../../base/log/background';
import { appState, STATE } from '../../base/store/state-hub';
import { isMac } from '../../base/tools/environment';
import { bandwidth } from '../../downloads/bandwidth';
import { home } from '../../home/home-entry';
import { windowAdapter } from '../../home/window-adapter';
import { performanceInstance } from '../../monitoring/reports/reports';
import { localLoadManager } from '../../network';
import type { Window } from '../../shell/types';
import { DRAWING_LIMIT_MS, whenDrawn } from '../../windows/page-content';
import { activeRoom } from './active-room';
import { displayAwake } from './display-awake';

/** How long to wait on macOS, where a window leaves full screen with an animation. */
const FULL_SCREEN_EXIT_MS = 1000;

function hideHome(): void {
  windowAdapter.home.isReplaced = true;
  const window = windowAdapter.beforeClassMainWindow();
  window?.hide();
  window?.setSkipTaskbar(true);
}

/** The home page stays until the student sees the room in its place. */
export function replaceHome(room: Window): void {
  const replace = async () => {
    await room.whenShown();
    await whenDrawn(room.page, DRAWING_LIMIT_MS);
    if (!activeRoom.hasLeft(room)) hideHome();
  };
  inBackground('room in place of the home page', replace());
}

/** Shows the home page after a class, and ends what runs only during a class. */
export function showHome(): void {
  if (activeRoom.current) activeRoom.current.isLeft = true;
  displayAwake.stop();
  performanceInstance.closeDetection();
  localLoadManager._start();
  bandwidth.release();
  windowAdapter.home.isReplaced = false;
  const window = windowAdapter.beforeClassMainWindow();
  if (!window || window.isDestroyed) return;
  // A room that is left before it has replaced the home window leaves that visible, so no `show` event follows.
  if (window.isVisible()) home.page?.catchUp();
  // While an update is offered its window stands in place of the home page.
  if (appState.getState(STATE.APP.IS_OPEN_UPDATE_WINDOW) !== 1) window.show();
  window.setSkipTaskbar(false);
  if (isMac) setTimeout(() => window.setFullScreen(false), FULL_SCREEN_EXIT_MS);
}
