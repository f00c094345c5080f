/** What a student presses. A label belongs to its input. */
const CONTROLS = 'button, a, label';
/** Controls on which a second press undoes the first. `data-switch` marks those that no other attribute shows. */
const SWITCHES = '[aria-pressed], [aria-expanded], [role=checkbox], [data-switch]';
/** After this time, a student has seen what a click has changed, even if more clicks follow. */
const SEEN_AFTER_MS = 1000;
/**
 * How far apart the halves of a child's double click can be. The browser counts two single clicks if the hand has moved
 * by three pixels.
 */
const DOUBLE_CLICK = { withinMs: 500, withinPixels: 10 };

/**
 * Ignores the second half of a double click if the first has put another control under the pointer, or if it would undo
 * the first. Otherwise a student who double-clicks "start" also answers the first question before seeing it.
 *
 * A press beside all controls doesn't count as a first half: a child who has missed a button tries again at once.
 */
export function ignoreStrayClicks(): void {
  let lastClick = { control: null as Element | null, time: 0, screenX: 0, screenY: 0 };
  let isStray = false;
  let pressedAt = Number.NEGATIVE_INFINITY;
  let pauseMs = 0;
  // Children click on a disabled button until it is enabled. `pointerdown` is all that the page hears of that.
  const onPointerDown = ({ timeStamp }: Event) => {
    pauseMs = timeStamp - pressedAt;
    pressedAt = timeStamp;
    isStray = false;
  };
  const onMouseDown = (event: MouseEvent) => {
    const { button, detail, timeStamp, clientX, clientY, screenX, screenY } = event;
    // The mouse's other buttons press nothing. A child who has used one by mistake tries again at once.
    if (button > 0) return;
    // The first half went to another page, such as a dialog that has closed.
    if (detail > 1 && pauseMs > SEEN_AFTER_MS)
      lastClick = { control: null, time: timeStamp, screenX, screenY };
    // Each pause counts for one press. While the right button is held, presses of the left one have no `pointerdown`.
    pauseMs = 0;
    const control = controlOf(event);
    const isHasty = timeStamp - lastClick.time < (detail > 1 ? SEEN_AFTER_MS : DOUBLE_CLICK.withinMs);
    const isNear =
      Math.hypot(screenX - lastClick.screenX, screenY - lastClick.screenY) < DOUBLE_CLICK.withinPixels;
    // If the last control is still where it was clicked, what lies beside it was there before, too. A child who has hit
    // the edge of the wrong answer corrects that at once.
    const isInPlace = () => {
      const lastPosition = [
        clientX + lastClick.screenX - screenX,
        clientY + lastClick.screenY - screenY,
      ] as const;
      return lastClick.control?.contains(document.elementFromPoint(...lastPosition));
    };
    const isSameControl = control !== null && control === lastClick.control;
    isStray = isHasty && (isSameControl ? control.matches(SWITCHES) : isNear && !isInPlace());
    if (isStray) stop(event);
  };
  const onClick = (event: MouseEvent) => {
    const { detail, screenX, screenY } = event;
    // Clicks by a key or a script have no press before them, and the count 0.
    if (detail === 0) return;
    if (isStray) return stop(event);
    // Noted only now: a press whose pointer slips off the button does nothing, and on a busy page it takes effect late.
    const control = controlOf(event);
    if (control) lastClick = { control, time: performance.now(), screenX, screenY };
  };
  addEventListener('pointerdown', onPointerDown, true);
  addEventListener('mousedown', onMouseDown, true);
  addEventListener('click', onClick, true);
  addEventListener('keydown', ignoreHeldKey, true);
}

const controlOf = ({ target }: Event) => (target as Element).closest(CONTROLS);

/** While Enter is held, it would press each button that gets the focus, such as those of a question that has just opened. */
function ignoreHeldKey(event: KeyboardEvent): void {
  if (event.repeat && event.key === 'Enter' && (event.target as Element).closest('button, a')) stop(event);
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
