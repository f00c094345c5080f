import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/** What a nested frame tells its page when it gets or loses the keyboard, and what the page answers to give it back. */
export const KEYBOARD_MOVED = 'velmoraKeyboardMoved';

/**
 * Runs in every frame. Gives the focus back to the element that had it when the page lost the keyboard. The engine takes
 * the cursor out of a frame then, and never puts it back.
 */
export const RETURN_FOCUS = scriptOf(returnFocus, findRootPage, KEYBOARD_MOVED);

function returnFocus(findRoot: typeof findRootPage, keyboardMoved: string): void {
  const root = findRoot();

  let lastBlurred: EventTarget | null = null;
  /**
   * The element that had the focus when the frame last lost it. Undefined until that has happened once; then the page's
   * `autofocus` element gets the focus, because the engine can't focus it in a frame that isn't drawn yet.
   */
  let focusedBefore: EventTarget | null | undefined;
  /** The nested frame that had the keyboard when the page lost it. */
  let focusedFrame: Window | null = null;
  /**
   * True while a mouse press is handled. The press focuses an element itself, and the input method would stay off if
   * another one had got the focus just before.
   */
  let isMousePressed = false;
  const on = (
    name: 'focus' | 'blur' | 'focusout' | 'mousedown',
    listener: (target: EventTarget | null) => void,
  ) => addEventListener(name, ({ target }) => listener(target), true);
  on('mousedown', () => {
    isMousePressed = true;
    setTimeout(() => {
      isMousePressed = false;
    });
  });
  on('focusout', target => {
    lastBlurred = target;
    // Needed only if the whole frame is losing the focus: then "blur" follows at once.
    setTimeout(() => {
      lastBlurred = null;
    });
  });
  on('blur', target => {
    if (target !== window) return;
    focusedBefore = lastBlurred;
    focusedFrame = null;
  });
  const restoreFocus = () => {
    if (isMousePressed || document.activeElement !== document.body) return;
    if (focusedFrame) {
      focusedFrame.focus();
      focusedFrame.postMessage(keyboardMoved, '*');
      return;
    }
    const element = focusedBefore === undefined ? document.querySelector('[autofocus]') : focusedBefore;
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
  };
  const onKeyboardMoved = (event: MessageEvent) => {
    if (event.data !== keyboardMoved) return;
    if (root === window) {
      // The port hears this message, too.
      if (!document.hasFocus()) focusedFrame = event.source as Window;
      return;
    }
    event.stopImmediatePropagation();
    restoreFocus();
  };
  addEventListener('message', onKeyboardMoved, true);
  const notifyRoot = (target: EventTarget | null) =>
    target === window && root.postMessage(keyboardMoved, '*');
  on('focus', root === window ? target => target === window && restoreFocus() : notifyRoot);
  if (root !== window) on('blur', notifyRoot);
}
