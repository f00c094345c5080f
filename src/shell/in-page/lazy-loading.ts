import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/**
 * Runs in every frame. In a frame of another site than the page around it, the browser doesn't notice that somebody scrolls
 * a picture with `loading="lazy"` into sight. Its own observer has a margin around scroll areas and no root, which fails there.
 * One whose root is the frame's document works.
 */
export const LAZY_LOADING_SCRIPT = scriptOf(loadWhenNear, findRootPage);

function loadWhenNear(findRoot: typeof findRootPage): void {
  // Taken before frameworks replace them, which would do work of their own after each call.
  const { IntersectionObserver, MutationObserver } = window;
  // As far ahead as the browser itself begins outside frames.
  const margin = { scrollMargin: '1250px 625px' };
  let watchedDocument: Document | null = null;
  const watchDocument = () => {
    if (watchedDocument === document) return;
    watchedDocument = document;
    const observer = new IntersectionObserver(
      entries => {
        for (const { isIntersecting, target } of entries) {
          if (!isIntersecting) continue;
          observer.unobserve(target);
          // Not "lazy" again: lists use the element for their next picture.
          (target as HTMLImageElement).loading = 'eager';
        }
      },
      { root: document, ...margin },
    );
    const observeLazyElements = () => {
      const lazyElements = document.querySelectorAll(':is(img, iframe)[loading=lazy]');
      for (const element of lazyElements) observer.observe(element);
    };
    observeLazyElements();
    const changes = { childList: true, subtree: true, attributeFilter: ['loading'] };
    new MutationObserver(observeLazyElements).observe(document, changes);
  };
  // Until somebody scrolls, the browser notices everything itself.
  addEventListener('scroll', watchDocument, { capture: true, passive: true });
  // But not in a frame as high as its page, where only the page around scrolls.
  if (findRoot() !== window) addEventListener('load', watchDocument, true);
}
