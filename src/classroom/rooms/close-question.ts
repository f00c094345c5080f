import { inBackground } from '../../base/log/background';
import { within } from '../../shell/tools/time-limit';
import { CLOSE_WANTED } from '../../vocabulary';
import type { Room } from './active-room';

/**
 * How long a page has to answer whether its room may close. A busy page answers late. One that takes longer than this
 * hangs, so the room closes.
 */
const ANSWER_LIMIT_MS = 10_000;
/** The same for a page that is still loading. It is shorter, because the student has no class to lose yet. */
const LOADING_PAGE_LIMIT_MS = 1000;
/** For so long after the page's answer, attempts to close are ignored, as from a double click or a held Alt+F4. */
const READING_TIME_MS = 1000;
/**
 * A page that refuses so often within this time can't be showing its question any more. The room then closes, otherwise
 * the student could never leave.
 */
const FORCED_CLOSE = { refusals: 5, withinMs: 6000 };

const MAY_CLOSE_SCRIPT = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

/**
 * Lets a room's page ask the student before its window closes, because closing it by mistake loses the class. The page
 * decides whether the window closes: only the page knows whether the student has chosen to stay since the last time, or
 * closes the window a second time while the question is open. If the student tries again and again without a pause, the
 * window closes whatever the page says.
 */
export function askBeforeClosing(room: Room): void {
  const { window } = room;
  let answeredAt = Number.NEGATIVE_INFINITY;
  let refusalTimes: number[] = [];
  const askPage = async () => {
    room.isBeingClosed = true;
    const page = room.getPage();
    const whenAnswered = page.executeJavaScript<boolean>(MAY_CLOSE_SCRIPT).catch(() => true);
    const mayClose = await within(whenAnswered, page.isLoading ? LOADING_PAGE_LIMIT_MS : ANSWER_LIMIT_MS);
    // The student has chosen meanwhile to enter the room again, because its page hangs.
    if (!room.isBeingClosed) return;
    room.isBeingClosed = false;
    answeredAt = performance.now();
    refusalTimes = [...refusalTimes.filter(time => answeredAt - time < FORCED_CLOSE.withinMs), answeredAt];
    if (mayClose !== false || refusalTimes.length >= FORCED_CLOSE.refusals) window.close();
  };
  window.on('close-wanted', question => {
    question.prevent();
    // A second press before the question could be read is no answer to it.
    if (room.isBeingClosed || performance.now() - answeredAt < READING_TIME_MS) return;
    inBackground('question before a room closes', askPage());
  });
}
