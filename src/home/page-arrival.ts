import { inBackground } from '../base/log/background';
import { renderProtocol } from '../config';
import { LOAD_ABORTED } from '../shell/tools/errors';
import type { Page } from '../shell/types';
import {
  DRAWING_LIMIT_MS,
  evaluateInPage,
  IS_ERROR_RESPONSE_SCRIPT,
  lacksScriptsOrStyles,
  SHOWS_SOMETHING_SCRIPT,
} from '../windows/page-content';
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
export type ArrivalProblem = 'silent' | 'blank' | 'partial' | 'lost' | 'hangs';

/**
 * Reports when the home page doesn't appear. While a home page is shown, the host may take longer for the next
 * document.
 */
export function watchArrival(page: Page, report: (problem: ArrivalProblem) => void): void {
  let isHomeShown = false;
  let timer: NodeJS.Timeout | undefined;
  let drawingDeadline = 0;
  let isHanging = false;
  const stopTimer = () => clearTimeout(timer);
  const runAfter = (limitMs: number, check: () => void) => {
    stopTimer();
    timer = setTimeout(check, limitMs);
  };
  const checkPage = async () => {
    const { url } = page;
    // The error page comes from the disk. A busy computer may show it late, but another load would not help.
    if (isErrorPage(url)) return;
    const isFilled = await evaluateInPage(page, SHOWS_SOMETHING_SCRIPT);
    // The bridge script hides a server's error page, and nothing else will come.
    const isRefusal = isFilled === false && (await evaluateInPage(page, IS_ERROR_RESPONSE_SCRIPT));
    if (isFilled || page.isDestroyed || page.url !== url) return;
    // A page can't answer while it shows a dialog or the printer's window.
    const isShowingDialog = isFilled === undefined && !isHanging;
    if (isShowingDialog || (performance.now() < drawingDeadline && !isRefusal))
      runAfter(DRAWING_LIMIT_MS, checkPage);
    else report('blank');
  };

  const checkParts = async () => {
    const { url } = page;
    if ((await lacksScriptsOrStyles(page)) && page.url === url) report('partial');
  };

  // Called before the first event, because a load that the engine never begins emits none.
  const expectLoad = () => runAfter(LOADING_LIMIT_MS, () => report('silent'));

  expectLoad();
  page.on('did-start-loading', () => {
    if (!isHomeShown) runAfter(ANSWER_LIMIT_MS, () => report('silent'));
  });
  page.on('did-navigate', url => {
    // From the notice of a blocked page the student can only go back to the home page.
    isHomeShown = !isFallbackPage(url) && !url.startsWith(renderProtocol.unSafe);
    drawingDeadline = performance.now() + LOADING_LIMIT_MS;
    runAfter(LOADING_LIMIT_MS, checkPage);
  });
  page.on('did-finish-load', () => {
    // Over a slow line the scripts have arrived only now. A check that has waited for them ends at once, before the page
    // has drawn anything.
    drawingDeadline = Math.max(drawingDeadline, performance.now() + DRAWING_LIMIT_MS);
    runAfter(DRAWING_LIMIT_MS, checkPage);
    inBackground('look for parts of the home page', checkParts());
  });
  page.on('did-fail-load', ({ isMainFrame, code }) => {
    if (!isMainFrame) return;
    if (code === LOAD_ABORTED && !isHomeShown)
      runAfter(REPLACED_WITHIN_MS, () => page.isLoading || report('lost'));
    else {
      // The connection was lost in the middle of the document. The part that has come is shown, but may be blank.
      drawingDeadline = 0;
      runAfter(DRAWING_LIMIT_MS, checkPage);
    }
  });
  page.on('process-gone', () => {
    isHomeShown = false;
    expectLoad();
  });
  page.on('unresponsive', () => {
    isHanging = true;
    // The scripts of a new page may keep a weak computer busy. Another load would begin anew and take as long.
    const remainingMs = page.isLoading ? LOADING_LIMIT_MS : drawingDeadline - performance.now();
    if (remainingMs > 0) runAfter(remainingMs, checkPage);
    else report('hangs');
  });
  page.on('responsive', () => {
    isHanging = false;
  });
  page.on('destroyed', stopTimer);
}
