/** Children click twice: an action runs once until the clicks have paused. */
import type { ObjectDirective } from 'vue';

const QUIET = 500;

interface Debounced<Values extends unknown[]> {
  (...values: Values): void;
  cancel(): void;
}

/** `immediate`: the first call acts, else the last one does, after the pause. */
export function debounce<Values extends unknown[]>(
  action: (...values: Values) => unknown,
  quiet = QUIET,
  immediate = true,
): Debounced<Values> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const call = (...values: Values) => {
    if (immediate && timer === undefined) action(...values);
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      if (!immediate) action(...values);
    }, quiet);
  };
  return Object.assign(call, { cancel: () => clearTimeout(timer) });
}

type Action = (click: Record<string, never>) => unknown;
const stops = new WeakMap<HTMLElement, () => void>();

/** `v-debounce:300.immediate="action"`: a click on the element, with its pause in milliseconds. */
export const vDebounce: ObjectDirective<HTMLElement, Action, 'immediate'> = {
  mounted(element, { value: action, arg, modifiers }) {
    if (typeof action !== 'function') throw new Error('The callback must be a function');
    const run = debounce(action, Number(arg ?? QUIET), Boolean(modifiers.immediate));
    const listener = () => run({});
    element.addEventListener('click', listener);
    stops.set(element, () => {
      run.cancel();
      element.removeEventListener('click', listener);
    });
  },
  unmounted: element => stops.get(element)?.(),
};
