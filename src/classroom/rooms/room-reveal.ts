import { inBackground } from '../../base/log/background';
import { category } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { sleep } from '../../base/tools/tasks';
import { DRAWING_LIMIT_MS, showsSomething } from '../../home';
import type { Window } from '../../shell/types';
import { roomLaunch, SPLASH_LIMIT } from './launch-splash';
import type { MainWindow } from './main-window';
import { ask } from './question';
import { layOut } from './room-window';

const EV2AppInitLog = category('EV2AppInit');

/** A page that comes sooner needs no splash before it (ms). */
const SOON = 700;
/** Where the splash ends, the student may choose not to wait any longer (ms). */
const PATIENCE = SOON + SPLASH_LIMIT;

const IS_ERROR_PAGE = `performance.getEntriesByType('navigation')[0]?.responseStatus >= 400`;

const NOT_OPENED = {
  title: '教室还没有打开',
  msg: '网络好像不太顺畅，要再试一次吗？',
  confirmBtn: { text: '重新进入' },
  closeBtn: { text: '返回首页' },
};

/** Loads a room's page. The room comes into sight with it; until then the student sees that it is on its way. */
export function reveal(room: MainWindow, window: Window, url: string): void {
  const timer = setTimeout(() => coverUntilThere(window), SOON);
  window.once('closed', () => clearTimeout(timer));
  window.page.once('dom-ready', () => {
    clearTimeout(timer);
    layOut(window);
    roomLaunch.destroy();
    logArrival();
  });
  inBackground(
    'room page',
    openPage(
      window,
      () => room.loadURL(url),
      () => room.isLeft,
    ),
  );
}

/** Shows that a room is on its way. */
export function coverUntilThere(window: Window): void {
  roomLaunch.launch({ remoteWin: window });
  layOut(window);
}

function logArrival(): void {
  const now = Date.now();
  const asked = appState.getState(STATE.PERFORMANCE.GO_CLASS_START) || now;
  EV2AppInitLog.info('融合 - 进教室流程： bw 展示', now);
  EV2AppInitLog.info('融合 - 进教室流程： 进教室action - bw 展示', (now - asked) / 1000);
}

/**
 * Tries until the page is there, or until the student has had enough. `load` answers whether a page has come. Whoever has
 * left meanwhile is at home and misses nothing.
 */
export async function openPage(
  window: Window,
  load: () => Promise<boolean>,
  hasLeft = () => window.isDestroyed,
): Promise<void> {
  let hasCome = await arrives(window, load);
  const isMissing = async () => !(hasCome && (await isRoom(window))) && !hasLeft();
  while (await isMissing()) {
    roomLaunch.destroy();
    layOut(window);
    // A weak computer may take long to draw a room whose document is there.
    const isDrawn = async () => hasCome && !(await isErrorPage(window)) && showsSomething(window.page);
    const goesOn = await ask(window, NOT_OPENED, isDrawn);
    if (goesOn === false) return window.close();
    // The question goes away by itself when a page comes after all.
    hasCome = goesOn === undefined || (await arrives(window, load));
  }
}

/** False for a failure, and for a page of which nothing has come in all that time. */
function arrives(window: Window, load: () => Promise<boolean>): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(false), PATIENCE);
    const settle = (isThere: boolean) => {
      clearTimeout(timer);
      resolve(isThere);
    };
    window.page.once('dom-ready', () => settle(true));
    inBackground('room page', load().then(settle));
  });
}

/** A host that has trouble may send an error page, or half of the room's. */
async function isRoom(window: Window): Promise<boolean> {
  if (await isErrorPage(window)) return false;
  await sleep(DRAWING_LIMIT_MS);
  return window.views.length > 0 || showsSomething(window.page);
}

const isErrorPage = ({ page }: Window) => page.executeJavaScript<boolean>(IS_ERROR_PAGE);
