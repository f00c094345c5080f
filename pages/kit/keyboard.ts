import { type ObjectDirective, onBeforeUnmount } from 'vue';

/** Who came by mouse would take the ring for a mistake in the drawing. It comes with the first key. */
const WITHOUT_RING: FocusOptions & { focusVisible: boolean } = { focusVisible: false };

/** What listens for an element, until it has gone. */
const watches = new WeakMap<HTMLElement, AbortController>();

/**
 * Has the keyboard whenever its page has it and nothing else on the page does. In a dialog it takes the keyboard from
 * what lies behind: there Escape and Tab would do what the student can't see.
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
    // A view may get the keyboard later, and the engine undoes what is chosen while it gets it.
    const watch = new AbortController();
    watches.set(element, watch);
    addEventListener('focus', () => setTimeout(take), { signal: watch.signal });
  },
  /** An overlay's page lives as long as the lesson, and would keep all that it has ever shown. */
  unmounted: element => watches.get(element)?.abort(),
};

/** On the Tab key, keeps the keyboard in a dialog: past its last button lie the pages that it covers. */
export function stayInside(event: KeyboardEvent): void {
  const dialog = event.currentTarget as HTMLElement;
  const stops = [...dialog.querySelectorAll<HTMLElement>('a[href], button, input, select, textarea')];
  const [last, next] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  if (document.activeElement !== last) return;
  event.preventDefault();
  next?.focus();
}

/** The Escape key, wherever the keyboard is in this page. */
export function useEscape(act: () => void): void {
  const press = ({ key }: KeyboardEvent) => key === 'Escape' && act();
  addEventListener('keydown', press);
  onBeforeUnmount(() => removeEventListener('keydown', press));
}
