import { inBackground } from '../../base/log/background';
import { NORMAL_SIZE } from '../../config';
import { injectDragText } from '../../home/home-scripts';
import type { Page, Window } from '../../shell/types';
import { toggleWholeScreen } from '../../windows/whole-screen';

/** Returns whether the window fills the screen now. */
export function toggleMaximized(window: Window): boolean {
  window.setResizable(true);
  window.setMaximumSize(0, 0);
  const isMaximized = toggleWholeScreen(window);
  if (!isMaximized) {
    window.setSize(NORMAL_SIZE.width, NORMAL_SIZE.height);
    window.center();
  }
  window.setMovable(!isMaximized);
  window.setResizable(false);
  inBackground('title bar', window.page.insertCSS(injectDragText(isMaximized)));
  return isMaximized;
}

/** A missing or zero side takes the default. */
export function readSize(
  record: Record<string, unknown>,
  defaults: { width: number; height: number },
): [width: number, height: number] {
  return [Number(record.width) || defaults.width, Number(record.height) || defaults.height];
}

/** Leaves an error page: goes back if that is possible, otherwise closes the window. A view never closes its window. */
export function goBackOrClose(page: Page, window: Window): void {
  const errorPage = page.kind === 'view' ? page : window.page;
  if (errorPage.canGoBack()) errorPage.goBack();
  else if (errorPage === window.page) window.close();
}
