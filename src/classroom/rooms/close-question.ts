import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** A page that doesn't answer keeps nobody in its room (ms). */
const ANSWER_LIMIT = 1000;
/** Nor does one that asks every time: who closes the window for the third time within so long means it (ms). */
const INSISTING_TIME = 5000;
/** So soon nobody has read a question: he holds the key (ms). */
const READING_TIME = 1000;

const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/** A class that ends by a slip of the hand is lost: when the student closes the window, its page may ask first. */
export function askBeforeClosing(window: Window, pageToAsk: () => Page): void {
  let askedAt: number[] = [];
  window.on('close-wanted', question => {
    const now = performance.now();
    askedAt = askedAt.filter(at => now - at < INSISTING_TIME);
    if (askedAt.some(at => now - at <= READING_TIME)) return question.prevent();
    if (askedAt.length === 2) return;
    question.prevent();
    askedAt.push(now);
    inBackground('question before a room closes', closeUnlessKept(window, pageToAsk()));
  });
}

async function closeUnlessKept(window: Window, page: Page): Promise<void> {
  const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
  if ((await within(answer, ANSWER_LIMIT)) !== false) window.close();
}
