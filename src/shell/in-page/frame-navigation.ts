import { scriptOf } from '../tools/script-of';
import { linkOf, targetOf } from './links';
import { findRootPage } from './root-page';

/**
 * Runs in every frame. In older pages, a menu navigates the frame beside it, and a page the one around it. In the client the
 * engine refuses that: a frame may navigate only itself, the frames in it, and the top window. So the page that contains the
 * other frame does it. Where that is the page of a view or window, `redirectFromTop` leads there.
 */
export const FRAME_NAVIGATION_SCRIPT = scriptOf(navigateFrames, findRootPage, linkOf, targetOf);

function navigateFrames(
  findRoot: typeof findRootPage,
  findLink: typeof linkOf,
  findTarget: typeof targetOf,
): void {
  const { top, parent, open } = window;
  const root = findRoot();
  if (root === window) return;

  /** The pages around this one, the nearest first, up to the first of another site. */
  const findPagesAround = (): Window[] => {
    const pages: Window[] = [];
    try {
      for (let page = parent; page.document; page = page.parent) {
        pages.push(page);
        if (page === root) break;
      }
    } catch {
      // The next page is of another site.
    }
    return pages;
  };
  const findNamedFrames = (page: Window) => [...page.document.querySelectorAll('frame[name], iframe[name]')];

  /** The page that may navigate the target, and its name there. Undefined if this frame may do so itself. */
  const findNavigator = (target: string): [page: Window, name: string] | undefined => {
    if (!target) return undefined;
    const pages = findPagesAround();
    if (/^_parent$/i.test(target)) return parent !== root && pages[0] ? [pages[0], '_self'] : undefined;
    const owner = [window, ...pages].find(page =>
      findNamedFrames(page).some(frame => frame.getAttribute('name') === target),
    );
    return owner && owner !== window ? [owner, target] : undefined;
  };
  window.open = (url, target, ...rest) => {
    const [page, name] = findNavigator(`${target ?? ''}`) ?? [];
    return page ? page.open(url, name, ...rest) : open.call(window, url, target, ...rest);
  };
  const followLink = (event: MouseEvent) => {
    const link = findLink(event);
    if (event.defaultPrevented || !link?.matches('[href]:not([download])')) return;
    const [page, name] = findNavigator(findTarget(link.getAttribute('target'))) ?? [];
    if (!page) return;
    event.preventDefault();
    // Not the property `href`, which is no text for a link in a drawing (SVG).
    page.open(new URL(link.getAttribute('href')!, document.baseURI), name);
  };
  addEventListener('click', followLink);

  /**
   * Whether a script may have meant a frame beside this one, or beside one around it, which the engine refuses in the same
   * words. Pages of another site don't see those frames, and seldom mean them.
   */
  const mayMeanNamedFrame = (pages: Window[]) => {
    const framesOfPages = [window, ...pages].map(page => page.frameElement);
    return pages.flatMap(findNamedFrames).some(frame => !framesOfPages.includes(frame));
  };
  /** The engine's own words. Any other error may repeat a text from outside. */
  const REFUSAL_PATTERN =
    /^[^:]*: The current window does not have permission to navigate the target frame to '(.*)'\.$/s;
  /** Navigates the page around this one, as a script has tried. */
  const navigateAfterRefusal = (error: unknown) => {
    // Not `instanceof`: the error may come from the page around, which has a class of its own. One that has come by a
    // message has no stack.
    const isRefusal =
      Object.prototype.toString.call(error) === '[object DOMException]' && Boolean((error as Error).stack);
    const [, address] = (isRefusal && REFUSAL_PATTERN.exec((error as DOMException).message)) || [];
    const pages = findPagesAround();
    if (address === undefined || mayMeanNamedFrame(pages)) return;
    if (parent === root) top!.location.href = address;
    else pages[0]?.open(address, '_self');
  };
  addEventListener('error', ({ error }) => navigateAfterRefusal(error));
  addEventListener('unhandledrejection', ({ reason }) => navigateAfterRefusal(reason));
}
