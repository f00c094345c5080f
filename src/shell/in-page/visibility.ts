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
export const VISIBILITY_SCRIPT = scriptOf(followVisibility, forEachDocument, VISIBILITY_KEY);

function followVisibility(onDocument: typeof forEachDocument, key: string): void {
  // Read before the port replaces `window.parent`, which makes a view look like a top-level page.
  const realParent = window.parent;
  if (realParent === window) return;
  const readState = Object.getOwnPropertyDescriptor(Document.prototype, 'visibilityState')!.get!;
  let isSeen = true;
  const readVisibility = (): DocumentVisibilityState => (isSeen ? readState.call(document) : 'hidden');

  const defineGetter = (names: string[], get: () => unknown) => {
    for (const name of names) Object.defineProperty(Document.prototype, name, { configurable: true, get });
  };
  defineGetter(['visibilityState', 'webkitVisibilityState'], readVisibility);
  defineGetter(['hidden', 'webkitHidden'], () => readVisibility() === 'hidden');

  /**
   * The frames that have asked, and so have their document. To reach into a frame before that would start the client's
   * scripts in its first, empty document, and the browser keeps them for the next one. A strong reference would keep the
   * whole page of a frame that has been removed.
   */
  let childFrames: WeakRef<Window>[] = [];

  // These two listeners run before the page's own.
  const dropWrongEvent = (event: Event) => {
    if (event.isTrusted && !isSeen) event.stopImmediatePropagation();
  };
  const onMessage = (event: MessageEvent) => {
    const { data, source } = event;
    if (typeof data !== 'object' || !data || !(key in data)) return;
    event.stopImmediatePropagation();
    if (source !== realParent) {
      // Answers questions only: two pages that answered each other's answers would never end.
      if (data[key] !== null || !source) return;
      childFrames = childFrames.filter(frame => frame.deref()?.closed === false && frame.deref() !== source);
      childFrames.push(new WeakRef(source as Window));
      (source as Window).postMessage({ [key]: isSeen }, '*');
      return;
    }
    const previousVisibility = readVisibility();
    isSeen = data[key] !== false;
    for (const frame of childFrames) frame.deref()?.postMessage({ [key]: isSeen }, '*');
    if (readVisibility() !== previousVisibility)
      document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  };
  addEventListener('visibilitychange', dropWrongEvent, true);
  addEventListener('message', onMessage, true);
  // `dropMessagesOfOtherViews` knows the frame by this message, even when it has gone.
  onDocument(() => realParent.postMessage({ [key]: null }, '*'));
}
