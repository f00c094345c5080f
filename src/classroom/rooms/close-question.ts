import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** A page that doesn't answer keeps nobody in its room (ms). */
const ANSWER_LIMIT = 1000;
/** Whoever closes the window again after he could read the page's question, and within the second time, means it (ms). */
const READING_TIME = 1000;
const INSISTING_TIME = 10_000;

const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/** A class that ends by a slip of the hand is lost: when the student closes the window, its page may ask first. */
export function askBeforeClosing(window: Window, pageToAsk: () => Page): void {
  let askedAt = Number.NEGATIVE_INFINITY;
  window.on('close-wanted', question => {
    const elapsed = performance.now() - askedAt;
    if (elapsed > READING_TIME && elapsed < INSISTING_TIME) return;
    question.prevent();
    // A key that is held repeats itself.
    if (elapsed <= READING_TIME) return;
    askedAt = performance.now();
    inBackground('question before a room closes', closeUnlessKept(window, pageToAsk()));
  });
}

async function closeUnlessKept(window: Window, page: Page): Promise<void> {
  const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
  if ((await within(answer, ANSWER_LIMIT)) !== false) window.close();
}
