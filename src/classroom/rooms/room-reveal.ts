import { inBackground } from '../../base/log/background';
import { EV2AppInitLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { sleep } from '../../base/tools/tasks';
import { DRAWING_LIMIT_MS, showsSomething } from '../../home/page-arrival';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { roomLaunch, SPLASH_LIMIT } from './launch-splash';
import { isReplaced, type MainWindow } from './main-window';
import { openRoom, type Room } from './open-room';
import { ask } from './question';
import { layOut } from './room-window';

/** A room that takes longer than this is covered by the splash. Milliseconds. */
const SOON = 700;
/** After this a student whose room isn't there is asked whether to go on waiting. Milliseconds. */
const PATIENCE = SOON + SPLASH_LIMIT;

/** A page that has said nothing by then hangs. Milliseconds. */
const SILENCE = 20_000;

/** The next room doesn't wait longer for a page that is busy. Milliseconds. */
const GROUND_LIMIT = 200;
/** A student who is led on sees an empty window for no longer than this. Milliseconds. */
const SLOW_SERVICE = 2500;

/** The host's, or the engine's own for a host that it couldn't reach. */
const IS_ERROR_PAGE = `performance.getEntriesByType('navigation')[0]?.responseStatus >= 400 ||
  location.protocol === 'chrome-error:'`;

/** A child can't read "Bad Gateway", and asked what to do needs no more than the question. */
const WITHOUT_ERROR_TEXT = `if (${IS_ERROR_PAGE}) document.documentElement.style.display = 'none'`;

const NOT_OPENED = {
  title: '教室还没有打开',
  msg: '网络好像不太顺畅，要再试一次吗？',
  confirmBtn: { text: '重新进入' },
  closeBtn: { text: '返回首页' },
};

const HANGS = { ...NOT_OPENED, title: '教室没有反应了', msg: '要重新进入教室吗？' };

/** A room comes into sight with its page. Where that takes its time, the student sees that the room is on its way. */
export function showWithPage(window: Window, { cover, show }: { cover(): void; show(): void }): void {
  // One that already covers the room before is given more time.
  if (!window.isVisible()) coverLater(window, cover);
  window.page.once('dom-ready', show);
}

function coverLater(window: Window, cover: () => void, after = SOON): void {
  const timer = setTimeout(cover, after);
  for (const end of ['dom-ready', 'destroyed'] as const) window.page.once(end, () => clearTimeout(timer));
}

/** Brings a room into sight with its page, and offers a way out of one that doesn't come or hangs. */
export function reveal(room: MainWindow, window: Window, url: string): void {
  const show = () => {
    layOut(window);
    roomLaunch.destroy();
    logArrival();
  };
  showWithPage(window, { cover: () => coverUntilThere(window), show });
  followLoads({ window, load: () => room.loadURL(url) });
  offerWayOut(window);
  room.onRoomView = page => {
    offerWayOut(window, page);
    followLoads(ownLoad(window, page));
  };
}

/** A load that a page has begun by itself. */
const ownLoad = (window: Window, page: Page): Arrival => ({
  window,
  page,
  isUnderway: true,
  load: () => page.loadURL(page.url).then(() => true, isReplaced),
});

/** Loads a room's page. One that loads anew, in the middle of its lesson or on the way there, can fail as it can at first. */
export function followLoads(first: Arrival): void {
  const { window, page = window.page } = first;
  let isOpening = false;
  let isOnItsWay = false;
  const follow = (arrival: Arrival) => {
    isOpening = true;
    const opened = openPage(arrival).finally(() => {
      isOpening = false;
      // A load that began meanwhile may still fail: what was looked at is the document before.
      if (isOnItsWay) followNext();
    });
    inBackground('page of the room', opened);
  };
  const followNext = () => {
    // Nobody sees what lies below the classroom.
    const isCovered = page === window.page && window.views.length > 0;
    if (!isOpening && !isCovered && !page.isDestroyed) follow(ownLoad(window, page));
  };
  page.on('did-start-loading', () => {
    isOnItsWay = true;
    followNext();
  });
  for (const end of ['dom-ready', 'did-stop-loading'] as const) {
    page.on(end, () => {
      isOnItsWay = false;
    });
  }
  follow(first);
}

/** The buttons of a page that hangs do nothing, the way out among them. The question goes when it answers again. */
export function offerWayOut(window: Window, page = window.page): void {
  const answers = () => page.executeJavaScript('true').then(Boolean, () => true);
  const offer = async () => {
    const goesOn = await ask(window, page, HANGS, answers);
    if (goesOn === false) window.close();
    // Its process is ended for that, and the room comes back as after any loss.
    else if (goesOn) await page.loadURL(page.url);
  };
  page.on('unresponsive', () => {
    const isCovered = page === window.page && window.views.length > 0;
    if (!isCovered) inBackground('question over a room that hangs', offer());
  });
}

/** Shows that a room is on its way. */
function coverUntilThere(window: Window): void {
  roomLaunch.launch({ remoteWin: window });
  layOut(window);
}

const GROUND = `(() => {
  for (let one = document.elementFromPoint(innerWidth / 2, 1); one; one = one.parentElement) {
    const { backgroundColor } = getComputedStyle(one);
    if (backgroundColor.startsWith('rgb(')) return backgroundColor;
  }
})()`;

/** The colour that lies behind all that a page shows. */
export const groundOf = (page: Page): Promise<string | undefined> =>
  page.executeJavaScript<string | undefined>(GROUND).catch(() => undefined);

/**
 * The next room's window lies over the one that is being left, in its colour: between two dark rooms anything bright would
 * be a flash, also the splash. So that comes only when the service is slow to let him in.
 */
export async function leadOn({ page }: Room, next: Window): Promise<void> {
  const color = await within(groundOf(page()), GROUND_LIMIT);
  if (next.isDestroyed) return;
  if (color) next.setBackgroundColor(color);
  layOut(next);
  coverLater(next, () => coverUntilThere(next), SLOW_SERVICE);
}

function logArrival(): void {
  const now = Date.now();
  const asked = appState.getState(STATE.PERFORMANCE.GO_CLASS_START) || now;
  EV2AppInitLog.info('融合 - 进教室流程： bw 展示', now);
  EV2AppInitLog.info('融合 - 进教室流程： 进教室action - bw 展示', (now - asked) / 1000);
}

interface Arrival {
  window: Window;
  /** The window's own, or that of a view over it. */
  page?: Page;
  isUnderway?: boolean;
  /** Answers whether a page has come. */
  load(): Promise<boolean>;
}

/** Tries until the page is there, or until the student has had enough. */
export async function openPage({
  window,
  page = window.page,
  isUnderway = false,
  load,
}: Arrival): Promise<void> {
  let hasCome = await arrives(page, isUnderway ? undefined : load);
  // Whoever has left meanwhile is at home and misses nothing.
  const isWanted = () => !page.isDestroyed && !openRoom.hasLeft(window);
  const isMissing = async () => isWanted() && !(hasCome && (await isRoom(window, page))) && isWanted();
  while (await isMissing()) {
    roomLaunch.destroy();
    layOut(window);
    inBackground('text of an error page', page.executeJavaScript(WITHOUT_ERROR_TEXT));
    // A weak computer may take long to draw a room whose document is there.
    const isDrawn = async () => hasCome && !(await isErrorPage(page)) && showsSomething(page);
    const goesOn = await ask(window, page, NOT_OPENED, isDrawn);
    if (goesOn === false) return window.close();
    // The question goes away by itself when a page comes after all.
    hasCome = goesOn === undefined || (await arrives(page, load));
  }
}

/** False for a failure, and for a page of which nothing has come in all that time. */
function arrives(page: Page, load?: () => Promise<boolean>): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(false), PATIENCE);
    const settle = (isThere: boolean) => {
      clearTimeout(timer);
      resolve(isThere);
    };
    page.once('dom-ready', () => settle(true));
    if (load) inBackground('room page', load().then(settle));
    // A load of the page's own may bring no document, as a download does: what is shown then decides.
    else page.once('did-stop-loading', () => queueMicrotask(() => page.isLoading || settle(true)));
  });
}

/** A host that has trouble may send an error page, or half of the room's. */
async function isRoom(window: Window, page: Page): Promise<boolean> {
  if (await isErrorPage(page)) return false;
  await sleep(DRAWING_LIMIT_MS);
  if (page.isDestroyed) return false;
  if (page === window.page && window.views.length > 0) return true;
  // It may have loaded anew meanwhile.
  return (await showsSomething(page)) && !(await isErrorPage(page));
}

/**
 * A page that loads anew at this moment is asked again: it answers when its next document is there. One that hangs never
 * makes room for that, and is no room either.
 */
async function isErrorPage(page: Page): Promise<boolean> {
  const look = () => page.executeJavaScript<boolean>(IS_ERROR_PAGE);
  const answer = await within(look().catch(look), SILENCE);
  return answer === null || answer;
}
