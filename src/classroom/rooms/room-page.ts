/** Watches a room's page until the room is left. If the page doesn't load, or hangs, the student is asked what to do. */
import { inBackground } from '../../base/log/background';
import { sleep } from '../../base/tools/tasks';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import {
  DRAWING_LIMIT_MS,
  hasAnimations,
  IS_ERROR_RESPONSE_SCRIPT,
  lacksScriptsOrStyles,
  showsSomething,
} from '../../windows/page-content';
import { activeRoom } from './active-room';
import { askStudent } from './ask-student';
import { roomSplash, SPLASH_AFTER_MS, SPLASH_LIMIT_MS } from './launch-splash';
import { isLoadReplaced } from './main-window';
import { showRoomWindow } from './room-window';

/** After this, a student whose room isn't there is asked whether to go on waiting. */
const ARRIVAL_LIMIT_MS = SPLASH_AFTER_MS + SPLASH_LIMIT_MS;

/**
 * The same if the room's page is there, but shows only that it is still loading. A page that was requested again gets this
 * time, too, and with each further request 20 seconds more.
 */
const LOADING_LIMIT_MS = 20_000;

/** A page that hasn't answered a script after this time hangs. */
const SCRIPT_LIMIT_MS = 20_000;

/** True in an error page: one that the server has sent, or the engine's own for a server that it couldn't reach. */
const IS_ERROR_PAGE_SCRIPT = `${IS_ERROR_RESPONSE_SCRIPT} || location.protocol === 'chrome-error:'`;

/** Hides the text of an error page. A child can't understand "Bad Gateway", and the question over it is enough. */
const HIDE_ERROR_SCRIPT = `if (${IS_ERROR_PAGE_SCRIPT}) document.documentElement.style.display = 'none'`;

const NOT_OPENED_QUESTION = {
  title: '教室还没有打开',
  msg: '网络好像不太顺畅，要再试一次吗？',
  confirmBtn: { text: '重新进入' },
  closeBtn: { text: '返回首页' },
};

const HANGING_QUESTION = { ...NOT_OPENED_QUESTION, title: '教室没有反应了', msg: '要重新进入教室吗？' };

interface PageLoad {
  window: Window;
  /** The window's own, or that of a view over it. */
  page?: Page;
  /** Resolves to whether a page has come. Missing if the page has begun the load by itself. */
  load?(): Promise<boolean>;
}

/**
 * Loads a room's page, and asks the student what to do if that fails. Does the same whenever the page reloads or hangs,
 * during the lesson or on the way there.
 */
export function followPage(firstLoad: PageLoad): void {
  const { window, page = window.page } = firstLoad;
  let isOpening = false;
  let isOnItsWay = false;
  const follow = (pageLoad: PageLoad) => {
    isOpening = true;
    const opening = openPage(pageLoad).finally(() => {
      isOpening = false;
      // Another load has begun meanwhile and may fail. So far only the document before it has been checked.
      if (isOnItsWay) followNext();
    });
    inBackground('page of the room', opening);
  };
  const followNext = () => {
    if (!isOpening && !isCovered(window, page) && !page.isDestroyed) follow({ window, page });
  };
  page.on('did-start-loading', () => {
    isOnItsWay = true;
    followNext();
  });
  for (const event of ['dom-ready', 'did-stop-loading'] as const) {
    page.on(event, () => {
      isOnItsWay = false;
    });
  }
  follow(firstLoad);
  offerWayOut(window, page);
}

/**
 * Asks the student whether to enter again when a room's page hangs: none of its buttons work then, not even the one to
 * leave. The question disappears when the page answers again.
 */
function offerWayOut(window: Window, page: Page): void {
  const isAnswering = () => page.executeJavaScript('true').then(Boolean, () => true);
  const offerReload = async () => {
    const hasConfirmed = await askStudent(window, page, HANGING_QUESTION, isAnswering);
    if (hasConfirmed === false) window.close();
    if (!hasConfirmed) return;
    // Cancels an attempt to close the window that the page has left without an answer.
    if (activeRoom.current) activeRoom.current.isBeingClosed = false;
    // This ends the process that hangs, so the room comes back as after a crash.
    await page.loadURL(page.url);
  };
  page.on('unresponsive', () => {
    if (!isCovered(window, page)) inBackground('question over a room that hangs', offerReload());
  });
}

