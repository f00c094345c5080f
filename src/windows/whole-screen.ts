import type { Window } from '../shell/types';

/** Maximised or in full screen. Rooms open in one or the other, depending on whether the desktop has a task bar. */
export const fillsScreen = (window: Window): boolean => window.isMaximized() || window.isFullScreen();

/** Switches between the whole screen and the window's own size. Returns whether it fills the screen now. */
export function toggleWholeScreen(window: Window): boolean {
  const shouldFill = !fillsScreen(window);
  if (shouldFill) window.maximize();
  else {
    window.setFullScreen(false);
    window.unmaximize();
  }
  return shouldFill;
}
