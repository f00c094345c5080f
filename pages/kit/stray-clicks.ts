const CONTROLS = 'button, a, label, input';
/** Milliseconds after which a student has seen what his click has changed, even if he goes on clicking. */
const SEEN_AFTER = 1000;

/**
 * Ignores the second half of a double click if the first has put something else under the pointer. Otherwise a student
 * who double-clicks "start" also answers the first question, which he hasn't seen yet.
 */
export function ignoreStrayClicks(): void {
  for (const type of ['mousedown', 'click']) {
    let last: unknown;
    let lastTime = 0;
    const look = (event: Event) => {
      const target = event.target as Element;
      const control = target.closest(CONTROLS) ?? target;
      const isHasty = (event as UIEvent).detail > 1 && event.timeStamp - lastTime < SEEN_AFTER;
      if (isHasty && control !== last) {
        event.preventDefault();
        event.stopImmediatePropagation();
      } else [last, lastTime] = [control, event.timeStamp];
    };
    addEventListener(type, look, true);
  }
}
