/** Debounces and throttles actions, for children who click again and again. */
import type { ObjectDirective } from 'vue';

const DEFAULT_DELAY_MS = 500;

interface Debounced<Values extends unknown[]> {
  (...values: Values): void;
  cancel(): void;
}

/** Runs once for calls that follow each other quickly: at the first one, or (not `immediate`) after the last one. */
export function debounce<Values extends unknown[]>(
  action: (...values: Values) => unknown,
  delayMs = DEFAULT_DELAY_MS,
  immediate = true,
): Debounced<Values> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const runDebounced = (...values: Values) => {
    if (immediate && timer === undefined) action(...values);
    clearTimeout(timer);
    timer = setTimeout(() => {
      timer = undefined;
      if (!immediate) action(...values);
    }, delayMs);
  };
  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  return Object.assign(runDebounced, { cancel });
}

/** Runs at once. Less than `intervalMs` after the last run it calls `refuse` instead. */
export function throttleAction<Values extends unknown[]>(
  action: (...values: Values) => unknown,
  refuse: (intervalMs: number) => void,
  intervalMs: number,
) {
  let lastRunMs = Number.NEGATIVE_INFINITY;
  return (...values: Values): void => {
    const now = performance.now();
    if (now - lastRunMs < intervalMs) refuse(intervalMs);
    else {
      lastRunMs = now;
      action(...values);
    }
  };
}

type Action = (click: Record<string, never>) => unknown;
const cleanups = new WeakMap<HTMLElement, () => void>();

/** `v-debounce:300.immediate="action"`: debounces clicks on the element. The number is the delay in milliseconds. */
export const vDebounce: ObjectDirective<HTMLElement, Action, 'immediate'> = {
  mounted(element, { value: action, arg, modifiers }) {
    if (typeof action !== 'function') throw new Error('The callback must be a function');
    const run = debounce(action, Number(arg ?? DEFAULT_DELAY_MS), Boolean(modifiers.immediate));
    const listener = () => run({});
    element.addEventListener('click', listener);
    cleanups.set(element, () => {
      run.cancel();
      element.removeEventListener('click', listener);
    });
  },
  unmounted: element => cleanups.get(element)?.(),
};
