import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { created, type FakeWindow, fakeShell, resetFakeShell } from '../../test/support/fake-shell';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { shellCookies } from '../base/http/cookies';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig, studentAppConfig } from '../config';
import { baseCheckWork } from '../monitoring/system/network-check';
import { SESSION_COOKIE } from '../vocabulary';
import { launchWindow } from '../windows/launch-window';
import { HomePage, takeStorageSnapshot } from './home-page';
import { beforeClassBvManager } from './views/before-class-view-manager';
import { windowAdapter } from './window-adapter';

const ONLINE_URL = expect.stringContaining(runtimeConfig.appMainHome!);
const OFFLINE_URL = runtimeConfig.appOfflineMainHome;
const ERROR_URL = renderProtocol.programError;

let home: FakeWindow;
let homePage: HomePage;
let loadedUrls: string[];
/** What the home page's host answers; 0: nothing. */
let status: number;
/** How often it was asked. */
let requestCount: number;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(baseCheckWork, 'checkHttpStatus').mockResolvedValue(true);
  resetFakeShell();
  appState.reset();
  localData.del('offlineCachOrErrorPage');
  loadedUrls = [];
  status = 200;
  requestCount = 0;
  home = fakeShell.windows.create();
  home.page.url = 'https://home.example/';
  home.page.answer = () => true;
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_ID, home.id);
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, home.page.url);
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  vi.spyOn(windowAdapter, 'beforeClassLoadURL').mockImplementation(url => {
    loadedUrls.push(url);
    home.page.url = url;
    appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, url);
    home.page.emit('did-navigate', url);
  });
  Object.assign(fakeShell.network, {
    request: async () => {
      requestCount++;
      if (!status) throw new Error('nobody there');
      return { status };
    },
  });
  homePage = new HomePage(home);
});

afterEach(() => {
  home.destroy();
  vi.useRealTimers();
});

const passSeconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

function openClassroom() {
  appState.setState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD, true);
  home.hide();
  return fakeShell.windows.create();
}

test('a home page that fails behind the launch window is replaced at once', () => {
  studentAppConfig._bootstrap();
  launchWindow.bootstrap();
  appState.setState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD, true);
  homePage.showLoadFailure(home.page);
  expect(loadedUrls).toEqual([ERROR_URL]);
});

test('the offline page stays until the home page answers, even when the network is reported as back', async () => {
  status = 0;
  homePage.goOffline(home.id);
  expect(home.page.scripts).toEqual([expect.stringContaining('qelLocalStorage')]);
  homePage.goOnline();
  await passSeconds(20);
  expect(loadedUrls).toEqual([OFFLINE_URL]);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('offline');
  status = 200;
  await passSeconds(3);
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL]);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('online');
});

test.each([
  ['offline', OFFLINE_URL, () => homePage.goOnline()],
  ['error', ERROR_URL, () => homePage.reload()],
])('two clicks on the button of the %s page load the home page once', async (_name, pageUrl, press) => {
  if (pageUrl === OFFLINE_URL) homePage.goOffline(home.id);
  else homePage.showLoadFailure(home.page);
  press();
  press();
  await passSeconds(0);
  expect(loadedUrls).toEqual([pageUrl, ONLINE_URL]);
});

test('a late answer of the home page does not reload it if the student has already returned to it', async () => {
  homePage.goOffline(home.id);
  let answer = (_found: { status: number }) => {};
  Object.assign(fakeShell.network, { request: () => new Promise(resolve => (answer = resolve)) });
  await passSeconds(3);
  localData.set('offlineCachOrErrorPage', { state: 'yes' });
  homePage.reload();
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL]);
  answer({ status: 200 });
  await passSeconds(10);
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL]);
});

test('a home page that cannot be loaded is replaced by the error page until its host answers again', async () => {
  status = 502;
  homePage.showLoadFailure(home.page);
  await passSeconds(300);
  // A host that refuses is asked less and less often, so that it can recover.
  expect(requestCount).toBeLessThan(50);
  status = 200;
  await passSeconds(30);
  expect(loadedUrls).toEqual([ERROR_URL, ONLINE_URL]);
});

