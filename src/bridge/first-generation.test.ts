/** Both host objects against the main process's side, joined without a browser. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, normalize } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, type MockInstance, test, vi } from 'vitest';
import { connectPort } from '../../test/support/fake-port';
import {
  created,
  type FakePage,
  type FakeWindow,
  fakeShell,
  requestFromPage,
} from '../../test/support/fake-shell';
import { IpcLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { appManager } from '../classroom';
import { runtimeConfig, studentAppConfig } from '../config';
import { beforeClassContainerManager } from '../home/exercise';
import { beforeClassBvManager } from '../home/views/before-class-view-manager';
import { windowAdapter } from '../home/window-adapter';
import { actionReport } from '../monitoring/reports/reports';
import { serve } from '../network/serve-channels';
import { channelsFor } from '../vocabulary/contracts/channel';
import { beforeClassBVHybrid } from './main/before-class-views';
import { dacetClientEmitOnBackend as bus } from './main/emit-on';
import { ipcInit, isolatedInit } from './main/start';
import { storeHybrid } from './main/store-channels';
import { DacetClient } from './page/dacet-client';
import { createContextBridgeAdapter } from './page/isolated-client';
import type { FrameScope } from './page/reply-routing';

const HOME = `${runtimeConfig.appHost}/student/home`;
const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
const signIn = vi.hoisted(() => ({ handleLogin: vi.fn(async () => {}), handleLogout: vi.fn() }));
vi.mock('../home/sign-in', () => signIn);
const entryHandle = vi.spyOn(appManager, 'entryHandle').mockResolvedValue();
let home: FakeWindow;

beforeAll(() => {
  ipcInit();
  isolatedInit();
  // The second start of each must not answer everything twice.
  ipcInit();
  isolatedInit();
});
afterAll(() => rmSync(folder, { recursive: true }));

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  created.windows.splice(0);
  home = fakeShell.windows.create();
  home.page.url = HOME;
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  vi.spyOn(windowAdapter, 'beforeClassLoadURL').mockImplementation(() => {});
});

type Client = Pick<DacetClient, 'invokeMethod' | 'invokeMethodV3' | 'localData' | 'close'> & {
  currentWindow: Pick<DacetClient['currentWindow'], 'on'>;
  addEventListener(name: string, listener: (payload: unknown) => void): void;
};

function createSharedClient(page = home.page): DacetClient {
  const scope: FrameScope = { location: { href: page.url }, parent: null };
  scope.DacetClient = new DacetClient(scope, connectPort(page));
  return scope.DacetClient as DacetClient;
}
const createIsolatedClient = (page = home.page) => createContextBridgeAdapter(connectPort(page));
const createClient: Record<'shared' | 'isolated', (page?: FakePage) => Client> = {
  shared: createSharedClient,
  isolated: createIsolatedClient,
};

/** The first answer of that name. */
function waitForAnswer(client: Client, name: string): Promise<unknown> {
  return new Promise(resolve => client.addEventListener(name, resolve));
}

const settle = () => new Promise(resolve => setTimeout(resolve, 20));

