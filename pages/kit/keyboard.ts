import { type ObjectDirective, onBeforeUnmount } from 'vue';

/**
 * Focuses without showing the focus ring, which would look like a drawing error to someone who uses the mouse. The ring
 * appears with the first key.
 */
const WITHOUT_RING: FocusOptions & { focusVisible: boolean } = { focusVisible: false };

/** Ends the `focus` listener of each element that has gone. */
const watches = new WeakMap<HTMLElement, AbortController>();

/**
 * `v-focus`: focuses the element whenever its page has the focus and no other element does. In a dialog it also takes
 * the focus from what lies behind, where Escape and Tab would do things that the student can't see.
 */
export const vFocus: ObjectDirective<HTMLElement> = {
  mounted(element) {
    const take = () => {
      const { activeElement, body } = document;
      const dialog = element.closest('[role=dialog]');
      const isFree = dialog ? !dialog.contains(activeElement) : activeElement === body;
      if (isFree) element.focus(element.matches('input, textarea') ? {} : WITHOUT_RING);
    };
    take();
    // A view may get the focus later. The engine resets the focused element while that happens, hence the `setTimeout`.
    const watch = new AbortController();
    watches.set(element, watch);
    addEventListener('focus', () => setTimeout(take), { signal: watch.signal });
  },
  /**
   * Removes the listener. An overlay's page lives as long as the lesson, and would otherwise keep every element that it
   * has ever shown.
   */
  unmounted: element => watches.get(element)?.abort(),
};

/**
 * Call it on the Tab key: keeps the focus inside a dialog, so that it doesn't move on to the pages that the dialog
 * covers.
 */
export function stayInside(event: KeyboardEvent): void {
  const dialog = event.currentTarget as HTMLElement;
  const stops = [...dialog.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea')];
  const [last, next] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== last) return;
  event.preventDefault();
  next?.focus();
}

/** Call it on "focusout": whether the focus has left the element that listens, and not only moved inside it. */
export const hasLeft = ({ currentTarget, relatedTarget }: FocusEvent): boolean =>
  !(currentTarget as Element).contains(relatedTarget as Element | null);

/** Calls `act` on the Escape key, wherever the focus is in this page. */
export function useEscape(act: () => void): void {
  const press = ({ key }: KeyboardEvent) => key === 'Escape' && act();
  addEventListener('keydown', press);
  onBeforeUnmount(() => removeEventListener('keydown', press));
}
