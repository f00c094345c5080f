import { forEachDocument } from '../tools/each-document';
import { scriptOf } from '../tools/script-of';
import { findRootPage } from './root-page';

/**
 * Frames send the host page messages with this key, whose value is the number of milliseconds for which the student
 * counts as typing. Meanwhile an empty frame of the host page has the key as its name: `focus()` can't wait for a message,
 * but every frame can read at once whether `top` has a frame of this name.
 */
export const TYPING_KEY = 'velmoraTyping';

/**
 * Runs in every frame. Keeps `focus()` from taking the keyboard from another page of the window while the student is
 * typing there. A question that opened would interrupt the word, and the next space would press its button.
 */
export const FOCUS_GUARD_SCRIPT = scriptOf(guardFocus, findRootPage, forEachDocument, TYPING_KEY);

function guardFocus(
  findRoot: typeof findRootPage,
  onDocument: typeof forEachDocument,
  typingKey: string,
): void {
  const { top } = window;
  const root = findRoot();
  const reportTyping = (typingMs: number) => top?.postMessage({ [typingKey]: typingMs }, '*');
  /** How long after a letter the student is still typing. */
  const TYPING_MS = 3000;
  /** The same in the middle of a word that an input method composes. */
  const TYPING_IN_WORD_MS = 30_000;
  const noteInput = ({ isTrusted, inputType, isComposing }: InputEvent) => {
    if (isTrusted)
      reportTyping(inputType === 'insertLineBreak' ? 0 : isComposing ? TYPING_IN_WORD_MS : TYPING_MS);
  };
  addEventListener('beforeinput', noteInput, true);
  addEventListener('compositionend', ({ isTrusted }) => isTrusted && reportTyping(TYPING_MS), true);
  // When a page sends a typed code with its last digit, the next page may focus its first field.
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', event => {
    const { destination } = event as Event & { destination: { sameDocument: boolean } };
    if (!destination.sameDocument && document.hasFocus()) reportTyping(0);
  });

  /** How long a pressed page may take the keyboard. By then the host page has heard of the press. */
  const PRESS_MS = 500;
  let pressedAt = Number.NEGATIVE_INFINITY;
  const notePress = ({ isTrusted }: Event) => {
    if (!isTrusted) return;
    pressedAt = performance.now();
    reportTyping(0);
  };
  addEventListener('pointerdown', notePress, true);
  // The page in which the student was typing may have closed with his last letter.
  addEventListener('focus', ({ target }) => target === window && reportTyping(0), true);

  const isTypingElsewhere = (): boolean => {
    if (performance.now() < pressedAt + PRESS_MS) return false;
    try {
      return Boolean((top as unknown as Record<string, unknown>)[typingKey]) && !root.document.hasFocus();
    } catch {
      // There is no such frame, or the page around this one is of another site, and may be the one with the keyboard.
      return false;
    }
  };
  /** The browser itself focuses a new element with `autofocus` when it first draws it, unless the element is inert then. */
  const preventAutofocus = (element: HTMLElement) => {
    if (element.inert) return;
    element.inert = true;
    requestAnimationFrame(() => {
      element.inert = false;
    });
  };
  const observer = new MutationObserver(records => {
    if (!isTypingElsewhere()) return observer.disconnect();
    for (const node of records.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(node instanceof HTMLElement)) continue;
      if (node.autofocus) preventAutofocus(node);
      node.querySelectorAll<HTMLElement>('[autofocus]').forEach(preventAutofocus);
    }
  });
  onDocument(() => {
    // Not in every page: it would slow down those that add many elements.
    if (isTypingElsewhere()) observer.observe(document, { childList: true, subtree: true });
  });
  const guardMethod = <K extends 'focus' | 'select'>(
    owner: { [name in K]: (options?: FocusOptions) => void },
    name: K,
  ) => {
    const original = owner[name];
    owner[name] = function (options) {
      if (!isTypingElsewhere()) original.call(this, options);
    };
  };
  guardMethod(window, 'focus');
  guardMethod(HTMLElement.prototype, 'focus');
  guardMethod(SVGElement.prototype, 'focus');
  // `select()` also focuses the field.
  guardMethod(HTMLInputElement.prototype, 'select');
  guardMethod(HTMLTextAreaElement.prototype, 'select');
}