describe.each(['shared', 'isolated'] as const)('a page of the %s build', build => {
  const picture = join(folder, `${build}.jpg`).replaceAll('\\', '/');

  test.each<[method: string, args: unknown[], name: string, shared: unknown, isolated: unknown]>([
    ['Max', [], 'RetMax', { errNo: 0, errMsg: '', isFullScreen: true }, undefined],
    ['Mini', [], 'RetMini', { errNo: 0, errMsg: '' }, undefined],
    ['isPC', [], 'ReisPC', true, true],
    ['IsNetWorkAlive', [], 'RetIsNetWorkAlive', { isAlive: true }, undefined],
    ['IsSupportEyepro', [], 'RetIsSupportEyepro', { IsSupport: true, EyeState: true }, undefined],
    [
      'FeStorageLocalData',
      [{ type: 'writefile', name: 'notes.page', data: 5 }],
      'PC_WriteFileCB',
      { callbackString: 'success' },
      undefined,
    ],
    [
      'FeStorageLocalData',
      ['{"type":"readfile","name":"notes.page"}'],
      'PC_ReadFileCB',
      { 'notes.page': 5 },
      undefined,
    ],
    // A student's id, which pages have as a number.
    [
      'FeStorageLocalData',
      [{ type: 'deletefile', name: 7 }],
      'PC_DeleteFileCB',
      { callbackString: 'success' },
      undefined,
    ],
    ['CacheSharedData', [{ data: { a: 1 }, config: { cover: true } }], 'ReCacheSharedData', true, true],
    ['CacheSharedData', [{ data: { b: 2 } }], 'ReCacheSharedData', true, false],
    [
      'savePic',
      ['data:image/png;base64,aGk=', picture],
      'RetSavePic',
      { isSaveSuccess: true, errMsg: '' },
      undefined,
    ],
    ['DeletePic', [picture], 'RetDeletePic', { isDeleteSuccess: 0 }, { isDeleteSuccess: true }],
    [
      'ScreenShot',
      [picture, 0, 0, 10, 10],
      'RetScreenShot',
      { isScreenShotSuccess: 0, data: 'anBlZw==', screenShotPath: picture },
      { isSreenShotSuccess: 0, data: 'anBlZw==', screenShotPath: normalize(picture) },
    ],
    ['PCTryExecFile', ['/no/such/program'], 'RePCTryExecFile', true, false],
    ['PCTrySpawn', [{ cmd: process.execPath, args: ['-v'] }], 'RePCTrySpawn', true, true],
    ['PCTrySpawn', ['/no/such/program'], 'RePCTrySpawn', true, false],
    ['PCTrySpawn', [{}], 'RePCTrySpawn', true, false],
  ])('%s %j answers %s', async (method, args, name, sharedAnswer, isolatedAnswer) => {
    const client = createClient[build]();
    const nextAnswer = waitForAnswer(client, name);
    client.invokeMethod(method, ...args);
    const expectedAnswer = build === 'isolated' ? (isolatedAnswer ?? sharedAnswer) : sharedAnswer;
    const isRecord = build === 'shared' && typeof expectedAnswer === 'object';
    expect(await nextAnswer).toEqual(
      isRecord ? { ...(expectedAnswer as object), fromid: home.id } : expectedAnswer,
    );
  });

  test('"Max" toggles by the state of its own window, not by the flag that another window has set', async () => {
    const client = createClient[build]();
    appState.setState(STATE.HOME.IS_MAX, true);
    client.invokeMethod('Max');
    expect(home.isMaximized()).toBe(true);
    client.invokeMethod('Max');
    expect(home.isMaximized()).toBe(false);
    home.setFullScreen(true);
    client.invokeMethod('Max');
    expect([home.isFullScreen(), home.isMaximized()]).toEqual([false, false]);
    expect(home.getSize()).toEqual({ width: 1070, height: 680 });
  });

  test('a page can minimise and close its window, and tint itself', async () => {
    const client = createClient[build]();
    client.invokeMethod('Mini');
    expect(home.isMinimized()).toBe(true);
    client.invokeMethod('EyeproMode', 1, 0, 255, 240, 200);
    await settle();
    expect(home.page.scripts).toEqual([expect.stringContaining('rgb(255,240,200)')]);
    client.invokeMethod('ErrorExit');
    expect(home.isDestroyed).toBe(true);
  });

  test('each call is counted for the report of the day', () => {
    const mark = vi.spyOn(actionReport, 'mark');
    createClient[build]().invokeMethod('isPC');
    expect(mark.mock.calls).toEqual([['v1', 'isPC']]);
  });

  test('"Login" and "GoClassRoom" are passed on with the id of the calling window', async () => {
    const client = createClient[build]();
    client.invokeMethod('Login', '13800000000', 'u1', 'cookie');
    client.invokeMethod('GoClassRoom', '{"enter":"https://room"}');
    expect(signIn.handleLogin).toHaveBeenCalledWith(
      home.page,
      [home.id, ['13800000000', 'u1', 'cookie']],
      build === 'isolated',
    );
    expect(entryHandle).toHaveBeenCalledWith('GoClassRoomEntry', [home.id, '{"enter":"https://room"}']);
  });

  test('invokeMethodV3 always answers with a record, even if the method fails or does not exist', async () => {
    const { invokeMethodV3 } = createClient[build]();
    writeFileSync(join(folder, 'a.txt'), 'text');
    const success = { errNo: 0, errMsg: 'success' };
    expect(await invokeMethodV3('setLocalData', { key: 'a', value: 1 })).toEqual({ ...success, data: true });
    expect(await invokeMethodV3('getLocalData', { key: 'a' })).toEqual({ ...success, data: 1 });
    expect(await invokeMethodV3('readFile', { filePath: join(folder, 'a.txt') })).toEqual({
      errNo: 0,
      errMsg: '',
      data: 'text',
    });
    expect(await invokeMethodV3('readFile', {})).toMatchObject({ errNo: -1, data: '' });
    expect(await invokeMethodV3('exerciseBookOpenCocos', {})).toMatchObject({ errNo: -1, data: null });
    expect(await invokeMethodV3('noSuchMethod')).toMatchObject({ errNo: -1, data: null });
  });

  test('invalid calls are logged and not answered, and the next valid call works', async () => {
    const client = createClient[build]();
    const logError = vi.spyOn(IpcLog, 'error').mockImplementation(() => {});
    const invalidArguments: unknown[] = [
      undefined,
      null,
      5,
      'no json',
      '__proto__',
      [],
      { type: 'writefile', name: '__proto__' },
    ];
    const methods = [
      'GetCourseInfo',
      'FeStorageLocalData',
      'SetMaxSize',
      'DeletePic',
      'savePic',
      'Explorer',
      'PCTrySpawn',
    ];
    for (const method of [...methods, '__proto__', 'constructor', 'x'.repeat(1_000_000)]) {
      for (const value of invalidArguments) client.invokeMethod(method, value);
    }
    await settle();
    expect(logError).toHaveBeenCalled();
    expect(Object.prototype).not.toHaveProperty('type');
    const nextAnswer = waitForAnswer(client, 'ReisPC');
    client.invokeMethod('isPC');
    expect(await nextAnswer).toBe(true);
  });

  test.each([
    ['an untrusted page', 'https://stranger.example/', true],
    ['a frame within the home page', HOME, false],
  ])('%s cannot start a program, and its attempt is logged', async (_, url, isMainFrame) => {
    const logError = vi.spyOn(IpcLog, 'error').mockImplementation(() => {});
    const client = createClient[build]();
    home.page.url = url;
    home.page.isMainFrame = isMainFrame;
    const outputPath = join(folder, `started-${build}-${isMainFrame}`);
    client.invokeMethod('PCTryExec', `echo > ${outputPath}`);
    await settle();
    expect(refusalsIn(logError)).toHaveLength(1);
    expect(() => readFileSync(outputPath)).toThrow();
  });

  test('signing out updates the data for the offline page, so that nothing of the student is left in it', async () => {
    createClient[build]().invokeMethod('LogOut');
    await settle();
    expect(signIn.handleLogout).toHaveBeenCalledTimes(1);
    expect(home.page.scripts).toEqual([expect.stringContaining('qelLocalStorage')]);
  });

  test('an untrusted page cannot sign the student out, enter a class or close the window', async () => {
    const logError = vi.spyOn(IpcLog, 'error').mockImplementation(() => {});
    const client = createClient[build]();
    home.page.url = 'https://stranger.example/';
    client.invokeMethod('LogOut');
    client.invokeMethod('GoClassRoom', 'https://stranger.example/room');
    client.invokeMethod('ErrorExit');
    client.close();
    await settle();
    expect(signIn.handleLogout).not.toHaveBeenCalled();
    expect(entryHandle).not.toHaveBeenCalled();
    expect(home.isDestroyed).toBe(false);
    expect(refusalsIn(logError)).toHaveLength(4);
  });

  test('"back" on a blocked page over the home page does not close the home window', async () => {
    createClient[build](openViewOver(home)).invokeMethod('ErrorRefresh');
    await settle();
    expect(home.isDestroyed).toBe(false);
  });

  test('a view over the home page gets one "hide" event when the window is hidden, also after a reload', () => {
    const view = openViewOver(home);
    createClient[build](view).currentWindow.on('hide', () => {});
    const listener = vi.fn();
    createClient[build](view).currentWindow.on('hide', listener);
    home.hide();
    expect(listener).toHaveBeenCalledTimes(1);
  });
});

