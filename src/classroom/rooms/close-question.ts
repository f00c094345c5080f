import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** The room closes when its page hasn't answered by then: one that hangs keeps nobody. Milliseconds. */
const ANSWER_LIMIT = 1000;
/** Further wishes within this time are the same one: a double click, or Alt+F4 held down. Milliseconds. */
const READING_TIME = 1000;

const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/**
 * A class that ends by a slip of the hand is lost: when the student closes the window, its page may ask first. The page
 * decides, and nothing is counted here: it alone knows whether he has chosen to stay since the last time, or closes the
 * window with the question before him and means it.
 */
export function askBeforeClosing(window: Window, pageToAsk: () => Page): void {
  let askedAt = Number.NEGATIVE_INFINITY;
  window.on('close-wanted', question => {
    question.prevent();
    if (performance.now() - askedAt < READING_TIME) return;
    askedAt = performance.now();
    inBackground('question before a room closes', closeUnlessKept(window, pageToAsk()));
  });
}

async function closeUnlessKept(window: Window, page: Page): Promise<void> {
  const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
  if ((await within(answer, ANSWER_LIMIT)) !== false) window.close();
}
