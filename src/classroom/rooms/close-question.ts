import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** A busy page asks late. One that takes longer than this hangs, and keeps nobody: the room closes. Milliseconds. */
const ANSWER_LIMIT = 10_000;
/** The same for a page that is still on its way, with which no class is lost. Milliseconds. */
const ARRIVAL_LIMIT = 1000;
/** Further wishes so soon after the page's answer are the same one: a double click, or Alt+F4 held down. Milliseconds. */
const READING_TIME = 1000;
/** A page that says no so often within this time has lost its question, and would keep him for good. Milliseconds. */
const INSISTENCE = { refusals: 5, within: 6000 };

const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/**
 * A class that ends by a slip of the hand is lost: when the student closes the window, its page may ask first. The page
 * decides: it alone knows whether he has chosen to stay since the last time, or closes the window with the question before
 * him and means it. Only who presses without a pause to read is let go whatever it says.
 */
export function askBeforeClosing(window: Window, pageToAsk: () => Page): void {
  let isAsking = false;
  let answeredAt = Number.NEGATIVE_INFINITY;
  let refusedAt: number[] = [];
  const ask = async () => {
    isAsking = true;
    const page = pageToAsk();
    const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
    const mayClose = await within(answer, page.isLoading ? ARRIVAL_LIMIT : ANSWER_LIMIT);
    isAsking = false;
    answeredAt = performance.now();
    refusedAt = [...refusedAt.filter(at => answeredAt - at < INSISTENCE.within), answeredAt];
    if (mayClose !== false || refusedAt.length >= INSISTENCE.refusals) window.close();
  };
  window.on('close-wanted', question => {
    question.prevent();
    // Whoever waits for a busy page presses again, and has read nothing yet.
    if (isAsking || performance.now() - answeredAt < READING_TIME) return;
    inBackground('question before a room closes', ask());
  });
}
