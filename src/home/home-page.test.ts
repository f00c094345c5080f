import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakeWindow, fakeShell, made, resetFakeShell } from '../../test/support/fake-shell';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig, studentAppConfig } from '../config';
import { baseCheckWork } from '../monitoring/system/network-check';
import {
  followHomePage,
  goOffline,
  goOnline,
  reloadHomePage,
  showLoadFailure,
  takeStorageSnapshot,
} from './home-page';
import { windowAdapter } from './home-windows';
import { beforeClassBvManager } from './views/before-class-view-manager';

vi.mock('../shell', async () => (await import('../../test/support/fake-shell')).fakeShell);

const ONLINE = expect.stringContaining(runtimeConfig.appMainHome);
const OFFLINE = runtimeConfig.appOfflineMainHome;
const ERROR = renderProtocol.programError;

let home: FakeWindow;
let loaded: string[];
/** What the home page's host answers; 0: nothing. */
let status: number;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(baseCheckWork, 'checkHttpStatus').mockResolvedValue(true);
  resetFakeShell();
  appState.reset();
  localData.del('offlineCachOrErrorPage');
  loaded = [];
  status = 200;
  home = fakeShell.windows.create();
  home.page.url = 'https://home.example/';
  home.page.answer = () => true;
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_ID, home.id);
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, home.page.url);
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  vi.spyOn(windowAdapter, 'beforeClassLoadURL').mockImplementation(url => {
    loaded.push(url);
    home.page.url = url;
    appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, url);
    home.page.emit('did-navigate', url);
  });
  Object.assign(fakeShell.network, {
    request: async () => {
      if (!status) throw new Error('nobody there');
      return { status };
    },
  });
  followHomePage(home);
});

afterEach(() => {
  home.destroy();
  vi.useRealTimers();
});

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

function openClassroom() {
  appState.setState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD, true);
  home.hide();
  return fakeShell.windows.create();
}

test('without a network the offline page stays until the home page answers, not only the router', async () => {
  status = 0;
  goOffline(home.id);
  expect(home.page.scripts).toEqual([expect.stringContaining('qelLocalStorage')]);
  goOnline();
  await seconds(20);
  expect(loaded).toEqual([OFFLINE]);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('offline');
  status = 200;
  await seconds(3);
  expect(loaded).toEqual([OFFLINE, ONLINE]);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('online');
});

test.each([
  ['offline', OFFLINE, goOnline],
  ['error', ERROR, reloadHomePage],
])('the button of the %s page asks at once, and once for each answer', async (_name, page, press) => {
  if (page === OFFLINE) goOffline(home.id);
  else showLoadFailure(home.page);
  press();
  press();
  await seconds(0);
  expect(loaded).toEqual([page, ONLINE]);
});

test('a student who is back already keeps the page that he has', async () => {
  goOffline(home.id);
  let answer = (_found: { status: number }) => {};
  Object.assign(fakeShell.network, { request: () => new Promise(resolve => (answer = resolve)) });
  await seconds(3);
  localData.set('offlineCachOrErrorPage', { state: 'yes' });
  reloadHomePage();
  expect(loaded).toEqual([OFFLINE, ONLINE]);
  answer({ status: 200 });
  await seconds(10);
  expect(loaded).toEqual([OFFLINE, ONLINE]);
});

test('a page that cannot be loaded gives way to the error page, and comes back when its host does', async () => {
  status = 502;
  showLoadFailure(home.page);
  await seconds(10);
  status = 200;
  await seconds(3);
  expect(loaded).toEqual([ERROR, ONLINE]);
});

test('a page that loads and shows nothing is tried again by the student alone', async () => {
  home.page.answer = () => false;
  home.page.emit('did-navigate', home.page.url);
  home.page.emit('did-finish-load');
  await seconds(20);
  expect(loaded).toEqual([]);
  await seconds(3);
  expect(loaded).toEqual([ERROR]);
  home.page.answer = () => true;
  await seconds(30);
  expect(loaded).toEqual([ERROR]);
  reloadHomePage();
  await seconds(0);
  expect(loaded).toEqual([ERROR, ONLINE]);
});

test.each([
  ['the home page, whose host answers,', 200, 'https://home.example/', [ERROR]],
  ['the home page, whose host has gone,', 0, 'https://home.example/', [ERROR, OFFLINE]],
  ['the page with his lessons', 0, OFFLINE, [ERROR]],
])('nothing else answers, and %s is blank: the student is led in no circle', async (_, now, url, pages) => {
  vi.mocked(baseCheckWork.checkHttpStatus).mockResolvedValue(false);
  status = now;
  home.page.url = url;
  home.page.answer = () => url !== OFFLINE && home.page.url === OFFLINE;
  home.page.emit('did-navigate', url);
  await seconds(60);
  expect(loaded).toEqual(pages);
});

test('a host that never answers the first question leads to the error page; a later page may take its time', async () => {
  home.page.emit('did-start-loading');
  await seconds(10);
  expect(loaded).toEqual([ERROR]);
  await seconds(3);
  expect(loaded).toEqual([ERROR, ONLINE]);
  home.page.emit('did-start-loading');
  await seconds(30);
  expect(loaded).toEqual([ERROR, ONLINE]);
});

