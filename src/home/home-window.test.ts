import { runInNewContext } from 'node:vm';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { created, FakeWindow, fakeShell, resetFakeShell } from '../../test/support/fake-shell';
import { appState, STATE } from '../base/store/state-hub';
import { isMac } from '../base/tools/environment';
import { apis, renderProtocol, runtimeConfig, studentAppConfig } from '../config';
import { launchWindow } from '../windows/launch-window';
import { BeforeClassWindow } from './home-window';
import { connectHomeWindow } from './upcalls';
import { beforeClassBvManager } from './views/before-class-view-manager';

vi.mock('../monitoring/reports/reports');
vi.mock('../monitoring/senders/apm');

let home: BeforeClassWindow;

beforeEach(() => {
  vi.useFakeTimers();
  resetFakeShell();
  studentAppConfig._bootstrap();
  appState.reset();
  connectHomeWindow({ startPageActions: () => {} });
  launchWindow.bootstrap();
  home = new BeforeClassWindow();
});
afterEach(() => {
  vi.useRealTimers();
});

const homeWindow = () => created.windows.at(-1)!;
/** The windows that are open once the home page is drawn, or once the time for that is over. */
async function openWindows() {
  await vi.advanceTimersByTimeAsync(500);
  return created.windows.filter(({ isDestroyed }) => !isDestroyed);
}

test('the home window takes the place of the launch window when its page is there', async () => {
  home.bootstrap();
  expect(homeWindow().isVisible()).toBe(false);
  homeWindow().page.emit('did-finish-load');
  expect(await openWindows()).toEqual([homeWindow()]);
  expect(homeWindow().isVisible()).toBe(true);
  expect(created.quits).toBe(0);
});

test('a page that never finishes loading is shown after five seconds', async () => {
  home.bootstrap();
  vi.advanceTimersByTime(4999);
  expect(homeWindow().isVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(homeWindow().isVisible()).toBe(true);
  expect(await openWindows()).toHaveLength(1);
});

test('the launch window stays open until the home window is on the screen', async () => {
  home.bootstrap();
  let finishShowing = () => {};
  vi.spyOn(homeWindow(), 'whenShown').mockReturnValue(new Promise(resolve => (finishShowing = resolve)));
  vi.advanceTimersByTime(5000);
  expect(await openWindows()).toHaveLength(2);
  finishShowing();
  expect(await openWindows()).toEqual([homeWindow()]);
});

test('a home page that keeps loading is shown three seconds after "dom-ready", and its scripts run once', async () => {
  home.bootstrap();
  const { page } = homeWindow();
  page.emit('did-navigate', page.url);
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(3000);
  expect(homeWindow().isVisible()).toBe(true);
  expect(appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD)).toBe(true);
  const scriptCount = page.scripts.length;
  page.emit('did-finish-load');
  expect(page.scripts).toHaveLength(scriptCount);
});

test('the old page, or the colour of the launch window, stays until the next page shows something', async () => {
  const keepPicture = vi.spyOn(FakeWindow.prototype, 'keepPicture');
  home.bootstrap();
  const [whenShowable] = keepPicture.mock.lastCall!;
  const window = homeWindow();
  const { page } = window;
  let draw = (_: boolean) => {};
  const drawing = new Promise<boolean>(resolve => (draw = resolve));
  vi.spyOn(page, 'executeJavaScript').mockReturnValue(drawing);
  const makeWhite = vi.spyOn(window, 'setBackgroundColor');
  const onPictureReleased = vi.fn();
  whenShowable().then(onPictureReleased);
  page.emit('dom-ready');
  page.emit('did-finish-load');
  await vi.advanceTimersByTimeAsync(100);
  for (const spy of [onPictureReleased, makeWhite]) expect(spy).not.toHaveBeenCalled();
  draw(true);
  await vi.advanceTimersByTimeAsync(0);
  for (const spy of [onPictureReleased, makeWhite]) expect(spy).toHaveBeenCalledOnce();
});

test('a hash that the student has chosen while the home page was loading is kept', () => {
  home.bootstrap();
  const { page } = homeWindow();
  page.emit('did-finish-load');
  const location = { hash: '#/cache' };
  const globals = { location, dispatchEvent: vi.fn(), HashChangeEvent: Event };
  runInNewContext(page.scripts.find(script => script.includes('location.'))!, globals);
  expect(location.hash).toBe('#/cache');
  expect(globals.dispatchEvent).toHaveBeenCalledOnce();
});

test('an error page is shown, but does not count as a loaded home page', async () => {
  home.bootstrap();
  home.loadFormatWebURL(renderProtocol.programError);
  homeWindow().page.emit('did-finish-load');
  expect(await openWindows()).toEqual([homeWindow()]);
  expect(appState.getState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD)).toBe(false);
});

