import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** A page that doesn't answer keeps nobody in its room (ms). */
const ANSWER_LIMIT = 1000;
/** Wishes that follow each other so soon are one: a double click, or Alt+F4 held down (ms). */
const ONE_WISH = 1000;

const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/**
 * A class that ends by a slip of the hand is lost: when the student closes the window, its page may ask first. The page
 * decides, and nothing is counted here: it alone knows whether he has chosen to stay since the last time, or closes the
 * window with the question before him and means it.
 */
export function askBeforeClosing(window: Window, pageToAsk: () => Page): void {
  let lastWish = Number.NEGATIVE_INFINITY;
  window.on('close-wanted', question => {
    question.prevent();
    const isRepeated = performance.now() - lastWish < ONE_WISH;
    lastWish = performance.now();
    if (!isRepeated) inBackground('question before a room closes', closeUnlessKept(window, pageToAsk()));
  });
}

async function closeUnlessKept(window: Window, page: Page): Promise<void> {
  const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
  if ((await within(answer, ANSWER_LIMIT)) !== false) window.close();
}
