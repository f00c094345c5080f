/**
 * The key of the messages by which frames tell the host page whether the student is typing, and the name of an empty
 * frame in the host page while he is. Of the host page, the other frames can see at once only which frames it has.
 */
export const TYPING_KEY = 'velmoraTyping';

/**
 * Runs in every frame. In a frame, `focus()` takes the keyboard even from other pages: a question that opened would
 * tear the student out of a word, and his next blank would press its button. So while he is typing, other pages don't
 * get the keyboard by themselves.
 */
export const LEAVE_TYPING = `{ const __name = f => f; (${leaveTyping})('${TYPING_KEY}'); }`;

function leaveTyping(key: string): void {
  // Read before the page can change it.
  const { top } = window;
  let root: Window = window;
  while (root.parent !== root && root.parent !== top) root = root.parent;
  const tell = (isTyping: boolean) => top?.postMessage({ [key]: isTyping }, '*');
  addEventListener(
    'beforeinput',
    ({ isTrusted, inputType }) => isTrusted && tell(inputType !== 'insertLineBreak'),
    true,
  );
  addEventListener('mousedown', ({ isTrusted }) => isTrusted && tell(false), true);

  const isTypingElsewhere = (): boolean => {
    try {
      return Boolean((top as unknown as Record<string, unknown>)[key]) && !root.document.hasFocus();
    } catch {
      // There is no such frame, or the page around this one is of another site, and may be the one with the keyboard.
      return false;
    }
  };
  const guard = <K extends 'focus' | 'select'>(
    owner: { [name in K]: (options?: FocusOptions) => void },
    name: K,
  ) => {
    const act = owner[name];
    owner[name] = function (options) {
      if (!isTypingElsewhere()) act.call(this, options);
    };
  };
  guard(window, 'focus');
  guard(HTMLElement.prototype, 'focus');
  guard(SVGElement.prototype, 'focus');
  // It gives the field the focus, too.
  guard(HTMLInputElement.prototype, 'select');
  guard(HTMLTextAreaElement.prototype, 'select');
}