test('a page that lost its process as it came is loaded again, but not one that another has replaced', async () => {
  const abort = () =>
    home.page.emit('did-fail-load', { code: -3, description: 'ERR_ABORTED', url: '', isMainFrame: true });
  const first = home.page.url;
  abort();
  home.page.emit('did-start-loading');
  await seconds(1);
  expect(loaded).toEqual([]);
  abort();
  await seconds(1);
  expect(loaded).toEqual([first]);
});

test('a load that the engine never begins leads to the error page', async () => {
  await seconds(20);
  expect(loaded).toEqual([ERROR]);
});

test('what goes wrong during a class is made up for after it', async () => {
  const heard = vi.fn();
  globalEventHub.on(IAppGlobalEventEnumV2.APP_OFFLINE, heard);
  const room = openClassroom();
  goOffline(home.id);
  expect([loaded, heard.mock.calls.length]).toEqual([[], 1]);
  room.destroy();
  home.show();
  await seconds(3);
  expect(loaded).toEqual([OFFLINE, ONLINE]);

  const nextRoom = openClassroom();
  showLoadFailure(nextRoom.page);
  home.show();
  expect(loaded).toHaveLength(2);
  showLoadFailure(home.page);
  expect(loaded).toHaveLength(2);
  nextRoom.destroy();
  home.show();
  expect(loaded).toEqual([OFFLINE, ONLINE, ONLINE]);
});

test.each([
  ['is still away', () => {}, [OFFLINE]],
  ['is back', goOnline, []],
])(
  'a game goes on without a network; when it ends and the network %s, home is right',
  async (_, happens, pages) => {
    const heard = vi.fn();
    globalEventHub.on(IAppGlobalEventEnumV2.APP_OFFLINE, heard);
    studentAppConfig._bootstrap();
    beforeClassBvManager.setBW(home);
    const game = await beforeClassBvManager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' });
    goOffline(home.id);
    goOffline(home.id);
    home.hide();
    home.show();
    expect([loaded, heard.mock.calls]).toEqual([[], []]);
    happens();
    await beforeClassBvManager.destroyBrowserView(game!.id);
    expect(loaded).toEqual(pages);
    expect(heard).toHaveBeenCalledTimes(pages.length);
  },
);

test('a downloaded lesson goes on when the network is back; home is online when the student is', async () => {
  status = 0;
  goOffline(home.id);
  home.page.url = `${OFFLINE}#/cache`;
  goOffline(home.id);
  const room = openClassroom();
  status = 200;
  goOnline();
  await seconds(30);
  expect(loaded).toEqual([OFFLINE]);
  room.destroy();
  home.show();
  await seconds(0);
  expect(loaded).toEqual([OFFLINE, ONLINE]);
});

test('without a network the error page leads back to the downloaded lessons', async () => {
  status = 0;
  goOffline(home.id);
  for (let loss = 0; loss < 2; loss++) {
    home.page.emit('process-gone', { reason: 'crashed' });
    await seconds(3);
  }
  expect(loaded.at(-1)).toBe(ERROR);
  reloadHomePage();
  expect(loaded.at(-1)).toBe(OFFLINE);
});

test('what the home page has stored is taken from no other page', () => {
  takeStorageSnapshot(home.page);
  for (const url of [OFFLINE, `${OFFLINE}#/cache`, ERROR]) {
    home.page.url = url;
    takeStorageSnapshot(home.page);
  }
  expect(home.page.scripts).toHaveLength(1);
});

test('a page that hangs is loaded anew in front of the student, and behind a class left alone: they share a process', () => {
  home.hide();
  home.page.emit('unresponsive');
  expect(loaded).toEqual([]);
  home.show();
  home.page.emit('unresponsive');
  expect(loaded).toEqual(['https://home.example/']);
});

test('whoever comes home from classes that died, and took the page along, finds it', async () => {
  for (const seen of [home.hide, home.show]) {
    seen.call(home);
    home.page.emit('process-gone', { reason: 'crashed' });
    await seconds(3);
  }
  expect(loaded).toEqual(['https://home.example/', 'https://home.example/']);
});

test('a lost page is loaded again; after a second loss in front of the student there is a notice', async () => {
  const lose = async (pause = 3) => {
    home.page.emit('process-gone', { reason: 'crashed' });
    await seconds(pause);
  };
  // The window's own process follows the page's: that is one loss.
  await lose(0.1);
  await lose();
  expect(loaded.splice(0)).toEqual(['https://home.example/', 'https://home.example/']);
  openClassroom();
  await lose();
  await lose();
  expect(loaded).toEqual([]);
  made.windows.at(-1)!.destroy();
  home.show();
  expect(loaded).toEqual([ONLINE]);
  await lose();
  await lose();
  expect(loaded.slice(1)).toEqual([ONLINE, ERROR]);
});

test('a view that cannot be loaded does not take the home page with it', () => {
  showLoadFailure(fakeShell.windows.createView().page);
  expect(loaded).toEqual([]);
});

test('the home page is loaded anew only when a page says that it is none', () => {
  reloadHomePage();
  expect(loaded).toEqual([]);
  localData.set('offlineCachOrErrorPage', { state: 'yes' });
  reloadHomePage();
  expect(loaded).toEqual([ONLINE]);
});

test('an error page that a busy computer is slow to draw is left alone, and the way back stays open', async () => {
  status = 0;
  showLoadFailure(home.page);
  home.page.answer = () => false;
  await seconds(40);
  expect(loaded).toEqual([ERROR]);
  status = 200;
  await seconds(3);
  expect(loaded).toEqual([ERROR, ONLINE]);
});
