import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fakeNetwork, localData } from '../../../test/support/reporting';
import { appState, STATE } from '../../base/store/state-hub';
import { shell } from '../../shell';
import type { Page } from '../../shell/types';
import { CRASH_EXITS, CRASH_START_SUCCESS, CrashMonitor } from './crash-monitor';
import { crashParameters } from './crash-parameters';
import { CrashReport } from './crash-report';

vi.unmock('../../shell');
vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));
vi.mock('../../base/http/net-request', () => import('../../../test/support/reporting'));

beforeEach(() => {
  fakeNetwork.sentRequests.length = 0;
  localData.del('appInfo');
  localData.del('systemTypeName');
});

test('the crash monitor is started until it succeeds, with the stored student id or "0"', async () => {
  const initCrash = vi.fn().mockReturnValueOnce(7).mockReturnValue(CRASH_START_SUCCESS);
  const report = new CrashReport({ initCrash, uninitCrash() {} });
  await report._report('MainProcess');
  localData.set('appInfo', { uid: 1001 });
  await report._report('V2', 'https://x/front-win-client/index.html');
  await report._report('MainProcess');
  expect(initCrash.mock.calls.map(([{ uid, crash_type, logId }]) => [uid, crash_type, logId])).toEqual([
    [
      '0',
      'MainProcess',
      expect.stringMatching(/_electron\d{4}-\d\d-\d\d_\d\d:\d\d:\d\d_0_defwin7_MainProcess$/),
    ],
    ['1001', 'BeforeClass', expect.stringMatching(/_1001_defwin7_BeforeClass$/)],
  ]);
});

test("crash dumps are sent without the family's data, and again if the upload has failed", async () => {
  const testFolder = await mkdtemp(join(tmpdir(), 'crashes-'));
  const reportFolder = join(testFolder, 'reports');
  const rootPath = join(testFolder, 'crashlog');
  const startMonitor = async () => {
    const monitor = new CrashMonitor(reportFolder);
    await monitor.initCrash({ ...crashParameters('MainProcess'), isUpLoad: true, rootPath });
    return monitor;
  };
  await mkdir(reportFolder);
  await writeFile(
    join(reportFolder, 'report.json'),
    '{"header":{"event":"oom","host":"Li Lei"},"environmentVariables":{"KEY":"secret"}}',
  );
  await writeFile(join(reportFolder, 'half.json'), '{"header":{"ev');

  for (const status of [429, 500]) {
    fakeNetwork.answer = async () => ({ status, body: '' });
    fakeNetwork.sentRequests.length = 0;
    (await startMonitor()).uninitCrash();
    await vi.waitFor(() => expect(fakeNetwork.sentRequests).toHaveLength(1));
    expect(await readdir(reportFolder)).toEqual([]);
    expect(await readdir(rootPath)).toHaveLength(2);
  }

  fakeNetwork.answer = async () => ({ status: 200, body: '' });
  fakeNetwork.sentRequests.length = 0;
  const monitor = await startMonitor();
  await vi.waitFor(async () => expect(await readdir(rootPath)).toEqual([]));
  expect(fakeNetwork.sentRequests.map(({ record }) => record.dump)).toContainEqual({
    header: { event: 'oom' },
  });
  expect(await monitor.initCrash(crashParameters('MainProcess'))).toBe(CRASH_EXITS);
  monitor.uninitCrash();
  await rm(testFolder, { recursive: true });
});

test.each([
  ['home page', 'BeforeClass', 'window', 5],
  ["room's page", 'V2', 'window', 1],
  ['view', 'BV', 'view', 1],
] as const)('a crash of the %s is reported as "%s"', async (_name, type, kind, homePageId) => {
  const rootPath = await mkdtemp(join(tmpdir(), 'crashes-'));
  const monitor = new CrashMonitor(join(rootPath, 'reports'));
  await monitor.initCrash({ ...crashParameters('MainProcess'), isUpLoad: true, rootPath });
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_ID, homePageId);
  shell.application.emit('page-process-gone', { id: 5, kind } as Page, { reason: 'oom' });
  await vi.waitFor(() => expect(fakeNetwork.sentRequests).toHaveLength(2));
  expect(fakeNetwork.sentRequests[0]?.record).toMatchObject({
    parameters: { crash_type: type },
    dump: { reason: 'oom' },
  });
  monitor.uninitCrash();
  await rm(rootPath, { recursive: true });
});