function openViewOver(window: FakeWindow): FakePage {
  const view = fakeShell.windows.createView();
  window.addView(view);
  view.page.url = HOME;
  return view.page;
}

const refusalsIn = (errors: MockInstance<typeof IpcLog.error>) =>
  errors.mock.calls.filter(([text]) => String(text).includes('不受信任'));

test('a file stored by a page cannot replace an entry that the client itself has stored', () => {
  localData.set('appInfo', { uid: 'u1' });
  createSharedClient().invokeMethod('FeStorageLocalData', { type: 'writefile', name: 'appInfo', data: 1 });
  expect(localData.get('appInfo')).toEqual({ uid: 'u1' });
});

test('pages add to shared data, which comes back as it was stored, so that a page can store it again', async () => {
  const client = createSharedClient();
  client.invokeMethod('CacheSharedData', { data: { a: 1 }, config: { cover: true } });
  client.invokeMethod('CacheSharedData', { data: { b: 2 }, config: {} });
  const nextAnswer = waitForAnswer(client, 'ReQuerySharedData');
  client.invokeMethod('QuerySharedData');
  expect(await nextAnswer).toEqual({ a: 1, b: 2 });
});

test('a call of an isolated page with a callback only returns its arguments, and is not carried out', () => {
  const reply = vi.fn();
  createIsolatedClient().invokeMethod('GoClassRoom', 'room', reply);
  expect(reply).toHaveBeenCalledExactlyOnceWith(['room', { callback: true }]);
  expect(entryHandle).not.toHaveBeenCalled();
});

