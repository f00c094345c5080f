import { inBackground } from '../../base/log/background';
import { appState, STATE } from '../../base/store/state-hub';
import { isMac } from '../../base/tools/environment';
import { catchUp } from '../../home/home-page';
import { windowAdapter } from '../../home/home-windows';
import { DRAWING_LIMIT_MS, whenDrawn } from '../../home/page-arrival';
import { performanceInstance } from '../../monitoring/reports/reports';
import { localLoadManager } from '../../network';
import type { Window } from '../../shell/types';
import { displayAwake } from './display-awake';
import { openRoom } from './open-room';

/** Milliseconds to wait on macOS, where a window leaves full screen with an animation. */
const FULL_SCREEN_ENDS = 1000;

function hideHome(): void {
  windowAdapter.home.isReplaced = true;
  const home = windowAdapter.beforeClassMainWindow();
  home?.hide();
  home?.setSkipTaskbar(true);
}

/** The home page stays until the student sees the room in its place. */
export function replaceHome(room: Window): void {
  const replace = async () => {
    await room.whenShown();
    await whenDrawn(room.page, DRAWING_LIMIT_MS);
    if (!openRoom.hasLeft(room)) hideHome();
  };
  inBackground('room in place of the home page', replace());
}

/** The student is back from class: his home page is in front, and what goes on during a class ends. */
export function showHome(): void {
  if (openRoom.current) openRoom.current.isLeft = true;
  displayAwake.stop();
  performanceInstance.closeDetection();
  localLoadManager._start();
  windowAdapter.home.isReplaced = false;
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || home.isDestroyed) return;
  // A room that is left before it has replaced the home window leaves that visible, so no `show` event follows.
  if (home.isVisible()) catchUp(home.page);
  // While an update is offered its window stands in place of the home page.
  if (appState.getState(STATE.APP.IS_OPEN_UPDATE_WINDOW) !== 1) home.show();
  home.setSkipTaskbar(false);
  if (isMac) setTimeout(() => home.setFullScreen(false), FULL_SCREEN_ENDS);
}
