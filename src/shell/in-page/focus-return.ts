import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/** What a nested frame tells its page when it gets or loses the keyboard, and what the page answers to give it back. */
export const KEYBOARD_MESSAGE = 'velmoraKeyboardMoved';

/**
 * Runs in every frame. Gives the focus back to the element that had it when the page lost the keyboard. The engine takes
 * the cursor out of a frame then, and never puts it back.
 */
export const FOCUS_RETURN_SCRIPT = scriptOf(returnFocus, findRootPage, KEYBOARD_MESSAGE);

function returnFocus(findRoot: typeof findRootPage, keyboardMessage: string): void {
  const root = findRoot();

  let lastBlurredElement: EventTarget | null = null;
  /**
   * The element that had the focus when the frame last lost it. Undefined until that has happened once; then the page's
   * `autofocus` element gets the focus, because the engine can't focus it in a frame that isn't drawn yet.
   */
  let lastFocusedElement: EventTarget | null | undefined;
  /** The nested frame that had the keyboard when the page lost it. */
  let lastFocusedFrame: Window | null = null;
  /**
   * True while a mouse press is handled. The press focuses an element itself, and the input method would stay off if
   * another one had got the focus just before.
   */
  let isMousePressed = false;
  const listen = (
    name: 'focus' | 'blur' | 'focusout' | 'mousedown',
    listener: (target: EventTarget | null) => void,
  ) => addEventListener(name, ({ target }) => listener(target), true);
  listen('mousedown', () => {
    isMousePressed = true;
    setTimeout(() => {
      isMousePressed = false;
    });
  });
  listen('focusout', target => {
    lastBlurredElement = target;
    // Needed only if the whole frame is losing the focus: then "blur" follows at once.
    setTimeout(() => {
      lastBlurredElement = null;
    });
  });
  listen('blur', target => {
    if (target !== window) return;
    lastFocusedElement = lastBlurredElement;
    lastFocusedFrame = null;
  });
  const restoreFocus = () => {
    if (isMousePressed || document.activeElement !== document.body) return;
    if (lastFocusedFrame) {
      lastFocusedFrame.focus();
      lastFocusedFrame.postMessage(keyboardMessage, '*');
      return;
    }
    const element =
      lastFocusedElement === undefined ? document.querySelector('[autofocus]') : lastFocusedElement;
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
  };
  const onKeyboardMoved = (event: MessageEvent) => {
    if (event.data !== keyboardMessage) return;
    if (root === window) {
      // The port hears this message, too.
      if (!document.hasFocus()) lastFocusedFrame = event.source as Window;
      return;
    }
    event.stopImmediatePropagation();
    restoreFocus();
  };
  addEventListener('message', onKeyboardMoved, true);
  const notifyRoot = (target: EventTarget | null) =>
    target === window && root.postMessage(keyboardMessage, '*');
  listen('focus', root === window ? target => target === window && restoreFocus() : notifyRoot);
  if (root !== window) listen('blur', notifyRoot);
}