test('a launch link with which the home page cannot be loaded is tried once more, and then forgotten', async () => {
  windowAdapter.home.BW = home;
  windowAdapter.home.secondInstance([`${runtimeConfig.appUrlScheme}://open?from=link`]);
  for (const ending of [/&from=link$/, /&timestamp=\d+$/]) {
    homePage.showLoadFailure(home.page);
    await passSeconds(3);
    expect(loadedUrls.at(-1)).toMatch(ending);
  }
});

test('a home page that stays blank is replaced by the error page, and only the student can reload it', async () => {
  home.page.answer = () => false;
  home.page.emit('did-navigate', home.page.url);
  home.page.emit('did-finish-load');
  await passSeconds(20);
  expect(loadedUrls).toEqual([]);
  await passSeconds(3);
  expect(loadedUrls).toEqual([ERROR_URL]);
  home.page.answer = () => true;
  await passSeconds(30);
  expect(loadedUrls).toEqual([ERROR_URL]);
  homePage.reload();
  await passSeconds(0);
  expect(loadedUrls).toEqual([ERROR_URL, ONLINE_URL]);
});

test.each<[string, (withCookies: boolean) => number, string[]]>([
  [
    'because of cookies are deleted, but not the session',
    withCookies => (withCookies ? 431 : 200),
    [SESSION_COOKIE],
  ],
  ['without cookies, too, stay', () => 400, ['a', SESSION_COOKIE, 'b']],
  ['only while it is overloaded stay', withCookies => (withCookies ? 502 : 200), ['a', SESSION_COOKIE, 'b']],
])('the cookies of a home page whose host refuses requests %s', async (_name, answer, remainingNames) => {
  let cookieNames = ['a', SESSION_COOKIE, 'b'];
  vi.spyOn(shellCookies, 'get').mockImplementation(async () =>
    cookieNames.map(name => ({ name, value: '' })),
  );
  vi.spyOn(shellCookies, 'remove').mockImplementation(async (_url, name) => {
    cookieNames = cookieNames.filter(cookieName => cookieName !== name);
    return true;
  });
  Object.assign(fakeShell.network, {
    request: async ({ cookies }: { cookies: boolean }) => ({ status: answer(cookies) }),
  });
  homePage.showLoadFailure(home.page);
  await passSeconds(1);
  expect(cookieNames).toEqual(remainingNames);
});

test('a home page whose scripts come over a slow line gets time to draw', async () => {
  let answer = (_isFilled: boolean) => {};
  home.page.answer = () => new Promise<boolean>(resolve => (answer = resolve));
  home.page.emit('did-navigate', home.page.url);
  await passSeconds(25);
  home.page.answer = code => code.includes('getClientRects');
  home.page.emit('did-finish-load');
  answer(false);
  await passSeconds(30);
  expect(loadedUrls).toEqual([]);
});

test.each([
  [
    'that the server answers with an error is replaced soon',
    (code: string) => code.includes('>= 400'),
    [ERROR_URL],
  ],
  ['that shows a dialog stays, however long the student reads it', () => new Promise(() => {}), []],
])('a page in the home window %s', async (_, answer, expectedUrls) => {
  home.page.answer = answer as typeof home.page.answer;
  home.page.emit('did-navigate', home.page.url);
  home.page.emit('did-finish-load');
  await passSeconds(5);
  if (expectedUrls.length === 0) await passSeconds(120);
  expect(loadedUrls).toEqual(expectedUrls);
});

test('a page that has lost scripts or styles on the way is loaded again at most twice, and never behind a class', async () => {
  const arrive = async () => {
    home.page.emit('did-navigate', home.page.url);
    home.page.emit('did-finish-load');
    await passSeconds(1);
  };
  for (let time = 0; time < 4; time += 1) await arrive();
  expect(loadedUrls).toEqual([ONLINE_URL]);
  await passSeconds(10);
  expect(loadedUrls).toEqual([ONLINE_URL, ONLINE_URL]);
  await passSeconds(60);
  const room = openClassroom();
  await arrive();
  expect(loadedUrls).toHaveLength(2);
  room.destroy();
  home.show();
  expect(loadedUrls).toEqual([ONLINE_URL, ONLINE_URL, ONLINE_URL]);
});

test('a page that has lost scripts or styles stays if the student has begun to type meanwhile', async () => {
  let answer = (_found: { status: number }) => {};
  Object.assign(fakeShell.network, { request: () => new Promise(resolve => (answer = resolve)) });
  home.page.emit('did-navigate', home.page.url);
  home.page.emit('did-finish-load');
  await passSeconds(1);
  home.page.answer = code => !code.includes('initiatorType');
  answer({ status: 200 });
  await passSeconds(1);
  expect(loadedUrls).toEqual([]);
});