test('listeners in the client hear an event of a page, and their answer reaches the page with the keyboard', async () => {
  studentAppConfig._bootstrap();
  beforeClassBvManager.setBW(home);
  const view = await beforeClassBvManager.createBrowserView({}, { type: 'COMMON_BV', alias: 'shop' });
  const viewPage = view!.page as FakePage;
  const events = createSharedClient().invokeEmitOn;
  const listener = vi.fn();
  const table = { chosen: channelsFor('controlling').message<(lesson: string) => void>() };
  const unsubscribes = [1, 2].map(id =>
    serve(bus, table, { chosen: ({ page }, lesson) => listener(id, page.id, lesson) }),
  );
  events.on('noted', answer => listener('home', answer));
  createSharedClient(viewPage).invokeEmitOn.on('noted', answer => listener('view', answer));

  events.emit('chosen', 'for other pages');
  events.emit('chosen', 'a lesson', 'mainProcess');
  bus.send2RenderProcess('noted', 'yes');
  viewPage.focus();
  bus.send2RenderProcess('noted', 'no');
  for (const unsubscribe of unsubscribes) unsubscribe();
  events.emit('chosen', 'too late', 'mainProcess');
  expect(listener.mock.calls).toEqual([
    [1, home.page.id, 'a lesson'],
    [2, home.page.id, 'a lesson'],
    ['home', 'yes'],
    ['view', 'no'],
  ]);
  await beforeClassBvManager.destroyAllBV();
});

test('every page reads at once what another page or the main process has stored', async () => {
  const view = fakeShell.windows.create().page;
  view.url = HOME;
  localData.set('lesson', { id: 1 });
  const [sharedStore, isolatedStore] = [createSharedClient().localData, createIsolatedClient(view).localData];
  expect(sharedStore.get('lesson.id')).toBe(1);
  localData.set('lesson.id', 2);
  expect([sharedStore.get('lesson.id'), isolatedStore.get('lesson.id')]).toEqual([2, 2]);
  sharedStore.set('lesson.id', 3);
  expect([sharedStore, localData, isolatedStore].map(store => store.get('lesson'))).toEqual([
    { id: 3 },
    { id: 3 },
    { id: 3 },
  ]);
  isolatedStore.del('lesson');
  expect(sharedStore.get('lesson')).toBeUndefined();
});

test('the store and the hooks of practice games can be closed to pages, and opened again', async () => {
  const pageStore = createSharedClient().localData;
  const ask = (channel: string, request: object) => requestFromPage(home.page, channel, request);
  const useStore = () => ask('store-async', { action: 'set', key: 'lesson', value: 1 });
  const reportHook = () => ask('PC_BEFORECLASS_V2:hookFinished', { hookName: 'LOAD' });
  vi.spyOn(beforeClassContainerManager, '_callHookFinished').mockReturnValue();
  storeHybrid._destroy();
  beforeClassBVHybrid.destroy();
  for (const call of [useStore, reportHook]) await expect(call()).rejects.toThrow('nobody answers');
  expect(await ask('PC_BEFORECLASS_V2:FileReader', { filePath: '' })).toMatchObject({ errNo: 1 });
  localData.set('lesson', 2);
  expect(pageStore.get('lesson')).toBe(2);
  pageStore.set('lesson', 3);
  await vi.waitFor(() => expect(localData.get('lesson')).toBe(3));

  storeHybrid._initContextBridgeMode();
  beforeClassBVHybrid.init();
  for (const call of [useStore, reportHook]) expect(await call()).toBe(true);
  expect(pageStore.get('lesson')).toBe(1);
});
