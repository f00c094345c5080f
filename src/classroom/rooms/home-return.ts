import { isMac } from '../../base/tools/environment';
import { windowAdapter } from '../../home';
import { performanceInstance } from '../../monitoring/reports/reports';
import { displayAwake } from './display-awake';

/** Leaving full screen is an animation on macOS (ms). */
const FULL_SCREEN_ENDS = 1000;

export function hideHome(): void {
  const home = windowAdapter.beforeClassMainWindow();
  home?.hide();
  home?.setSkipTaskbar(true);
}

/** The student is back from class: his home page is in front, and what goes on during a class ends. */
export function showHome(): void {
  displayAwake.stop();
  performanceInstance.closeDetection();
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || home.isDestroyed) return;
  home.show();
  home.setSkipTaskbar(false);
  if (isMac) setTimeout(() => home.setFullScreen(false), FULL_SCREEN_ENDS);
}
