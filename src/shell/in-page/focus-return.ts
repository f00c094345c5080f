import { scriptOf } from '../tools/script-of';
import { pageAround } from './page-around';

/** What a nested frame tells its page when it gets or loses the keyboard, and what the page answers to give it back. */
export const KEYBOARD_MOVED = 'velmoraKeyboardMoved';

/**
 * Runs in every frame. Gives the focus back to the element that had it when the page lost the keyboard. The engine takes
 * the cursor out of a frame then, and never puts it back.
 */
export const RETURN_FOCUS = scriptOf(returnFocus, pageAround, KEYBOARD_MOVED);

function returnFocus(findRoot: typeof pageAround, moved: string): void {
  const root = findRoot();

  let left: EventTarget | null = null;
  /**
   * The element that had the focus when the frame last lost it. Undefined until that has happened once; then the page's
   * `autofocus` element gets the focus, because the engine can't focus it in a frame that isn't drawn yet.
   */
  let kept: EventTarget | null | undefined;
  /** The nested frame that had the keyboard when the page lost it. */
  let nested: Window | null = null;
  /**
   * True while a mouse press is handled. The press focuses an element itself, and the input method would stay off if
   * another one had got the focus just before.
   */
  let isClicked = false;
  const on = (
    name: 'focus' | 'blur' | 'focusout' | 'mousedown',
    listener: (target: EventTarget | null) => void,
  ) => addEventListener(name, ({ target }) => listener(target), true);
  on('mousedown', () => {
    isClicked = true;
    setTimeout(() => {
      isClicked = false;
    });
  });
  on('focusout', target => {
    left = target;
    // Needed only if the whole frame is losing the focus: then "blur" follows at once.
    setTimeout(() => {
      left = null;
    });
  });
  on('blur', target => {
    if (target !== window) return;
    kept = left;
    nested = null;
  });
  const goBack = () => {
    if (isClicked || document.activeElement !== document.body) return;
    if (nested) {
      nested.focus();
      nested.postMessage(moved, '*');
      return;
    }
    const place = kept === undefined ? document.querySelector('[autofocus]') : kept;
    if (place instanceof HTMLElement) place.focus({ preventScroll: true });
  };
  const hear = (event: MessageEvent) => {
    if (event.data !== moved) return;
    if (root === window) {
      // The port hears this message, too.
      if (!document.hasFocus()) nested = event.source as Window;
      return;
    }
    event.stopImmediatePropagation();
    goBack();
  };
  addEventListener('message', hear, true);
  const tellRoot = (target: EventTarget | null) => target === window && root.postMessage(moved, '*');
  on('focus', root === window ? target => target === window && goBack() : tellRoot);
  if (root !== window) on('blur', tellRoot);
}
