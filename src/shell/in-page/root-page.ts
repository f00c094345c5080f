/**
 * Runs in a frame: the page of the view or window in which the frame lies, or the frame's own window if it is that page.
 * Only the first script of a document can ask, because the port changes `parent`.
 */
export function findRootPage(): Window {
  let page: Window = window;
  while (page.parent !== page && page.parent !== window.top) page = page.parent;
  return page;
}
