import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { MainCrashMonitor } from './crash-monitor';
import { CRASH_EXITS, CRASH_START_SUCCESS, crashParameters } from './crash-parameters';
import { CrashReport } from './crash-report';
import { localData, wire } from './testing';

vi.mock('../base/local-data', () => import('./testing'));
vi.mock('../base/net-request', () => import('./testing'));

beforeEach(() => {
  wire.sent.length = 0;
  localData.del('appInfo');
  localData.del('systemTypeName');
});

test('the main process is watched once, under the stored student or "0"', async () => {
  const initCrash = vi.fn().mockReturnValueOnce(7).mockReturnValue(CRASH_START_SUCCESS);
  const report = new CrashReport({ initCrash, uninitCrash() {} });
  await report._report('MainProcess');
  localData.set('appInfo', { uid: 1001 });
  await report._report('V2', 'https://x/front-win-client/index.html');
  await report._report('MainProcess');
  expect(initCrash.mock.calls.map(([, , { uid, crash_type, logId }]) => [uid, crash_type, logId])).toEqual([
    [
      '0',
      'MainProcess',
      expect.stringMatching(/_electron\d{4}-\d\d-\d\d_\d\d:\d\d:\d\d_0_defwin7_MainProcess$/),
    ],
    ['1001', 'BeforeClass', expect.stringMatching(/_1001_defwin7_BeforeClass$/)],
  ]);
});

test('the dump of a crash is sent by the next start, without the environment, and again until it has arrived', async () => {
  const rootPath = await mkdtemp(join(tmpdir(), 'crashes-'));
  await writeFile(
    join(rootPath, 'report.json'),
    '{"header":{"event":"oom"},"environmentVariables":{"KEY":"secret"}}',
  );
  const facts = {
    type: 'MainProcess',
    uid: '1',
    trueUid: '1',
    rootPath,
    url: 'http://a/crash',
    host: 'http://b/',
  };
  const start = (envType?: 'Test') => {
    const monitor = new MainCrashMonitor();
    return monitor
      .initCrash('id', 'name', crashParameters({ ...facts, runtime: { envType } }))
      .then(() => monitor);
  };

  (await start('Test')).uninitCrash();
  wire.answer = async () => ({ status: 500, body: '' });
  (await start()).uninitCrash();
  await vi.waitFor(() => expect(wire.sent).toHaveLength(2));
  expect(await readdir(rootPath)).toEqual(['report.json']);

  wire.answer = async () => ({ status: 200, body: '' });
  const monitor = await start();
  await vi.waitFor(async () => expect(await readdir(rootPath)).toEqual([]));
  expect(wire.sent.at(-1)?.record.dump).toEqual({ header: { event: 'oom' } });
  expect(await monitor.initCrash('id', 'name', crashParameters({ ...facts, runtime: {} }))).toBe(CRASH_EXITS);
  monitor.uninitCrash();
  await rm(rootPath, { recursive: true });
});
