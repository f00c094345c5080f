import type { Directive } from 'vue';

type Action = (...values: unknown[]) => void;
/**
 * A function, or a list of a function and its arguments, in which "$el" and "$event" stand for the element and the
 * event.
 */
type TapValue = Action | [Action, ...unknown[]] | undefined;

/** A touch that moves further, in pixels, is a swipe; one that lasts longer is a long press. */
const MAX_MOVEMENT = 20;
const MAX_TOUCH_MS = 300;
/** Browsers may send a click up to this long after a touch. */
const CLICK_DELAY_MS = 500;

/** The values of the directive, by the elements that are in the page. */
const bindings = new WeakMap<HTMLElement, TapValue>();

/** `v-tap`: a click, or a touch that is neither a swipe nor a long press. */
export function createTap(): Directive<HTMLElement, TapValue, 'stop' | 'prevent'> {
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
      const listen = (name: string, handler: (event: Event) => void) => {
        element.addEventListener(name, event => {
          if (!bindings.has(element)) return;
          if (modifiers.stop) event.stopPropagation();
          if (modifiers.prevent) event.preventDefault();
          handler(event);
        });
      };
      const runAction = (event: Event) =>
        runTap(element, bindings.get(element), event, Boolean(modifiers.prevent));
      listen('click', event => {
        if (Date.now() - touchedAt > CLICK_DELAY_MS) runAction(event);
      });
      let start = { x: 0, y: 0, time: 0 };
      listen('touchstart', event => {
        start = readTouch(event as TouchEvent);
      });
      listen('touchend', event => {
        const end = readTouch(event as TouchEvent);
        const distance = Math.abs(end.x - start.x) + Math.abs(end.y - start.y);
        if (end.time - start.time >= MAX_TOUCH_MS || distance >= MAX_MOVEMENT) return;
        event.preventDefault();
        runAction(event);
      });
    },
    updated: (element, { value }) => void bindings.set(element, value),
    unmounted: element => void bindings.delete(element),
  };
}

function readTouch({ changedTouches }: TouchEvent) {
  const { clientX: x = 0, clientY: y = 0 } = changedTouches[0] ?? {};
  return { x, y, time: Date.now() };
}

function runTap(element: HTMLElement, value: TapValue, event: Event, isPrevented: boolean): void {
  const { href } = element as HTMLAnchorElement;
  if (typeof value === 'function') value();
  else if (Array.isArray(value)) {
    const [action, ...values] = value;
    action(
      ...values.map(argument => (argument === '$el' ? element : argument === '$event' ? event : argument)),
    );
  } else if (!value && href && !isPrevented) location.href = href;
  else console.warn('v-tap has nothing to do', value, element);
}
