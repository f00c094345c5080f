import { inBackground } from '../base/log/background';
import { withinLimit } from '../base/log/within-limit';
import { renderProtocol } from '../config';
import { LOAD_ABORTED } from '../shell/tools/errors';
import { within } from '../shell/tools/time-limit';
import type { Page } from '../shell/types';
import { isErrorPage, isStandIn } from './home-address';

/**
 * Time for the host to send a document. The window is shown after five seconds, and must not stay empty much longer.
 */
const ANSWER_LIMIT_MS = 10_000;
/**
 * Time for a document to show something: its scripts may come over a slow line, or wait for the service's first answer.
 */
const LOADING_LIMIT_MS = 20_000;
/** Time for the scripts of a page to draw it once it has loaded. */
export const DRAWING_LIMIT_MS = 3000;
/** Time for a page to answer the question whether it shows something. On a weak computer its scripts keep it busy. */
const BUSY_LIMIT_MS = 10_000;

/** When another load has replaced one that was aborted, it begins within this time. */
const REPLACED_WITHIN_MS = 500;

/**
 * "silent": the host sends no document. "blank": the document shows nothing, for example because its script is missing.
 * "partial": the connection has failed for scripts or style sheets of the document. "lost": the page's process has
 * ended while the document came; the engine reports that only as an aborted load. "hangs": a page that was there no
 * longer answers.
 */
export type Missing = 'silent' | 'blank' | 'partial' | 'lost' | 'hangs';

/** Some pages have all that they show in shadow roots. A hidden page still has its text. */
const SHOWS_SOMETHING = `document.documentElement?.getClientRects().length > 0 && (
  Boolean(document.documentElement.innerText?.trim()) || (function shows(root) {
    return [...root.querySelectorAll('*')].some(one => one.shadowRoot ? shows(one.shadowRoot) :
      one.getBoundingClientRect().width > 50 &&
      (one.innerText?.trim() || one.matches('img, svg, canvas, video, iframe, frame, embed, object, input')));
  })(document)
)`;

/** True if the server has answered with an error. */
export const IS_REFUSAL = `performance.getEntriesByType('navigation')[0]?.responseStatus >= 400`;

/**
 * True if the connection has failed for a script or style sheet from the page's own host: its status is 0 then. False
 * while the student types something, which a reload would delete.
 */
const LACKS_PARTS = `!document.activeElement?.value && performance.getEntriesByType('resource')
  .some(({ name, initiatorType, responseStatus }) =>
    responseStatus === 0 && /^(script|link)$/.test(initiatorType) && new URL(name).origin === origin)`;

/**
 * Reports when the home page doesn't appear. While a home page is shown, the host may take longer for the next
 * document.
 */
export function watchArrival(page: Page, tell: (what: Missing) => void): void {
  let isThere = false;
  let timer: NodeJS.Timeout | undefined;
  let mayDrawUntil = 0;
  let hangs = false;
  const stop = () => clearTimeout(timer);
  const after = (limit: number, look: () => void) => {
    stop();
    timer = setTimeout(look, limit);
  };
  const lookAtPage = async () => {
    const { url } = page;
    // The error page comes from the disk. A busy computer may show it late, but another load would not help.
    if (isErrorPage(url)) return;
    const isFilled = await ask(page, SHOWS_SOMETHING);
    // The bridge script hides a server's error page, and nothing else will come.
    const isRefusal = isFilled === false && (await ask(page, IS_REFUSAL));
    if (isFilled || page.isDestroyed || page.url !== url) return;
    // A page can't answer while it shows a dialog or the printer's window.
    const isAsking = isFilled === undefined && !hangs;
    if (isAsking || (performance.now() < mayDrawUntil && !isRefusal)) after(DRAWING_LIMIT_MS, lookAtPage);
    else tell('blank');
  };

  const lookForParts = async () => {
    const { url } = page;
    if ((await lacksParts(page)) && page.url === url) tell('partial');
  };

  // Called before the first event, because a load that the engine never begins emits none.
  const expectLoad = () => after(LOADING_LIMIT_MS, () => tell('silent'));

  expectLoad();
  page.on('did-start-loading', () => {
    if (!isThere) after(ANSWER_LIMIT_MS, () => tell('silent'));
  });
  page.on('did-navigate', url => {
    // From the notice of a blocked page the student can only go back to the home page.
    isThere = !isStandIn(url) && !url.startsWith(renderProtocol.unSafe);
    mayDrawUntil = performance.now() + LOADING_LIMIT_MS;
    after(LOADING_LIMIT_MS, lookAtPage);
  });
  page.on('did-finish-load', () => {
    // Over a slow line the scripts have only come now, and a question that has waited for them is answered at once.
    mayDrawUntil = Math.max(mayDrawUntil, performance.now() + DRAWING_LIMIT_MS);
    after(DRAWING_LIMIT_MS, lookAtPage);
    inBackground('look for parts of the home page', lookForParts());
  });
  page.on('did-fail-load', ({ isMainFrame, code }) => {
    if (!isMainFrame) return;
    if (code === LOAD_ABORTED && !isThere) after(REPLACED_WITHIN_MS, () => page.isLoading || tell('lost'));
    else {
      // The connection was lost in the middle of the document. The part that has come is shown, but may be blank.
      mayDrawUntil = 0;
      after(DRAWING_LIMIT_MS, lookAtPage);
    }
  });
  page.on('process-gone', () => {
    isThere = false;
    expectLoad();
  });
  page.on('unresponsive', () => {
    hangs = true;
    // The scripts of a new page may keep a weak computer busy. Another load would begin anew and take as long.
    const rest = page.isLoading ? LOADING_LIMIT_MS : mayDrawUntil - performance.now();
    if (rest > 0) after(rest, lookAtPage);
    else tell('hangs');
  });
  page.on('responsive', () => {
    hangs = false;
  });
  page.on('destroyed', stop);
}

/** Whether there is anything to look at in the page. */
export const showsSomething = async (page: Page) => (await ask(page, SHOWS_SOMETHING)) ?? false;

/** Whether the network has failed while the page's scripts and styles came. The client's own pages need no network. */
export const lacksParts = async (page: Page) =>
  page.url.startsWith('http') && ((await ask(page, LACKS_PARTS)) ?? false);

/** Undefined if the page doesn't answer. */
const ask = (page: Page, question: string) =>
  withinLimit<boolean | undefined>(
    'look at the page',
    () => page.executeJavaScript<boolean>(question),
    undefined,
    BUSY_LIMIT_MS,
  );

const NEXT_PICTURE = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => done())))';

/** Settles when the page's next frame has been drawn, or after `limit` milliseconds. */
export async function whenDrawn(page: Page, limit: number): Promise<void> {
  await within(
    page.executeJavaScript(NEXT_PICTURE).catch(() => {}),
    limit,
  );
}

/**
 * Settles when the page shows some content, or after `limit` milliseconds. Pages first draw an empty layout, before
 * their data have come.
 */
export async function whenFilled(page: Page, limit: number): Promise<void> {
  const filled = `(async () => {
    for (const end = performance.now() + ${limit}; performance.now() < end; await ${NEXT_PICTURE})
      if (${SHOWS_SOMETHING}) return ${NEXT_PICTURE};
  })()`;
  await within(
    page.executeJavaScript(filled).catch(() => {}),
    limit,
  );
}
