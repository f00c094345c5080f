import type { Directive } from 'vue';
import type { deviceOf } from './device';

type Action = (...values: unknown[]) => void;
/**
 * A function, or a list of a function and its arguments, in which "$el" and "$event" stand for the element and the
 * event.
 */
type Bound = Action | [Action, ...unknown[]] | undefined;

/** Limits of a tap: how far the finger may move (pixels), and how long it may rest (milliseconds). */
const MOST_MOVED = 20;
const LONGEST = 300;

/** The elements with the directive that are in the page. */
const inPage = new WeakSet<HTMLElement>();

/** `v-tap`: a touch that is neither a swipe nor a long press; on computers without touch a click. */
export function createTap({
  isTouch,
  isPC,
}: ReturnType<typeof deviceOf>): Directive<HTMLElement, Bound, 'stop' | 'prevent'> {
  return {
    mounted(element, { value, modifiers }) {
      inPage.add(element);
      const listen = (name: string, hear: (event: Event) => void) => {
        element.addEventListener(name, event => {
          if (!inPage.has(element)) return;
          if (modifiers.stop) event.stopPropagation();
          if (modifiers.prevent) event.preventDefault();
          hear(event);
        });
      };
      const act = (event: Event) => run(element, value, event, Boolean(modifiers.prevent));
      if (isPC && !isTouch) return listen('click', act);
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
    unmounted: element => void inPage.delete(element),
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
