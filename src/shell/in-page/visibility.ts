import { forEachDocument } from '../tools/each-document';
import { scriptOf } from '../tools/script-of';

/**
 * The key of messages between frames. True or false tells a frame whether it is visible; null is a frame's question
 * to the one around it.
 */
export const VISIBILITY_KEY = 'velmoraSeen';

/**
 * Runs in every frame and corrects `document.visibilityState`, by which games and films pause when nobody sees them. The
 * engine takes a page for visible as long as its process draws, even in a view that was taken out of its window or in a
 * window that the shell has hidden. The window's page knows better, and frames pass that on.
 */
export const FOLLOW_VISIBILITY = scriptOf(followVisibility, forEachDocument, VISIBILITY_KEY);

function followVisibility(forEach: typeof forEachDocument, key: string): void {
  // Read before the port replaces `window.parent`, which makes a view look like a top-level page.
  const around = window.parent;
  if (around === window) return;
  const state = Object.getOwnPropertyDescriptor(Document.prototype, 'visibilityState')!.get!;
  let isSeen = true;
  const now = (): DocumentVisibilityState => (isSeen ? state.call(document) : 'hidden');

  const define = (names: string[], get: () => unknown) => {
    for (const name of names) Object.defineProperty(Document.prototype, name, { configurable: true, get });
  };
  define(['visibilityState', 'webkitVisibilityState'], now);
  define(['hidden', 'webkitHidden'], () => now() === 'hidden');

  /**
   * The frames that have asked, and so have their document. To reach into a frame before that would start the client's
   * scripts in its first, empty document, and the browser keeps them for the next one. A strong reference would keep the
   * whole page of a frame that has been removed.
   */
  let askers: WeakRef<Window>[] = [];

  // These two listeners run before the page's own.
  const watchEngine = (event: Event) => {
    if (event.isTrusted && !isSeen) event.stopImmediatePropagation();
  };
  const hear = (event: MessageEvent) => {
    const { data, source } = event;
    if (typeof data !== 'object' || !data || !(key in data)) return;
    event.stopImmediatePropagation();
    if (source !== around) {
      // Answers questions only: two pages that answered each other's answers would never end.
      if (data[key] !== null || !source) return;
      askers = askers.filter(one => one.deref()?.closed === false && one.deref() !== source);
      askers.push(new WeakRef(source as Window));
      (source as Window).postMessage({ [key]: isSeen }, '*');
      return;
    }
    const before = now();
    isSeen = data[key] !== false;
    for (const one of askers) one.deref()?.postMessage({ [key]: isSeen }, '*');
    if (now() !== before) document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  };
  addEventListener('visibilitychange', watchEngine, true);
  addEventListener('message', hear, true);
  // `dropMessagesOfOtherViews` knows the frame by this message, even when it has gone.
  forEach(() => around.postMessage({ [key]: null }, '*'));
}
