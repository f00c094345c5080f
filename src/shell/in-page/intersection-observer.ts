import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/**
 * Runs in every frame, for the page of a view or window. Lists and galleries load their next part when an
 * `IntersectionObserver` with a margin says that it is near. By default the browser looks from the host page, and there no
 * margin reaches beyond the page's own frame.
 */
export const INTERSECTION_OBSERVER_SCRIPT = scriptOf(observeAhead, findRootPage);

function observeAhead(findRoot: typeof findRootPage): void {
  if (findRoot() !== window) return;
  window.IntersectionObserver = class extends IntersectionObserver {
    constructor(
      listener: IntersectionObserverCallback,
      options?: IntersectionObserverInit & { scrollMargin?: string },
    ) {
      // Many libraries always give "0px". Without a margin the default is right, also for elements in nested frames, which
      // the document can't look at.
      const hasMargin = /[1-9]/.test(`${options?.rootMargin} ${options?.scrollMargin}`);
      super(listener, { ...options, root: options?.root ?? (hasMargin ? document : null) });
    }
  };
}
