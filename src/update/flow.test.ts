import { createHash, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { peer, updates } from '../../service/peers/updates';
import { Service } from '../../service/server';
import { created, FakeWindow, fakeShell, resetFakeShell, sendFromPage } from '../../test/support/fake-shell';
import { netRequest } from '../base/http/net-request';
import { appState, STATE } from '../base/store/state-hub';
import { isMac } from '../base/tools/environment';
import { runtimeConfig, studentAppConfig, UPDATE_TRUST } from '../config';
import { heavyWork } from '../downloads/heavy-work';
import { chooseInstallerPath, installerByPage } from '../downloads/installer-place';
import { taskDownloadManager } from '../downloads/task-downloads';
import { BeforeClassWindow, type WindowGeneration } from '../home/home-window';
import { bwManager, windowAdapter } from '../home/window-adapter';
import { tracingInstance } from '../monitoring/senders/tracking';
import { IAppGlobalEventEnumV2 } from '../vocabulary';
import { UpdateFlow } from './flow';
import { hotUpdateManager } from './hot/hot-update-manager';
import { startInstaller } from './installer-by-page';
import { publicKeyOf, signManifest } from './signature';

const folder = vi.hoisted(() => `${process.env.TMPDIR ?? '/tmp'}/update-flow-${process.pid}`);
const desktop = vi.hoisted(() => ({ openPath: vi.fn(async () => ''), openExternal: vi.fn(async () => {}) }));
vi.mock('../shell', async () => {
  const { fakeShell } = await import('../../test/support/fake-shell');
  const getPath = (name: string) => `${folder}/${name}`;
  return { ...fakeShell, desktop, application: Object.assign(fakeShell.application, { getPath }) };
});
vi.mock('../downloads/heavy-work', async () => {
  const { createTestProcess } = await import('../downloads/testing');
  return { heavyWork: createTestProcess() };
});
vi.mock('../base/http/net-request');
vi.mock('../monitoring/reports/reports');
vi.mock('../monitoring/senders/apm');

const SIGN_IN = { trigger: IAppGlobalEventEnumV2.APP_LOGIN, uid: 7 };
const CLASS_ENTRY = { trigger: IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER, lessonId: '5' };
const OFFERED = { IS_UPDATE: 1 };
const service = new Service([peer]);
const trackedResults: unknown[] = [];
let homeWindow: FakeWindow;
let flow: UpdateFlow;

beforeAll(async () => {
  await service.start();
  studentAppConfig._bootstrap();
  vi.mocked(netRequest).mockImplementation(async (path, { method, body, timeout = 30_000 } = {}) => {
    const form = body && new URLSearchParams(body as Record<string, string>);
    const signal = AbortSignal.timeout(timeout);
    return fetch(new URL(path, service.origin), { method, body: form, signal }) as never;
  });
  vi.spyOn(tracingInstance, 'log').mockImplementation((_point, value) => void trackedResults.push(value));
});
afterAll(async () => {
  heavyWork.end();
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

beforeEach(() => {
  resetFakeShell();
  appState.reset();
  trackedResults.length = 0;
  service.requests.length = 0;
  desktop.openPath.mockClear().mockResolvedValue('');
  desktop.openExternal.mockClear();
  Object.assign(updates, { offer: {}, fileFaults: {}, checkFault: undefined, reportFault: undefined });
  UPDATE_TRUST.key = '';
  runtimeConfig.appHost = service.origin;
  homeWindow = new FakeWindow();
  bwManager.window.beforeClass.BW = homeWindow;
  vi.spyOn(windowAdapter, 'home', 'get').mockReturnValue(bwManager.window.beforeClass);
  flow = new UpdateFlow();
});

const offerWindow = () => created.windows.at(-1);
const isOffered = () => Boolean(offerWindow() && !offerWindow()!.isDestroyed);
/** The offer's page has come, and takes the place of the home page. */
async function showOffer(): Promise<void> {
  offerWindow()!.page.emit('did-finish-load');
  await vi.waitUntil(() => !homeWindow.isVisible());
}
/** As the newer page sends it. */
const press = (channel: string, record = {}) =>
  sendFromPage(offerWindow()!.page, channel, [JSON.stringify(record)]);
const sentValues = (channel: string) =>
  offerWindow()!
    .page.sentMessages.filter(([name]) => name === channel)
    .map(([, value]) => value);
const reportRequests = () => service.requests.filter(({ path }) => path.endsWith('/reported'));
const formOf = ({ body }: { body: string }) => Object.fromEntries(new URLSearchParams(body));

test('an accepted update is downloaded, opened and reported once, and then the client quits', async () => {
  const yieldToInstaller = vi.spyOn(hotUpdateManager, 'yieldToInstaller');
  expect(await flow.checkUpdate(SIGN_IN)).toMatchObject(OFFERED);
  expect([homeWindow.isVisible(), appState.getState(STATE.APP.IS_OPEN_UPDATE_WINDOW)]).toEqual([true, 1]);
  await showOffer();
  press('UPDATE_PAGE_FINISH');
  expect(sentValues('UPDATE_DATA')).toMatchObject([{ manualDownload: false, updateInfo: { taskId: 42 } }]);
  press('UPDATE_DOWNING', { retry: false });
  press('UPDATE_DOWNING', { retry: false });
  await vi.waitUntil(() => created.quits > 0, { timeout: 10_000 });
  const [[installerPath]] = desktop.openPath.mock.calls as unknown as [[string]];
  expect(installerPath).toBe(join(folder, 'appData/Orvane', isMac ? 'lastapp.dmg' : 'Update1.exe'));
  expect(readFileSync(installerPath).equals(updates.installer)).toBe(true);
  const { appId, appVersionCode } = runtimeConfig;
  const clientFields = { appId, os: isMac ? '4' : '3', triggerSource: '255' };
  const checkForm = formOf(service.requests[0]!);
  expect(checkForm).toMatchObject({ ...clientFields, vc: String(appVersionCode), uid: '7' });
  expect(reportRequests().map(formOf)).toEqual([{ ...clientFields, id: '42' }]);
  expect([created.quits, desktop.openPath.mock.calls.length]).toEqual([1, 1]);
  // Or its own update would be put over what the installer brings.
  expect(yieldToInstaller).toHaveBeenCalledOnce();
  expect(trackedResults.filter(value => value !== 4)).toEqual([3, 5, 6, 7]);
});

test('startInstaller opens an installer that a page has downloaded, and quits the client', async () => {
  const yieldToInstaller = vi.spyOn(hotUpdateManager, 'yieldToInstaller').mockClear();
  await startInstaller();
  expect([yieldToInstaller.mock.calls.length, created.quits]).toEqual([0, 0]);
  const path = chooseInstallerPath();
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'a program');
  await startInstaller();
  expect([yieldToInstaller.mock.calls.length, created.quits]).toEqual([1, 1]);
});

test.each<[string, string, () => void]>([
  ['truncated', 'download', () => (updates.fileFaults = { piece: 1000 })],
  ['missing', 'download', () => (updates.fileFaults = { status: 404 })],
  ['without an address', 'address', () => (updates.offer = { url: '' })],
  ['at an invalid address', 'download', () => (updates.offer = { url: 'C:\\Windows\\notepad.exe' })],
  ['offered over http by a service with https', 'download', () => (runtimeConfig.appHost = 'https://h')],
  ['declined by the student', 'installer', () => desktop.openPath.mockResolvedValue('cancelled')],
])(
  'if an installer is %s, the page gets an error and the student goes on',
  async (_how, errorKind, causeFault) => {
    causeFault();
    await flow.checkUpdate(SIGN_IN);
    press('UPDATE_DOWNING');
    await vi.waitUntil(() => sentValues('UPDATE_ERROR').length > 0, { timeout: 10_000 });
    expect(sentValues('UPDATE_ERROR')).toEqual([errorKind]);
    expect([reportRequests(), created.quits, trackedResults.at(-1)]).toEqual([[], 0, -1]);
    press('UPDATE_SHOW_MAIN');
    expect([isOffered(), homeWindow.isVisible()]).toEqual([false, true]);
  },
);

test.each([
  ['that breaks off does not count as failed', { status: 404 }],
  ['that is complete opens no installer', {}],
])('if the student closes the client, a download %s', async (_what, fault) => {
  updates.fileFaults = fault;
  await flow.checkUpdate(SIGN_IN);
  press('UPDATE_DOWNING');
  const isQuitting = vi.spyOn(fakeShell.application, 'isQuitting', 'get').mockReturnValue(true);
  const installer = await vi.waitUntil(() => service.requests.find(({ path }) => path.endsWith('.exe')));
  await taskDownloadManager.singleDownloader.checkTaskStatus(service.origin + installer.path).download!
    .whenEnded;
  isQuitting.mockRestore();
  expect([trackedResults, desktop.openPath.mock.calls]).toEqual([[3, 4], []]);
});

const { privateKey } = generateKeyPairSync('ed25519');
const manifest = {
  sha256: createHash('sha256').update(updates.installer).digest('hex'),
  appVersionCode: Number(runtimeConfig.appVersionCode) + 1,
};

test('a client with a public key opens a signed installer, whoever has downloaded it', async () => {
  UPDATE_TRUST.key = publicKeyOf(privateKey);
  updates.signature = signManifest(manifest, privateKey);
  await flow.checkUpdate(SIGN_IN);
  press('UPDATE_DOWNING');
  await vi.waitUntil(() => created.quits > 0, { timeout: 10_000 });
  installerByPage.url = `${service.origin}/installers/velmora-setup.exe?from=page`;
  const path = chooseInstallerPath();
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, updates.installer);
  await startInstaller();
  expect(created.quits).toBe(2);
});

test.each([
  ['no signature', undefined],
  ['the version of the client', { ...manifest, appVersionCode: runtimeConfig.appVersionCode }],
])('a client with a public key does not offer an installer with %s', async (_what, signedManifest) => {
  UPDATE_TRUST.key = publicKeyOf(privateKey);
  Object.assign(updates, {
    signature: signedManifest && signManifest(signedManifest, privateKey),
    offer: { forceUpdate: 1 },
  });
  expect((await flow.checkUpdate(SIGN_IN)).IS_UPDATE).toBe(0);
});

test('a client with a public key does not open an installer with the signature of another one', async () => {
  UPDATE_TRUST.key = publicKeyOf(privateKey);
  const signature = signManifest({ ...manifest, sha256: '0' }, privateKey);
  Object.assign(updates, { signature, offer: { forceUpdate: 1 } });
  await flow.checkUpdate(SIGN_IN);
  press('UPDATE_PAGE_FINISH');
  press('UPDATE_DOWNING');
  await vi.waitUntil(() => sentValues('UPDATE_ERROR').length > 0, { timeout: 10_000 });
  expect([desktop.openPath.mock.calls, created.quits]).toEqual([[], 0]);
  expect(existsSync(join(folder, 'appData/Orvane/Update1.exe'))).toBe(false);
  // With an address, the page would offer the browser, and no way to skip the update.
  expect(sentValues('UPDATE_DATA')).toMatchObject([{ updateInfo: { forceUpdate: 1, url: '' } }]);
  press('UPDATE_SHOW_MAIN');
  // Otherwise the student would have to download it again before each class.
  expect((await flow.checkUpdate(CLASS_ENTRY)).IS_UPDATE).toBe(0);
});

test('if the service does not accept the report of an update, the client stays open', async () => {
  updates.reportFault = { status: 502, body: '<h1>Bad Gateway</h1>' };
  await flow.checkUpdate(SIGN_IN);
  await showOffer();
  press('UPDATE_DOWNING');
  await vi.waitUntil(() => homeWindow.isVisible(), { timeout: 10_000 });
  expect([created.quits, isOffered(), trackedResults.includes(7)]).toEqual([0, false, false]);
});

test.each([
  [{ forceUpdate: 0 }, 0],
  [{ forceUpdate: '0' }, 0],
  [{ forceUpdate: 'false' }, 0],
  [{ forceUpdate: 1 }, 1],
  [{ forceUpdate: 1, url: '' }, 0],
])('a skipped update with %o is offered again by the next check: %i', async (offerFields, expectedAnswer) => {
  updates.offer = offerFields;
  expect(await flow.checkUpdate(SIGN_IN)).toMatchObject(OFFERED);
  expect(await flow.checkUpdate(CLASS_ENTRY)).toMatchObject(OFFERED);
  expect(created.windows).toHaveLength(1);
  press('UPDATE_SHOW_MAIN');
  expect((await flow.checkUpdate(CLASS_ENTRY)).IS_UPDATE).toBe(expectedAnswer);
});

test.each([
  ['refused', { status: 500, body: 'no' }],
  ['HTML', { body: '<html>' }],
  ['a list', { body: [1] }],
  ['without data', { body: { errNo: 0 } }],
  ['silent', { hang: true }],
])('a student can go to class if the answer to the update check is unusable: %s', async (_how, fault) => {
  updates.checkFault = fault;
  expect(await flow.checkUpdate(CLASS_ENTRY)).toEqual({ IS_UPDATE: 0 });
  expect([isOffered(), homeWindow.isVisible()]).toEqual([false, true]);
});

test.each<[WindowGeneration, number, boolean]>([
  ['new', 0, false],
  ['old', 1, true],
])(
  'with %s windows, a check during another one answers IS_UPDATE %i',
  async (generation, answer, isOpened) => {
    const window = new BeforeClassWindow(generation);
    window.BW = homeWindow;
    vi.spyOn(windowAdapter, 'home', 'get').mockReturnValue(window);
    updates.checkFault = {
      delay: 100,
      body: { data: { match: '1', updateInfo: { url: service.origin, vc: 1 } } },
    };
    const [, classAnswer] = await Promise.all([flow.checkUpdate(SIGN_IN), flow.checkUpdate(CLASS_ENTRY)]);
    expect([classAnswer!.IS_UPDATE, isOffered()]).toEqual([answer, isOpened]);
  },
);

test.each([
  ['during a class', () => appState.setState(STATE.ROOM.ROOM_TYPE, 1)],
  [
    'between two rooms',
    () => {
      const replacedHome = Object.assign(new BeforeClassWindow(), { BW: homeWindow, isReplaced: true });
      vi.spyOn(windowAdapter, 'home', 'get').mockReturnValue(replacedHome);
    },
  ],
  [
    'when the student has closed the client meanwhile',
    () => vi.spyOn(fakeShell.application, 'isQuitting', 'get').mockReturnValueOnce(true),
  ],
])('no update is offered %s', async (_when, preventOffer) => {
  preventOffer();
  expect(await flow.checkUpdate(SIGN_IN)).toEqual({ IS_UPDATE: 0 });
});

test('only the update page can open the browser, and only with web addresses', async () => {
  await flow.checkUpdate(SIGN_IN);
  press('MANUAL_DOWNLOAD', { url: 'file:///bin/sh' });
  press('MANUAL_DOWNLOAD', { url: 'https://h/setup.exe' });
  const otherPage = new FakeWindow().page;
  otherPage.url = 'vedozeroz://static/other.html';
  sendFromPage(otherPage, 'MANUAL_DOWNLOAD', [JSON.stringify({ url: 'https://elsewhere' })]);
  sendFromPage(otherPage, 'UPDATE_SHOW_MAIN', ['{}']);
  await vi.waitFor(() => expect(desktop.openExternal.mock.calls).toEqual([['https://h/setup.exe']]));
  expect(isOffered()).toBe(true);
});

test('when the update page crashes the home page returns, and nothing is installed', async () => {
  updates.fileFaults = { speed: 2_000_000 };
  await flow.checkUpdate(SIGN_IN);
  press('UPDATE_DOWNING');
  await vi.waitUntil(() => sentValues('UPDATE_PERCENT').length > 0, { timeout: 10_000 });
  offerWindow()!.page.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  expect([isOffered(), homeWindow.isVisible()]).toEqual([false, true]);
  // By now the whole installer would be there.
  await new Promise(resolve => setTimeout(resolve, 2000));
  expect([existsSync(join(folder, 'appData/Orvane/Update1.exe')), created.quits]).toEqual([false, 0]);
});