test('while an update is offered the home window stays hidden, and the launch window goes all the same', async () => {
  appState.setState(STATE.APP.IS_OPEN_UPDATE_WINDOW, 1);
  home.bootstrap();
  homeWindow().page.emit('did-finish-load');
  expect(homeWindow().isVisible()).toBe(false);
  expect(await openWindows()).toHaveLength(1);
});

test('home windows of failed start attempts are closed', async () => {
  let attemptCount = 0;
  connectHomeWindow({
    startPageActions: () => {
      if (++attemptCount < 3) throw new Error('not yet');
    },
  });
  home.bootstrap();
  expect(attemptCount).toBe(3);
  expect(await openWindows()).toHaveLength(2);
  expect(home.getMainWindow()).toBe(homeWindow());
});

test.skipIf(isMac)('focusing the home window restores its size, unless it is maximised', () => {
  home.bootstrap();
  const window = homeWindow();
  window.setSize(1500, 900);
  window.focus();
  expect(window.getSize()).toEqual({ width: 1070, height: 680 });
  window.setSize(1500, 900);
  window.maximize();
  window.focus();
  expect(window.getSize()).toEqual({ width: 1500, height: 900 });
});

test('the home page comes from the same host again when the network is back or a link opens it', () => {
  appState.setState(STATE.APP.IS_ONLINE, 'online');
  home.bootstrap();
  const firstOrigin = new URL(homeWindow().page.url).origin;
  home.loadFormatWebURL(runtimeConfig.appOfflineMainHome);
  home.loadFormatWebURL(home.pageList.online);
  const laterOrigin = new URL(homeWindow().page.url).origin;
  home.secondInstance([`${runtimeConfig.appUrlScheme}://open`]);
  const linkOrigin = new URL(homeWindow().page.url).origin;
  expect([firstOrigin, laterOrigin, linkOrigin]).toEqual([apis.DREM, apis.DREM, apis.DREM]);
});

test('in a test environment, the home page carries the mark also when a link opens it', () => {
  onTestFinished(() => void delete runtimeConfig.tips);
  runtimeConfig.tips = 1;
  home.bootstrap();
  home.secondInstance([`${runtimeConfig.appUrlScheme}://open?from=web`]);
  expect(new URL(homeWindow().page.url).searchParams.get('__tips__')).toBe('1');
});

test('a file address on another machine is not loaded, and throws no error', () => {
  home.bootstrap();
  const urlBefore = homeWindow().page.url;
  home._loadURL('file://another-machine/home.html');
  expect(homeWindow().page.url).toBe(urlBefore);
});

test('a second start of the client restores a minimised class', () => {
  home.bootstrap();
  const window = homeWindow();
  window.hide();
  const room = fakeShell.windows.create();
  room.minimize();
  home.secondInstance([]);
  expect([room.isMinimized(), room.isFocused(), window.isVisible()]).toEqual([false, true, false]);
});

test('closing the home window ends the client', () => {
  home.bootstrap();
  homeWindow().close();
  expect(created.quits).toBe(1);
});

test('a launch link opens the home page with its query once, and closes the views over it', async () => {
  const link = `${runtimeConfig.appUrlScheme}://open?lessonId=7&from=web`;
  // The folder that the client lies in may have the scheme's name.
  const programPath = `/opt/${runtimeConfig.appUrlScheme}/client`;
  fakeShell.application.argv = [programPath, link, '--flag'];
  appState.setState(STATE.APP.IS_ONLINE, 'offline');
  home.bootstrap();
  const window = homeWindow();
  const load = (url: string) => {
    home.loadFormatWebURL(url);
    window.page.emit('did-navigate', url);
    window.page.emit('did-finish-load');
  };
  window.show();
  window.minimize();
  beforeClassBvManager.setBW(window);
  await beforeClassBvManager.createBrowserView({}, { type: 'COMMON_BV' });
  for (const lessonId of [7, 8]) {
    // The network is away, and comes back.
    load(runtimeConfig.appOfflineMainHome);
    expect(home.pageList.online).toMatch(new RegExp(`&timestamp=\\d+&lessonId=${lessonId}&from=web$`));
    load(home.pageList.online);
    for (const address of [home.pageList.online, appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL)])
      expect(address).toMatch(/\?os=(stuwin|macos)&versionCode=[^&]*&isVuv=1&timestamp=\d+$/);
    home.secondInstance([programPath, link.replace('7', '8')]);
    expect(window.page.url).toMatch(/&lessonId=8&from=web$/);
    expect(appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL)).toBe(window.page.url);
  }
  expect(beforeClassBvManager.getAllBVs()).toEqual([]);
  expect([window.isMinimized(), window.isFocused()]).toEqual([false, true]);
  // The request chain would load a file of courseware, or a page of another host.
  for (const mark of ['courseware_local_app/a.html', '*needredirect*']) {
    home.secondInstance([programPath, link.replace('from=web', mark)]);
    expect(window.page.url).toMatch(/&timestamp=\d+$/);
  }
  const urlBefore = window.page.url;
  home.secondInstance([programPath]);
  expect(window.page.url).toBe(urlBefore);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('online');
});
