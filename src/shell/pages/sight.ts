/** In a message: true or false from whoever is around a frame, null from a frame that asks him. */
export const SEEN = 'velmoraSeen';

/**
 * Runs in every frame. The engine takes a page for visible as long as its process draws, also in a view that was taken out
 * of its window and in a window that the shell has hidden: the window's page knows better, and frames pass it on.
 */
export const FOLLOW_SIGHT = `{ const __name = f => f; (${followSight})('${SEEN}'); }`;

function followSight(key: string): void {
  // Read now: the port makes a view's page its own parent.
  const around = window.parent;
  if (around === window) return;
  const state = Object.getOwnPropertyDescriptor(Document.prototype, 'visibilityState')!.get!;
  let isSeen = true;
  const now = (): DocumentVisibilityState => (isSeen ? state.call(document) : 'hidden');
  let told = now();
  const hasChanged = () => {
    const before = told;
    told = now();
    return told !== before;
  };

  const define = (names: string[], get: () => unknown) => {
    for (const name of names) Object.defineProperty(Document.prototype, name, { configurable: true, get });
  };
  define(['visibilityState', 'webkitVisibilityState'], now);
  define(['hidden', 'webkitHidden'], () => now() === 'hidden');

  // Both come before the page's own listeners.
  const watchEngine = (event: Event) => {
    if (event.isTrusted && !hasChanged()) event.stopImmediatePropagation();
  };
  const hear = (event: MessageEvent) => {
    const { data, source } = event;
    if (typeof data !== 'object' || !data || !(key in data)) return;
    event.stopImmediatePropagation();
    if (source !== around) {
      // Only a question: two pages that answered each other's answers would never end.
      if (data[key] === null) (source as Window | null)?.postMessage({ [key]: isSeen }, '*');
      return;
    }
    isSeen = data[key] !== false;
    for (let at = 0; at < window.length; at++) window[at]!.postMessage({ [key]: isSeen }, '*');
    if (hasChanged()) document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  };
  addEventListener('visibilitychange', watchEngine, true);
  addEventListener('message', hear, true);
  around.postMessage({ [key]: null }, '*');
}
