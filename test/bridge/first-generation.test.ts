/** The host object of the home window's pages, in a real browser: as each of its two bridge scripts makes it. */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { peer as bridgePeer } from '../../service/peers/bridge';
import { peer as marksPeer } from '../../service/peers/marks';
import { type Peer, Service } from '../../service/server';
import type { BridgeScript, Page, Window } from '../../src/shell/types';
import { bundleBridge } from '../support/bridge-bundles';
import { prepareShell } from '../support/client-shell';

const OFFLINE_HOME = 'common_resource/new-front-win-client/index.html';
const FRAMES: Peer = {
  name: 'frames',
  routes: [
    {
      path: '/frames',
      answer: () => ({
        headers: { 'content-type': 'text/html' },
        body: '<iframe src="/frames/inner"></iframe>',
      }),
    },
    {
      path: '/frames/inner',
      answer: () => ({ headers: { 'content-type': 'text/html' }, body: '<p>inner</p>' }),
    },
  ],
};

let service: Service;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let bridgeScript: typeof import('../../src/windows/bridge-scripts').bridgeScript;
let windowAdapter: typeof import('../../src/home/window-adapter')['windowAdapter'];
const loadedUrls: string[] = [];

beforeAll(async () => {
  service = await new Service([bridgePeer, marksPeer, FRAMES]).start();
  shell = await prepareShell({
    serviceUrl: service.origin,
    files: {
      'bridge-scripts/home.js': await bundleBridge('home'),
      'bridge-scripts/home-isolated.js': await bundleBridge('home-isolated'),
      [`static/${OFFLINE_HOME}`]: '<script>globalThis.found = { ...localStorage }</script>',
    },
  });
  ({ bridgeScript } = await import('../../src/windows/bridge-scripts'));
  ({ windowAdapter } = await import('../../src/home/window-adapter'));
  vi.spyOn(windowAdapter, 'beforeClassLoadURL').mockImplementation(url => void loadedUrls.push(url));
  const { studentAppConfig } = await import('../../src/config');
  const { protocolManager } = await import('../../src/network');
  const { appState, STATE } = await import('../../src/base/store/state-hub');
  const { userSettingManager } = await import('../../src/base/files/user-settings');
  const { ipcInit, isolatedInit } = await import('../../src/bridge/main/start');
  studentAppConfig._bootstrap();
  await userSettingManager.initialize();
  appState.setState(STATE.APP.QEL_SYS_INFO, { systemVersionCode: '10', systemVersion: '10.0' });
  ipcInit();
  isolatedInit();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();
});

afterAll(async () => {
  await shell?.end();
  await service?.close();
});

/** The only window, so that it counts as the home window. */
function openWindow(scriptName: string): Window {
  for (const window of shell.windows.all()) window.destroy();
  const bridge: BridgeScript = { ...bridgeScript(scriptName), runsInNestedFrames: scriptName === 'home' };
  const window = shell.windows.create({ bridge });
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(window);
  return window;
}

describe.each(['home', 'home-isolated'])('bridge script "%s"', scriptName => {
  let page: Page;
  beforeAll(async () => {
    ({ page } = openWindow(scriptName));
    await page.loadURL(`${service.origin}/bridge-page`);
  });

  test('a page calls every method and gets its answers', async () => {
    const { calls } = await page.executeJavaScript('callAll()');
    const silentCalls = await page.executeJavaScript(
      `[...document.querySelectorAll('[data-state=silent]')].map(row => row.innerText)`,
    );
    expect(silentCalls).toEqual([]);
    expect(calls).toBeGreaterThan(60);
  });

  test('a call that reads state is answered within milliseconds, and ten thousand calls leak no memory', async () => {
    const measureMs = (rounds: number, callsAtOnce: number) =>
      page.executeJavaScript<number>(`(async () => {
        const call = () => DacetClient.invokeMethodV3('getLocalData', { key: 'a' });
        const times = [];
        for (let i = 0; i < ${rounds}; i++) {
          const started = performance.now();
          await Promise.all(Array.from({ length: ${callsAtOnce} }, call));
          times.push(performance.now() - started);
        }
        return times.sort((a, b) => a - b)[times.length >> 1];
      })()`);
    // Under 1 ms on an idle machine; other tests run beside this one.
    expect(await measureMs(1000, 1)).toBeLessThan(20);
    const memoryBefore = measureMemory();
    await measureMs(100, 100);
    expect(measureMemory() - memoryBefore).toBeLessThan(2_000_000);
  });

  test('a text of 20 MB does not keep the next call from being answered', async () => {
    const callScript = `(async () => {
      DacetClient.invokeMethod('SetTargetOrigin', 'x'.repeat(20_000_000));
      DacetClient.invokeMethod('GetCourseInfo', 'x'.repeat(20_000_000));
      return DacetClient.invokeMethodV3('getLocalData', { key: 'none' });
    })()`;
    expect(await page.executeJavaScript(callScript)).toMatchObject({ errNo: 0 });
  });

  test('the offline home page finds the stored data of the online one before its first script', async () => {
    const { qelLocalStorage } = await import('../../src/base/store/local-storage');
    const user = JSON.stringify({ name: 'a', avatar: 'https://x/new-front-win-client/img/a.png' });
    await qelLocalStorage.createFile([{ key: 'win_student_userInfo', val: user }]);
    await page.loadURL(`vedozeroz://static/${OFFLINE_HOME}`);
    const { win_student_userInfo } = await page.executeJavaScript('found');
    expect(JSON.parse(win_student_userInfo)).toEqual({ name: 'a', avatar: 'img/a.png' });
  });

  test("a page that cannot be loaded gives way to the client's error page", async () => {
    const { home } = await import('../../src/home/home-entry');
    const { HomePage } = await import('../../src/home/home-page');
    home.page = new HomePage(page.window!);
    loadedUrls.splice(0);
    await page.loadURL('http://127.0.0.1:1/').catch(() => {});
    await vi.waitUntil(() => loadedUrls.length > 0, { timeout: 10_000 });
    expect(loadedUrls).toEqual(['vedozeroz://dist-render/render/pages/programError/index.html']);
  });
});

test('a frame in the home page has its own host object, gets its own answers and hears its window', async () => {
  const { page } = openWindow('home');
  await page.loadURL(`${service.origin}/frames`);
  const askFrameScript = `new Promise(resolve => {
    const { DacetClient } = frames[0];
    DacetClient.localData.set('fromFrame', 1);
    DacetClient.addEventListener('RetIsNetWorkAlive', answer => resolve([answer.isAlive, DacetClient.localData.get('fromFrame')]));
    DacetClient.invokeMethod('IsNetWorkAlive');
  })`;
  expect(await page.executeJavaScript(askFrameScript)).toEqual([true, 1]);
  const findSharedScript = `navigator.mark = 'page', [frames[0].navigator.mark, frames[0].console === console]`;
  expect(await page.executeJavaScript(findSharedScript)).toEqual(['page', true]);
  await vi.waitUntil(() => page.executeJavaScript(`DacetClient.localData.get('fromFrame')`));

  await page.executeJavaScript(`void frames[0].DacetClient.currentWindow.on('hide', () => (isHidden = 1))`);
  page.send('bwEvent', 'hide');
  await vi.waitUntil(() => page.executeJavaScript('globalThis.isHidden'));
});

function measureMemory(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}
