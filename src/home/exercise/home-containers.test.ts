import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { created, type FakePage, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { renderProtocol, studentAppConfig } from '../../config';
import { CONTAINER_TIMEOUT_TIME } from '../../containers/container-config';
import type { Hooks } from '../../vocabulary';
import { BeforeClassBvManager } from '../views/before-class-view-manager';
import { BeforeClassContainerManager } from './home-containers';

vi.mock('../../monitoring/senders/apm');
vi.mock('../../monitoring/reports/reports', () => ({
  countDispatchLog: () => ({ start() {}, afterDispatch() {}, stop() {} }),
}));

const NAME = 'COCOS';
let folder: string;
let containers: BeforeClassContainerManager;
/** Whether the page of the next game reports that it has finished a step. */
let isResponding: boolean;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  resetFakeShell();
  studentAppConfig._bootstrap();
  folder = mkdtempSync(join(tmpdir(), 'game-'));
  writeFileSync(join(folder, 'index.html'), '');
  const views = new BeforeClassBvManager();
  views.setBW(new FakeWindow({ width: 1280, height: 800 }));
  containers = new BeforeClassContainerManager(views);
  containers.bootstrap();
  created.prepareView = ({ page }) => respondAsGame(page);
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

function respondAsGame(page: FakePage): void {
  if (!isResponding) return;
  const finish = (hookName: Hooks) => containers._callHookFinished(page, { hookName });
  page.whenLoaded = async () => finish('LOAD');
  page.answer = script => {
    const hook = /triggerHook\('(\w+)'/.exec(script)?.[1];
    if (hook) finish(hook as Hooks);
  };
}

async function start(): Promise<boolean> {
  const paths = { sourceRootPath: folder, hdSourcePath: folder, h5ResourcePath: folder };
  await containers.registerContainer([{ containerName: NAME, sourceType: 352, ...paths }]);
  return containers.containerBootstrap(NAME);
}

test.each<[string, (page: FakePage) => unknown]>([
  ['hangs', page => page.emit('unresponsive')],
  ['is led to a blocked address', page => page.emit('did-navigate', renderProtocol.unSafe)],
])('a game that %s is removed from the home page', async (_, fail) => {
  isResponding = true;
  expect(await start()).toBe(true);
  fail(created.views.at(-1)!.page);
  expect(containers.isAlive(NAME)).toBe(false);
});

test('a started game is listed, takes signals, and comes back to the front', async () => {
  isResponding = true;
  await start();
  const view = created.views.at(-1)!;
  view.page.emit('dom-ready');
  expect(containers.hasRegisteredContainer(NAME)).toBe(true);
  expect(containers.queryNowActiveContainer()).toEqual([{ id: view.id, name: NAME, isCocos: true }]);
  expect(await containers.containerNormal(NAME, { sig_no: 5 })).toBe(true);
  expect(view.page.scripts.at(-1)).toContain('"sig_no":5');
  await containers.containerBackend(NAME);
  expect(view.getBounds().x).toBe(-1279);
  await containers.containerFront(NAME);
  expect(view.getBounds()).toEqual({ x: 0, y: 0, width: 1280, height: 800 });
});

test('a game that is closed while it starts is removed at once, and does not affect the next game', async () => {
  isResponding = false;
  const abandonedStart = start();
  await vi.waitFor(() => expect(containers.isAlive(NAME)).toBe(true));
  containers.unregisterContainer(NAME);
  expect([await abandonedStart, containers.isAlive(NAME)]).toEqual([false, false]);
  isResponding = true;
  expect(await start()).toBe(true);
  await vi.advanceTimersByTimeAsync(CONTAINER_TIMEOUT_TIME);
  expect(containers.isAlive(NAME)).toBe(true);
});

test('the next question waits for one try of a game that is stuck, not for all four', async () => {
  isResponding = true;
  await start();
  created.views.at(-1)!.page.answer = () => {};
  const results: boolean[] = [];
  for (const tid of [1, 2])
    void containers.containerUpdate(NAME, { tid }).then(result => results.push(result));
  await vi.advanceTimersByTimeAsync(CONTAINER_TIMEOUT_TIME);
  expect(results).toEqual([false]);
});