test.each([
  ['the home page of a host that answers', 200, 'https://home.example/', [ERROR_URL]],
  ['the home page of a host that does not answer', 0, 'https://home.example/', [ERROR_URL, OFFLINE_URL]],
  ['the offline page', 0, OFFLINE_URL, [ERROR_URL]],
])(
  'if no other site answers and %s is blank, pages do not loop endlessly',
  async (_, hostStatus, url, expectedUrls) => {
    vi.mocked(baseCheckWork.checkHttpStatus).mockResolvedValue(false);
    status = hostStatus;
    home.page.url = url;
    home.page.answer = () => url !== OFFLINE_URL && home.page.url === OFFLINE_URL;
    home.page.emit('did-navigate', url);
    await passSeconds(60);
    expect(loadedUrls).toEqual(expectedUrls);
  },
);

test('a first load without an answer leads to the error page after ten seconds, and a later one does not', async () => {
  home.page.emit('did-start-loading');
  await passSeconds(10);
  expect(loadedUrls).toEqual([ERROR_URL]);
  await passSeconds(3);
  expect(loadedUrls).toEqual([ERROR_URL, ONLINE_URL]);
  home.page.emit('did-start-loading');
  await passSeconds(30);
  expect(loadedUrls).toEqual([ERROR_URL, ONLINE_URL]);
});

test('the way back from a blocked page leads to the error page if the home page does not answer', async () => {
  home.page.emit('did-navigate', home.page.url);
  home.page.emit('did-navigate', renderProtocol.unSafe);
  home.page.emit('did-start-loading');
  await passSeconds(11);
  expect(loadedUrls).toEqual([ERROR_URL]);
});

test('an aborted load of the home page is repeated, unless another load has begun', async () => {
  const abort = () =>
    home.page.emit('did-fail-load', { code: -3, description: 'ERR_ABORTED', url: '', isMainFrame: true });
  const firstUrl = home.page.url;
  abort();
  home.page.emit('did-start-loading');
  await passSeconds(1);
  expect(loadedUrls).toEqual([]);
  abort();
  await passSeconds(1);
  expect(loadedUrls).toEqual([firstUrl]);
});

test('a load that the engine never begins leads to the error page', async () => {
  await passSeconds(20);
  expect(loadedUrls).toEqual([ERROR_URL]);
});

test('a network or load failure during a class is handled after the class', async () => {
  const onOffline = vi.fn();
  globalEventHub.on(IAppGlobalEventEnumV2.APP_OFFLINE, onOffline);
  const room = openClassroom();
  homePage.goOffline(home.id);
  expect([loadedUrls, onOffline.mock.calls.length]).toEqual([[], 1]);
  room.destroy();
  home.show();
  await passSeconds(3);
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL]);

  const nextRoom = openClassroom();
  homePage.showLoadFailure(nextRoom.page);
  home.show();
  expect(loadedUrls).toHaveLength(2);
  homePage.showLoadFailure(home.page);
  expect(loadedUrls).toHaveLength(2);
  nextRoom.destroy();
  home.show();
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL, ONLINE_URL]);
});

test.each([
  ['is still missing', () => {}, [OFFLINE_URL]],
  ['is back', () => homePage.goOnline(), []],
])(
  'a game goes on without a network, and if that %s at its end, the home window shows the right page',
  async (_, beforeItsEnd, expectedUrls) => {
    const onOffline = vi.fn();
    globalEventHub.on(IAppGlobalEventEnumV2.APP_OFFLINE, onOffline);
    studentAppConfig._bootstrap();
    beforeClassBvManager.setBW(home);
    const game = await beforeClassBvManager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' });
    homePage.goOffline(home.id);
    homePage.goOffline(home.id);
    home.hide();
    home.show();
    expect([loadedUrls, onOffline.mock.calls]).toEqual([[], []]);
    beforeItsEnd();
    await beforeClassBvManager.destroyBrowserView(game!.id);
    expect(loadedUrls).toEqual(expectedUrls);
    expect(onOffline).toHaveBeenCalledTimes(expectedUrls.length);
  },
);

