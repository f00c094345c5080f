const CONTROLS = 'button, a, label, input';

/**
 * Ignores the second half of a double click if the first has put something else under the pointer. Otherwise a student
 * who double-clicks "start" also answers the first question, which he hasn't seen yet.
 */
export function ignoreStrayClicks(): void {
  for (const type of ['mousedown', 'click']) {
    let last: unknown;
    const look = (event: Event) => {
      const target = event.target as Element;
      const control = target.closest(CONTROLS) ?? target;
      if ((event as UIEvent).detail > 1 && control !== last) {
        event.preventDefault();
        event.stopImmediatePropagation();
      } else last = control;
    };
    addEventListener(type, look, true);
  }
}
