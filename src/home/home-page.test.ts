import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakeWindow, fakeShell, made } from '../../test/support/fake-shell';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig } from '../config';
import { goOffline, goOnline, reloadHomePage, showLoadFailure } from './home-page';
import { windowAdapter } from './index';

vi.mock('../shell', async () => (await import('../../test/support/fake-shell')).fakeShell);

const loaded: string[] = [];
let home: FakeWindow;

beforeEach(() => {
  appState.reset();
  localData.del('offlineCachOrErrorPage');
  loaded.splice(0);
  made.windows.splice(0);
  home = fakeShell.windows.create();
  home.page.url = 'https://home.example/';
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_ID, home.id);
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  vi.spyOn(windowAdapter, 'beforeClassLoadURL').mockImplementation(url => void loaded.push(url));
});

afterEach(() => home.page.emit('did-finish-load'));

const onlinePage = expect.stringContaining(runtimeConfig.appMainHome);

test('without a network the offline home page takes over, and the online one comes back with it', () => {
  goOnline();
  expect(loaded).toEqual([]);
  goOffline(home.id);
  expect(home.page.scripts).toEqual([expect.stringContaining('qelLocalStorage')]);
  goOnline();
  expect(loaded).toEqual([runtimeConfig.appOfflineMainHome, onlinePage]);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('online');
});

test('a return that fails leads back to the offline page, where the student can try again', () => {
  goOffline(home.id);
  goOnline();
  showLoadFailure(home.page);
  expect(loaded.at(-1)).toBe(runtimeConfig.appOfflineMainHome);
  expect(appState.getState(STATE.APP.IS_ONLINE)).toBe('offline');
  home.page.emit('did-finish-load');
  goOnline();
  home.page.emit('did-finish-load');
  showLoadFailure(home.page);
  expect(loaded.slice(-2)).toEqual([onlinePage, renderProtocol.programError]);
});

test('the network leads from the error page to the home page', () => {
  home.page.url = renderProtocol.programError;
  goOnline();
  expect(loaded).toEqual([onlinePage]);
});

test('a first page that cannot be loaded gives way to the error page beside the launch window', () => {
  fakeShell.windows.create();
  showLoadFailure(home.page);
  expect(loaded).toEqual([renderProtocol.programError]);
});

test('during a class nothing happens to the home page, but everybody hears that the network has gone', () => {
  appState.setState(STATE.HOME.IS_BEFORE_CLASS_FINISH_LOAD, true);
  fakeShell.windows.create();
  const heard = vi.fn();
  globalEventHub.on(IAppGlobalEventEnumV2.APP_OFFLINE, heard);
  goOffline(home.id);
  showLoadFailure(home.page);
  expect(loaded).toEqual([]);
  expect(heard).toHaveBeenCalledTimes(1);
  expect(appState.getState(STATE.APP.APM_EE)).toBe('页面加载失败');
});

test('a view that cannot be loaded does not take the home page with it', () => {
  showLoadFailure(fakeShell.windows.createView().page);
  expect(loaded).toEqual([]);
  showLoadFailure(home.page);
  expect(loaded).toEqual([renderProtocol.programError]);
});

test('only an error or offline page is loaded anew, and always as the online home page', () => {
  reloadHomePage();
  expect(loaded).toEqual([]);
  home.page.url = renderProtocol.programError;
  reloadHomePage();
  home.page.url = 'https://home.example/';
  localData.set('offlineCachOrErrorPage', { state: 'yes' });
  reloadHomePage();
  expect(loaded).toEqual([onlinePage, onlinePage]);
});