test('a downloaded lesson goes on when the network is back, and the home page is loaded after it', async () => {
  status = 0;
  homePage.goOffline(home.id);
  home.page.url = `${OFFLINE_URL}#/cache`;
  homePage.goOffline(home.id);
  const room = openClassroom();
  status = 200;
  homePage.goOnline();
  await passSeconds(30);
  expect(loadedUrls).toEqual([OFFLINE_URL]);
  room.destroy();
  home.show();
  await passSeconds(0);
  expect(loadedUrls).toEqual([OFFLINE_URL, ONLINE_URL]);
});

test('without a network the error page leads back to the downloaded lessons', async () => {
  status = 0;
  homePage.goOffline(home.id);
  for (let loss = 0; loss < 2; loss++) {
    home.page.emit('process-gone', { reason: 'crashed' });
    await passSeconds(3);
  }
  expect(loadedUrls.at(-1)).toBe(ERROR_URL);
  homePage.reload();
  expect(loadedUrls.at(-1)).toBe(OFFLINE_URL);
});

test("the copy of the home page's storage is taken neither from the offline page nor the error page", () => {
  takeStorageSnapshot(home.page);
  for (const url of [OFFLINE_URL, `${OFFLINE_URL}#/cache`, `${OFFLINE_URL}?__tips__=1#/`, ERROR_URL]) {
    home.page.url = url;
    takeStorageSnapshot(home.page);
  }
  expect(home.page.scripts).toHaveLength(1);
});

test('a hanging home page is reloaded when it is visible, but not behind a class, nor while it begins', () => {
  home.hide();
  home.page.emit('unresponsive');
  expect(loadedUrls).toEqual([]);
  home.show();
  home.page.emit('unresponsive');
  expect(loadedUrls).toEqual(['https://home.example/']);
  home.page.emit('unresponsive');
  expect(loadedUrls).toHaveLength(1);
});

test('a home page that crashes behind a class, and then in front of the student, is reloaded each time', async () => {
  for (const setVisibility of [home.hide, home.show]) {
    setVisibility.call(home);
    home.page.emit('process-gone', { reason: 'crashed' });
    await passSeconds(3);
  }
  expect(loadedUrls).toEqual(['https://home.example/', 'https://home.example/']);
});

test('a home page that crashes twice out of sight is loaded again, even if its window is shown before that is noticed', async () => {
  home.hide();
  const crash = () => home.page.emit('process-gone', { reason: 'crashed' });
  crash();
  await passSeconds(3);
  const emit = vi.spyOn(home, 'emit').mockReturnValueOnce(false);
  home.show();
  crash();
  emit.mockRestore();
  home.emit('show');
  expect(loadedUrls).toEqual(['https://home.example/', ONLINE_URL]);
});

test('a crashed home page is reloaded, and replaced by the error page if it keeps crashing in view', async () => {
  const crash = async (pauseSeconds = 3) => {
    home.page.emit('process-gone', { reason: 'crashed' });
    await passSeconds(pauseSeconds);
  };
  // The window's own process ends right after the page's. Both count as one loss.
  await crash(0.1);
  await crash();
  expect(loadedUrls.splice(0)).toEqual(['https://home.example/', 'https://home.example/']);
  openClassroom();
  await crash();
  await crash();
  expect(loadedUrls).toEqual([]);
  created.windows.at(-1)!.destroy();
  home.show();
  expect(loadedUrls).toEqual([ONLINE_URL]);
  await crash();
  await crash();
  expect(loadedUrls.slice(1)).toEqual([ONLINE_URL, ERROR_URL]);
});

test('a view that cannot be loaded does not replace the home page', () => {
  homePage.showLoadFailure(fakeShell.windows.createView().page);
  expect(loadedUrls).toEqual([]);
});

test('reload loads the home page only if the offline page or the error page is shown', () => {
  homePage.reload();
  expect(loadedUrls).toEqual([]);
  localData.set('offlineCachOrErrorPage', { state: 'yes' });
  homePage.reload();
  expect(loadedUrls).toEqual([ONLINE_URL]);
});

test('an error page that is drawn slowly is not replaced, and the home page still returns', async () => {
  status = 0;
  homePage.showLoadFailure(home.page);
  home.page.answer = () => false;
  await passSeconds(40);
  expect(loadedUrls).toEqual([ERROR_URL]);
  status = 200;
  await passSeconds(3);
  expect(loadedUrls).toEqual([ERROR_URL, ONLINE_URL]);
});
