/** Parts of the host page's script, one subject each. They run there, and use nothing from this module but types. */

/** Not every engine can lock keys. */
interface LockingNavigator extends Navigator {
  keyboard?: { lock(keys: string[]): Promise<void> };
}

/** Keeps the keyboard with the page that the student uses. `focusPage` gives it to the window's own page if no frame has it. */
export function keepKeyboardWithPage(focusPage: () => void): void {
  let hasKeyboard = false;
  /**
   * Gives the keyboard to the frame that has the focus. The engine may give it to this page instead, as in a window
   * that comes up slowly. The frame then believes that it has the keyboard, so no click of the user would bring it
   * back.
   */
  const giveKeyboardToFrame = () => {
    // A click that fills the screen with a film may leave no frame with the focus. Then Esc would have no effect.
    const frame = document.fullscreenElement ?? document.activeElement;
    if (!hasKeyboard || !(frame instanceof HTMLIFrameElement)) return;
    frame.blur();
    frame.focus();
  };
  // In full screen the engine keeps Esc to itself, and does nothing with it in an app's window.
  addEventListener('fullscreenchange', () => {
    if (document.fullscreenElement)
      (navigator as LockingNavigator).keyboard?.lock(['Escape']).catch(() => {});
  });
  addEventListener('focus', focusPage);
  addEventListener('focus', () => {
    hasKeyboard = true;
    // Normally the frame has the keyboard a moment later.
    setTimeout(giveKeyboardToFrame, 50);
  });
  addEventListener('blur', () => (hasKeyboard = false));
  addEventListener('keydown', giveKeyboardToFrame);
}

/**
 * Returns a function that counts a page's message, and says whether the page has sent too many. `onExceeded` is then called
 * once a second.
 */
export function makeMessageLimit(onExceeded: (pageId: number, origin: string) => void) {
  /** From a page that sends more, the browser hardly gets to anything else, and all windows wait. */
  const MAX_POSTED_MESSAGES = 5000;
  /**
   * How many messages each page and its frames have sent. One is forgotten in each millisecond: from a page that
   * never stops sending, a busy computer gets more than these 1000 a second, but fewer than 5000.
   */
  const counts = new Map<number, number>();
  let forgottenAt = 0;

  return (pageId: number, origin: string): boolean => {
    const elapsedMs = Math.round(performance.now() - forgottenAt);
    if (elapsedMs > 1000) {
      forgottenAt += elapsedMs;
      for (const [senderId, count] of counts)
        counts.set(senderId, Math.max(0, Math.min(count, MAX_POSTED_MESSAGES) - elapsedMs));
    }
    const count = (counts.get(pageId) ?? 0) + 1;
    counts.set(pageId, count);
    if (count === MAX_POSTED_MESSAGES) onExceeded(pageId, origin);
    return count >= MAX_POSTED_MESSAGES;
  };
}

/** Returns a function that marks the student as typing for so many milliseconds. */
export function makeTypingMark(typingFrameName: string, parkedArea: HTMLElement) {
  /** An empty frame, which has its name only while the student is typing. */
  const markFrame = document.createElement('iframe');
  markFrame.name = typingFrameName;
  let timer = 0;

  return function setTyping(durationMs: number): void {
    window.clearTimeout(timer);
    if (durationMs > 0) timer = window.setTimeout(setTyping, durationMs, 0);
    if (durationMs > 0 && !markFrame.parentElement) parkedArea.append(markFrame);
    if (markFrame.contentWindow) markFrame.contentWindow.name = durationMs > 0 ? typingFrameName : '';
  };
}

/** Returns a function that removes the frame of a closed page, which saves its data when it hears "pagehide". */
export function makeFrameRemover(removalMessage: string, parkedArea: HTMLElement) {
  /** How long a page has to save if the browser fires no "pagehide" in it. */
  const TIME_TO_SAVE_MS = 300;
  let firesPagehide: boolean | undefined;
  /**
   * Tries out whether the browser fires "pagehide" in a frame that is removed. Version 156 can already be told not to
   * ("OmitSubframeDetachmentEventsOnRemoval").
   */
  const testPagehide = (): boolean => {
    let hasFired = false;
    const frame = document.createElement('iframe');
    // The shell loads pages into new frames without a name.
    frame.name = removalMessage;
    parkedArea.append(frame);
    frame.contentWindow!.addEventListener('pagehide', () => (hasFired = true));
    frame.remove();
    return hasFired;
  };

  return (frame: HTMLIFrameElement): void => {
    // Tried out only once: a new frame holds up the window for some 20 ms.
    firesPagehide ??= testPagehide();
    if (firesPagehide) frame.remove();
    else {
      frame.contentWindow?.postMessage(removalMessage, '*');
      setTimeout(() => frame.remove(), TIME_TO_SAVE_MS);
    }
  };
}
