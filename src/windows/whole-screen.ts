import type { Window } from '../shell/types';

/** Maximised or in full screen: rooms open in one or the other, as the desktop has a task bar or not. */
export const fillsScreen = (window: Window): boolean => window.isMaximized() || window.isFullScreen();

/** Switches between the whole screen and the window's own size. Answers whether it fills the screen now. */
export function toggleWholeScreen(window: Window): boolean {
  const fills = !fillsScreen(window);
  if (fills) window.maximize();
  else {
    window.setFullScreen(false);
    window.unmaximize();
  }
  return fills;
}
