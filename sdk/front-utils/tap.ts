import type { Directive } from 'vue';

type Action = (...values: unknown[]) => void;
/**
 * A function, or a list of a function and its arguments, in which "$el" and "$event" stand for the element and the
 * event.
 */
type Bound = Action | [Action, ...unknown[]] | undefined;

/** Limits of a tap: how far the finger may move (pixels), and how long it may rest (milliseconds). */
const MOST_MOVED = 20;
const LONGEST = 300;
/** Browsers may send a click up to this long after a touch (milliseconds). */
const CLICK_DELAY = 500;

/** The values of the directive, by the elements that are in the page. */
const bindings = new WeakMap<HTMLElement, Bound>();

/** `v-tap`: a click, or a touch that is neither a swipe nor a long press. */
export function createTap(): Directive<HTMLElement, Bound, 'stop' | 'prevent'> {
  let touchedAt = 0;
  const noteTouch = () => {
    touchedAt = Date.now();
  };
  // For the whole page: after a touch that removes an element, the click reaches the one below. Servers have no
  // `addEventListener`.
  globalThis.addEventListener?.('touchend', noteTouch, true);
  return {
    mounted(element, { value, modifiers }) {
      bindings.set(element, value);
      const listen = (name: string, hear: (event: Event) => void) => {
        element.addEventListener(name, event => {
          if (!bindings.has(element)) return;
          if (modifiers.stop) event.stopPropagation();
          if (modifiers.prevent) event.preventDefault();
          hear(event);
        });
      };
      const act = (event: Event) => run(element, bindings.get(element), event, Boolean(modifiers.prevent));
      listen('click', event => {
        if (Date.now() - touchedAt > CLICK_DELAY) act(event);
      });
      let start = { x: 0, y: 0, at: 0 };
      listen('touchstart', event => {
        start = placeOf(event as TouchEvent);
      });
      listen('touchend', event => {
        const end = placeOf(event as TouchEvent);
        const moved = Math.abs(end.x - start.x) + Math.abs(end.y - start.y);
        if (end.at - start.at >= LONGEST || moved >= MOST_MOVED) return;
        event.preventDefault();
        act(event);
      });
    },
    updated: (element, { value }) => void bindings.set(element, value),
    unmounted: element => void bindings.delete(element),
  };
}

function placeOf({ changedTouches }: TouchEvent) {
  const { clientX: x = 0, clientY: y = 0 } = changedTouches[0] ?? {};
  return { x, y, at: Date.now() };
}

function run(element: HTMLElement, value: Bound, event: Event, isPrevented: boolean): void {
  const { href } = element as HTMLAnchorElement;
  if (typeof value === 'function') value();
  else if (Array.isArray(value)) {
    const [action, ...values] = value;
    action(...values.map(one => (one === '$el' ? element : one === '$event' ? event : one)));
  } else if (!value && href && !isPrevented) location.href = href;
  else console.warn('v-tap has nothing to do', value, element);
}