/** The window's own page can't be seen while the classroom's view covers it, so its failures don't matter. */
const isCovered = (window: Window, page: Page) => page === window.page && window.views.length > 0;

/** Tries until the page is there, or until the student has had enough. */
export async function openPage({ window, page = window.page, load }: PageLoad): Promise<void> {
  const loadAgain = load ?? (() => page.loadURL(page.url).then(() => true, isLoadReplaced));
  // A load that the page has begun itself may end without a new document, as a download does.
  let hasNewDocument = load !== undefined;
  page.once('dom-ready', () => {
    hasNewDocument = true;
  });
  let hasCome = await waitForDocument(page, load);
  // A student who has left the room meanwhile is at home, and isn't asked anything.
  const isWanted = () => !page.isDestroyed && !activeRoom.hasLeft(window);
  // Without its styles a classroom can't be used. It is loaded again only once, because they may never come.
  if (
    hasCome &&
    hasNewDocument &&
    (await lacksScriptsOrStyles(page)) &&
    isWanted() &&
    !isCovered(window, page)
  )
    hasCome = await waitForDocument(page, loadAgain);
  const isMissing = async () => {
    if (!isWanted()) return false;
    const isThere = hasCome && (await isRoom(window, page));
    return !isThere && isWanted();
  };
  const allowRetry = createRetryLimit(page);
  while (await isMissing()) {
    roomSplash.destroy();
    showRoomWindow(window);
    inBackground('text of an error page', page.executeJavaScript(HIDE_ERROR_SCRIPT));
    // A weak computer may take long to draw a room whose document is there.
    const isDrawn = async () => hasCome && !(await isErrorPage(page)) && showsSomething(page);
    const hasConfirmed = await askStudent(window, page, NOT_OPENED_QUESTION, isDrawn);
    if (hasConfirmed === false) return window.close();
    // The question goes away by itself when a page comes after all.
    if (hasConfirmed === undefined) hasCome = true;
    else hasCome = await waitForDocument(page, allowRetry(hasCome) ? loadAgain : undefined);
  }
}

/**
 * The function returned is called each time the student wants to try again. It tells whether to send another request for the
 * page. The first one may have been lost with its connection. But a slow server still works on the second: if each press sent
 * another one, the student would never get in.
 */
function createRetryLimit(page: Page): (hasCome: boolean) => boolean {
  let requestedAt = 0;
  let limitMs = 0;
  return hasCome => {
    const isUnderWay = !hasCome && page.isLoading;
    if (isUnderWay && performance.now() - requestedAt < limitMs) return false;
    requestedAt = performance.now();
    limitMs = isUnderWay ? limitMs + LOADING_LIMIT_MS : LOADING_LIMIT_MS;
    return true;
  };
}

/** Resolves to whether a document has come. It is false if the load fails, or takes longer than `ARRIVAL_LIMIT_MS`. */
function waitForDocument(page: Page, load?: () => Promise<boolean>): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(false), ARRIVAL_LIMIT_MS);
    const settle = (isThere: boolean) => {
      clearTimeout(timer);
      resolve(isThere);
    };
    page.once('dom-ready', () => settle(true));
    if (load) inBackground('room page', load().then(settle));
    // A load that the page has begun itself may end without a document, as a download does. The caller then checks the
    // document that is shown.
    else page.once('did-stop-loading', () => queueMicrotask(() => page.isLoading || settle(true)));
  });
}

/** Whether the page shows a room. A server in trouble may send an error page, or only half of the room's page. */
async function isRoom(window: Window, page: Page): Promise<boolean> {
  if (await isErrorPage(page)) return false;
  const deadline = performance.now() + LOADING_LIMIT_MS;
  do {
    await sleep(DRAWING_LIMIT_MS);
    if (page.isDestroyed) return false;
    if (isCovered(window, page)) return true;
    // It may have loaded anew meanwhile.
    if (await showsSomething(page)) return !(await isErrorPage(page));
  } while (performance.now() < deadline && (await hasAnimations(page)));
  return false;
}

/**
 * Whether the page shows an error page. If the page reloads at this moment, the script fails and is run once more, in
 * the next document. A page that hangs never answers, and counts as an error page.
 */
async function isErrorPage(page: Page): Promise<boolean> {
  const checkPage = () => page.executeJavaScript<boolean>(IS_ERROR_PAGE_SCRIPT);
  const isError = await within(checkPage().catch(checkPage), SCRIPT_LIMIT_MS);
  return isError === null || isError;
}