/** Starts a monitor. The function that it returns has a process crash, and returns the minidump in each request. */
async function prepareCrashes(protocol = 'https') {
  const testFolder = await mkdtemp(join(tmpdir(), 'crashes-'));
  shell.application.setPath('userData', testFolder);
  const folder = join(shell.application.crashFolder, 'pending');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'old.dmp'), '');
  await utimes(join(folder, 'old.dmp'), 0, 0);
  const monitor = new CrashMonitor(join(testFolder, 'reports'));
  await monitor.initCrash({
    ...crashParameters('MainProcess'),
    isUpLoad: true,
    url: `${protocol}://service.test/uploader/v1/crash`,
    host: 'https://others.test',
    rootPath: join(testFolder, 'dumps'),
  });
  onTestFinished(async () => {
    monitor.uninitCrash();
    await rm(testFolder, { recursive: true });
  });
  // The minidump of an earlier run is deleted.
  await vi.waitFor(async () => expect(await readdir(folder)).toEqual([]));
  return async (text: string) => {
    fakeNetwork.sentRequests.length = 0;
    await writeFile(join(folder, `${randomUUID()}.dmp`), text);
    shell.application.emit('child-process-gone', { reason: 'crashed' });
    await vi.waitFor(() => expect(fakeNetwork.sentRequests.at(-1)?.url.host).toBe('others.test'));
    const minidumps = fakeNetwork.sentRequests.map(({ record }) => record.minidump as string | undefined);
    return minidumps.map(minidump => minidump && String(gunzipSync(Buffer.from(minidump, 'base64'))));
  };
}

test('a run of the client sends five minidumps at most', async () => {
  const collectMinidumps = await prepareCrashes();
  for (const text of ['1', '2', '3', '4', '5']) expect((await collectMinidumps(text))[0]).toBe(text);
  expect(await collectMinidumps('6')).toEqual([undefined, undefined]);
});

test.each([
  ['goes to the service only', 'https', 200, ['1', undefined]],
  ['is left out if the service refuses it', 'https', 413, ['1', undefined, undefined]],
  ['is not sent over http', 'http', 200, [undefined, undefined]],
])('a minidump %s', async (_what, protocol, status, expectedMinidumps) => {
  const collectMinidumps = await prepareCrashes(protocol);
  fakeNetwork.answer = async () => ({
    status: fakeNetwork.sentRequests.at(-1)?.record.minidump ? status : 200,
    body: '',
  });
  expect(await collectMinidumps('1')).toEqual(expectedMinidumps);
});

test("a minidump is sent without the family's environment variables", async () => {
  vi.stubEnv('BANK_PIN', '4711');
  onTestFinished(() => void vi.unstubAllEnvs());
  const collectMinidumps = await prepareCrashes();
  const variable = 'BANK_PIN=4711\0';
  const wideVariable = String(Buffer.from(variable, 'utf16le'));
  const [minidump] = await collectMinidumps(`stack ${variable} ${wideVariable} heap`);
  expect(minidump?.replaceAll('\0', '')).toBe('stack   heap');
});

test('a crash monitor that could not create its folder can be started again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'crashes-'));
  const monitor = new CrashMonitor(join(folder, 'reports'));
  const parameters = { ...crashParameters('MainProcess'), rootPath: join(folder, 'dumps') };
  await writeFile(parameters.rootPath, '');
  await expect(monitor.initCrash(parameters)).rejects.toThrow();
  await rm(parameters.rootPath);
  expect(await monitor.initCrash(parameters)).toBe(CRASH_START_SUCCESS);
  monitor.uninitCrash();
  await rm(folder, { recursive: true });
});
