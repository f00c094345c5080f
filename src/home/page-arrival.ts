import { withinLimit } from '../base/log/within-limit';
import { LOAD_ABORTED } from '../shell/tools/errors';
import { within } from '../shell/tools/time-limit';
import type { Page } from '../shell/types';
import { isErrorPage, isStandIn } from './home-address';

/** The window is shown after five seconds at the latest; nobody looks at an empty one for much longer. */
const ANSWER_LIMIT_MS = 10_000;
/** The page's scripts may still be on their way over a slow line, or wait for the service's first answer. */
const LOADING_LIMIT_MS = 20_000;
/** Scripts draw a page right after it has loaded. */
export const DRAWING_LIMIT_MS = 3000;
/** A weak computer may be busy with the page's scripts for a while. */
const BUSY_LIMIT_MS = 10_000;

/** Another load begins at once where it takes the place of the last one. */
const REPLACED_WITHIN_MS = 500;

/**
 * "silent": the host sends no document. "blank": the document shows nothing, as one without its script does. "lost": the
 * page's process has ended as the document came, which the engine tells by an aborted load alone.
 */
export type Missing = 'silent' | 'blank' | 'lost';

const SHOWS_SOMETHING = `Boolean(document.body?.innerText.trim()) ||
  [...document.querySelectorAll('img, svg, canvas, video, iframe, embed')].some(one => one.clientWidth > 50)`;

/** Tells when the home page doesn't come. While it is there, the next page may take its time. */
export function watchArrival(page: Page, tell: (what: Missing) => void): void {
  let isThere = false;
  let timer: NodeJS.Timeout | undefined;
  let mayDrawUntil = 0;
  const stop = () => clearTimeout(timer);
  const after = (limit: number, look: () => void) => {
    stop();
    timer = setTimeout(look, limit);
  };
  const lookAtPage = async () => {
    const { url } = page;
    // The client's own last resort comes from the disk: a busy computer shows it later, another load would not help.
    if (isErrorPage(url)) return;
    if ((await showsSomething(page)) || page.isDestroyed || page.url !== url) return;
    if (performance.now() < mayDrawUntil) after(DRAWING_LIMIT_MS, lookAtPage);
    else tell('blank');
  };

  // A load that the engine never begins announces nothing.
  const expectLoad = () => after(LOADING_LIMIT_MS, () => tell('silent'));

  expectLoad();
  page.on('did-start-loading', () => {
    if (!isThere) after(ANSWER_LIMIT_MS, () => tell('silent'));
  });
  page.on('did-navigate', url => {
    isThere = !isStandIn(url);
    mayDrawUntil = performance.now() + LOADING_LIMIT_MS;
    after(LOADING_LIMIT_MS, lookAtPage);
  });
  page.on('did-finish-load', () => after(DRAWING_LIMIT_MS, lookAtPage));
  page.on('did-fail-load', ({ isMainFrame, code }) => {
    if (!isMainFrame) return;
    if (code === LOAD_ABORTED && !isThere) after(REPLACED_WITHIN_MS, () => page.isLoading || tell('lost'));
    else {
      // The host went down in the middle of the document, which is shown as far as it has come.
      mayDrawUntil = 0;
      after(DRAWING_LIMIT_MS, lookAtPage);
    }
  });
  page.on('process-gone', () => {
    isThere = false;
    expectLoad();
  });
  page.on('destroyed', stop);
}

/** Whether there is anything to look at in the page. */
export const showsSomething = (page: Page) =>
  withinLimit(
    'look at the page',
    () => page.executeJavaScript<boolean>(SHOWS_SOMETHING),
    false,
    BUSY_LIMIT_MS,
  );

const NEXT_PICTURE = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => done())))';

/** Settles when the page's next picture is on the screen, or after `limit` milliseconds. */
export async function whenDrawn(page: Page, limit: number): Promise<void> {
  await within(
    page.executeJavaScript(NEXT_PICTURE).catch(() => {}),
    limit,
  );
}

/**
 * Settles when there is something to look at on the screen, or after `limit` milliseconds: pages draw their frame before
 * they know what goes into it.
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
