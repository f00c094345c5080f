import { inBackground } from '../base/log/background';
import { renderProtocol } from '../config';
import { LOAD_ABORTED } from '../shell/tools/errors';
import type { Page } from '../shell/types';
import { askPage, DRAWING_LIMIT_MS, IS_REFUSAL, lacksParts, SHOWS_SOMETHING } from '../windows/page-content';
import { isErrorPage, isFallbackPage } from './home-address';

/**
 * Time for the host to send a document. The window is shown after five seconds, and must not stay empty much longer.
 */
const ANSWER_LIMIT_MS = 10_000;
/**
 * Time for a document to show something: its scripts may come over a slow line, or wait for the service's first answer.
 */
const LOADING_LIMIT_MS = 20_000;

/** When another load has replaced one that was aborted, it begins within this time. */
const REPLACED_WITHIN_MS = 500;

/**
 * "silent": the host sends no document. "blank": the document shows nothing, for example because its script is missing.
 * "partial": the connection has failed for scripts or style sheets of the document. "lost": the page's process has
 * ended while the document came; the engine reports that only as an aborted load. "hangs": a page that was there no
 * longer answers.
 */
export type Missing = 'silent' | 'blank' | 'partial' | 'lost' | 'hangs';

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
    const isFilled = await askPage(page, SHOWS_SOMETHING);
    // The bridge script hides a server's error page, and nothing else will come.
    const isRefusal = isFilled === false && (await askPage(page, IS_REFUSAL));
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
    isThere = !isFallbackPage(url) && !url.startsWith(renderProtocol.unSafe);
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
