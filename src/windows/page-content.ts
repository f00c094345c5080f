/** Asks a page what it shows. */
import { withinLimit } from '../base/log/within-limit';
import { within } from '../shell/tools/time-limit';
import type { Page } from '../shell/types';

/** Time for the scripts of a page to draw it once it has loaded. */
export const DRAWING_LIMIT_MS = 3000;
/** Time for a page to answer the question whether it shows something. On a weak computer its scripts keep it busy. */
const BUSY_LIMIT_MS = 10_000;

/** Some pages have all that they show in shadow roots. A hidden page still has its text. */
export const SHOWS_SOMETHING_SCRIPT = `document.documentElement?.getClientRects().length > 0 && (
  Boolean(document.documentElement.innerText?.trim()) || (function shows(root) {
    return [...root.querySelectorAll('*')].some(element => element.shadowRoot ? shows(element.shadowRoot) :
      element.getBoundingClientRect().width > 50 &&
      (element.innerText?.trim() || element.matches('img, svg, canvas, video, iframe, frame, embed, object, input')));
  })(document)
)`;

/** True if the server has answered with an error. */
export const IS_ERROR_RESPONSE_SCRIPT = `performance.getEntriesByType('navigation')[0]?.responseStatus >= 400`;

/**
 * True if the connection has failed for a script or style sheet from the page's own host: its status is 0 then. False
 * while the student types something, which a reload would delete.
 */
const LACKS_SCRIPTS_OR_STYLES_SCRIPT = `!document.activeElement?.value && performance.getEntriesByType('resource')
  .some(({ name, initiatorType, responseStatus }) =>
    responseStatus === 0 && /^(script|link)$/.test(initiatorType) && new URL(name).origin === origin)`;

/** Whether a condition holds in the page. Undefined if the page doesn't answer. */
export const evaluateInPage = (page: Page, conditionScript: string) =>
  withinLimit<boolean | undefined>(
    'look at the page',
    () => page.executeJavaScript<boolean>(conditionScript),
    undefined,
    BUSY_LIMIT_MS,
  );

/** Whether there is anything to look at in the page. */
export const showsSomething = async (page: Page) =>
  (await evaluateInPage(page, SHOWS_SOMETHING_SCRIPT)) ?? false;

/** Whether anything moves, such as the wheel that many pages draw with styles alone while they load. */
export const hasAnimations = async (page: Page) =>
  (await evaluateInPage(page, 'document.getAnimations().length > 0')) ?? false;

/** Whether the network has failed while the page's scripts and styles came. The client's own pages need no network. */
export const lacksScriptsOrStyles = async (page: Page) =>
  page.url.startsWith('http') && ((await evaluateInPage(page, LACKS_SCRIPTS_OR_STYLES_SCRIPT)) ?? false);

const NEXT_FRAME_SCRIPT =
  'new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(() => resolve())))';

/** Settles when the page's next frame has been drawn, or after the time limit. */
export async function whenDrawn(page: Page, limitMs: number): Promise<void> {
  await within(
    page.executeJavaScript(NEXT_FRAME_SCRIPT).catch(() => {}),
    limitMs,
  );
}

/**
 * Settles when the page shows some content, or after the time limit. Pages first draw an empty layout, before
 * their data have come.
 */
export async function whenFilled(page: Page, limitMs: number): Promise<void> {
  const script = `(async () => {
    for (const end = performance.now() + ${limitMs}; performance.now() < end; await ${NEXT_FRAME_SCRIPT})
      if (${SHOWS_SOMETHING_SCRIPT}) return ${NEXT_FRAME_SCRIPT};
  })()`;
  await within(
    page.executeJavaScript(script).catch(() => {}),
    limitMs,
  );
}
