import { type ObjectDirective, onBeforeUnmount } from 'vue';

/**
 * Focuses without showing the focus ring, which would look like a drawing error to someone who uses the mouse. The ring
 * appears with the first key.
 */
const WITHOUT_RING: FocusOptions & { focusVisible: boolean } = { focusVisible: false };

/** Ends the `focus` listener of each element that has gone. */
const focusListeners = new WeakMap<HTMLElement, AbortController>();

/**
 * `v-focus`: focuses the element whenever its page has the focus and no other element does. In a dialog it also takes
 * the focus from what lies behind, where Escape and Tab would do things that the student can't see. With the value
 * `false` it does nothing.
 */
export const vFocus: ObjectDirective<HTMLElement, boolean | undefined> = {
  mounted(element, { value: isWanted = true }) {
    if (!isWanted) return;
    const takeFocus = () => {
      const { activeElement, body } = document;
      const dialog = element.closest('[role=dialog]');
      const isFocusFree = dialog ? !dialog.contains(activeElement) : activeElement === body;
      if (isFocusFree) element.focus(element.matches('input, textarea') ? {} : WITHOUT_RING);
    };
    takeFocus();
    // A view may get the focus later. The engine resets the focused element while that happens, hence the `setTimeout`.
    const controller = new AbortController();
    focusListeners.set(element, controller);
    addEventListener('focus', () => setTimeout(takeFocus), { signal: controller.signal });
  },
  /**
   * Removes the listener. An overlay's page lives as long as the lesson, and would otherwise keep every element that it
   * has ever shown.
   */
  unmounted: element => focusListeners.get(element)?.abort(),
};

/**
 * Call it on the Tab key: keeps the focus inside a dialog, so that it doesn't move on to the pages that the dialog
 * covers.
 */
export function keepFocusInside(event: KeyboardEvent): void {
  const dialog = event.currentTarget as HTMLElement;
  const focusable = [...dialog.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea')];
  const [edgeElement, oppositeElement] = event.shiftKey
    ? [focusable[0], focusable.at(-1)]
    : [focusable.at(-1), focusable[0]];
  if (document.activeElement !== edgeElement) return;
  event.preventDefault();
  oppositeElement?.focus();
}

/** Call it on "focusout": whether the focus has left the element that listens, and not only moved inside it. */
export const hasFocusLeft = ({ currentTarget, relatedTarget }: FocusEvent): boolean =>
  !(currentTarget as Element).contains(relatedTarget as Element | null);

/** Listens for the Escape key, wherever the focus is in this page. */
export function useEscape(onEscape: () => void): void {
  const onKeyDown = ({ key }: KeyboardEvent) => key === 'Escape' && onEscape();
  addEventListener('keydown', onKeyDown);
  onBeforeUnmount(() => removeEventListener('keydown', onKeyDown));
}
