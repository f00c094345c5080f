import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { peer, storedFiles } from '../../../service/peers/monitoring';
import { Service } from '../../../service/server';
import { localData } from '../../../test/support/reporting';
import { logEvent } from '../../base/events/event-bus';
import { decompress } from '../../base/files/archives';
import { apis, endpoints, studentAppConfig } from '../../config';
import { createEndpointsAt } from '../../config/endpoints';
import { LoggerHelper } from './log-archives';
import { LogService } from './log-service';

vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));
vi.mock('../../base/tools/environment', async original => ({ ...(await original<object>()), isDev: false }));
vi.mock('../../base/http/net-request', () => ({
  netRequest: (url: string, { method, headers, body }: RequestInit = {}) =>
    fetch(url, { method, headers, body }),
}));

let service: Service;
let root: string;

beforeAll(async () => {
  service = await new Service([peer]).start();
  Object.assign(endpoints, createEndpointsAt(service.origin));
  Object.assign(apis, {
    BATCH: `${service.origin}/api/frontend/log/batch`,
    getCosToken: `${service.origin}/tuvolog/record/pass`,
    uploadLogFile: `${service.origin}/tuvolog/record/file`,
  });
});
afterAll(() => service.close());

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'log-archives-'));
  await mkdir(join(root, 'archives'));
  peer.control?.({});
  storedFiles.clear();
  service.requests.length = 0;
  localData.set('appInfo', { uid: 1001 });
  studentAppConfig._setUid('');
  return () => rm(root, { recursive: true });
});

const DAY_MS = 24 * 60 * 60 * 1000;

async function write(path: string, text: string, ageMs = 0): Promise<void> {
  const file = join(root, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
  const time = new Date(Date.now() - ageMs);
  if (ageMs) await utimes(file, time, time);
}

/** Does what a start of the client does with its logs. Settles when all uploads have been tried. */
async function startRun({
  duringStart = async () => {},
  service = new LogService() as Pick<LogService, 'upload'>,
} = {}) {
  const places = { logs: join(root, 'logs'), archives: join(root, 'archives') };
  const helper = new LoggerHelper(service, places, async () => {});
  helper._removeLogFileList();
  await duringStart();
  const sending = helper.sendPreviousRun();
  await vi.waitFor(() => expect(logEvent.emit('MainWindowReady')).toBe(true));
  await sending;
  return helper;
}

const sentRecords = () =>
  service.requests
    .filter(request => request.path === '/tuvolog/record/file')
    .map(({ body }) => JSON.parse(body));

async function unpack(zip: Buffer): Promise<string> {
  await writeFile(join(root, 'sent.zip'), zip);
  await decompress(join(root, 'sent.zip'), join(root, 'sent'));
  return join(root, 'sent');
}

test('a start sends all logs of the previous run, and keeps those of the current run', async () => {
  await write('logs/old-simple.log', '上一次', DAY_MS);
  await write('logs/crashlog/dump.json', 'old', DAY_MS);
  await write('logs/netlog.json', 'old', DAY_MS);
  await startRun({
    duringStart: async () => {
      await write('logs/new-simple.log', 'this run');
      await write('logs/netlog.json', 'this run');
    },
  });

  const [[path = '', zip] = []] = storedFiles;
  expect(path).toMatch(/^\/stand-in-logs\/here\/client\/\d{4}-\d\d-\d\d-\d{6}_[0-9a-f]{8}-bootstrap\.zip$/);
  const sentFolder = await unpack(zip!);
  expect(await readFile(join(sentFolder, 'old-simple.log'), 'utf8')).toBe('上一次');
  expect(await readFile(join(sentFolder, 'crashlog/dump.json'), 'utf8')).toBe('old');
  expect(existsSync(join(sentFolder, 'new-simple.log'))).toBe(false);

  expect((await readdir(join(root, 'logs'))).sort()).toEqual(['crashlog', 'netlog.json', 'new-simple.log']);
  expect(await readFile(join(root, 'logs/netlog.json'), 'utf8')).toBe('this run');
  expect(await readdir(join(root, 'archives'))).toEqual([]);
  expect(sentRecords()).toMatchObject([{ uID: 1001, busname: 'pc', fileName: path.split('/').at(-1) }]);
});

test.each(['token', 'storage', 'record'])(
  'if the %s request fails, the next start sends the logs again, under the same student',
  async failingRequest => {
    await write('logs/a-simple.log', 'first run', DAY_MS);
    peer.control?.({ [failingRequest]: failingRequest === 'record' ? 'garbage' : 'fail' });
    await startRun();
    expect(await readdir(join(root, 'logs'))).toEqual([]);
    expect((await readdir(join(root, 'archives'))).filter(name => name.endsWith('.zip'))).toHaveLength(1);

    peer.control?.({});
    service.requests.length = 0;
    storedFiles.clear();
    localData.set('appInfo', { uid: 2002 });
    await write('logs/b-simple.log', 'second run', DAY_MS / 2);
    await startRun();
    expect(sentRecords().map(({ uID }) => uID)).toEqual([2002, 1001]);
    expect(storedFiles.size).toBe(2);
    expect(await readdir(join(root, 'archives'))).toEqual([]);
  },
);

test('one refused archive does not keep others from being sent, but three refusals end the uploads', async () => {
  const names = ['a', 'b', 'c', 'd', 'e'].map(name => `${name}.zip`);
  for (const name of names) await write(`archives/${name}`, 'PK', DAY_MS);
  const upload = vi.fn(async (zip: string) => !zip.endsWith('a.zip'));
  await startRun({ service: { upload } });
  expect(await readdir(join(root, 'archives'))).toEqual(['a.zip']);

  for (const name of names) await write(`archives/${name}`, 'PK', DAY_MS);
  upload.mockReset().mockResolvedValue(false);
  await startRun({ service: { upload } });
  expect(upload).toHaveBeenCalledTimes(3);
});

test('logs of runs without a sign-in wait for a student, and are sent under that one', async () => {
  localData.set('appInfo', { uid: '0' });
  await write('logs/a-simple.log', 'first start', DAY_MS);
  await startRun();
  expect(storedFiles.size).toBe(0);
  localData.set('appInfo', { uid: 3003 });
  await startRun();
  expect(sentRecords()).toMatchObject([{ uID: 3003 }]);
});

test('logs are still sent if the client was killed while it packed them', async () => {
  await write('logs/a-simple.log', 'kept', DAY_MS);
  await write('archives/half/a-simple.log', 'copy');
  await write('archives/half.part', 'PK');
  await startRun();
  expect(storedFiles.size).toBe(1);
  expect(await readdir(join(root, 'archives'))).toEqual([]);
});

test('an archive without logs is not sent', async () => {
  await write('logs/netlog.json', '{}', DAY_MS);
  await startRun();
  expect(storedFiles.size).toBe(0);
  expect(await readdir(join(root, 'logs'))).toEqual([]);
});

test('archives older than eight days are deleted, and all earlier ones if they take too much space', async () => {
  const bigText = Buffer.alloc(61 * 1024 * 1024).toString();
  await write('logs/a-simple.log', 'x', DAY_MS);
  await write('archives/nine-days.zip', 'x', 9 * DAY_MS);
  await write('archives/a-week/x', 'x', 7.9 * DAY_MS);
  await write('archives/a-week.zip', 'x', 7.9 * DAY_MS);
  peer.control?.({ token: 'fail' });
  await startRun();
  expect(await readdir(join(root, 'archives'))).toContain('a-week.zip');
  expect(await readdir(join(root, 'archives'))).not.toContain('nine-days.zip');

  await write('archives/big.zip', bigText, DAY_MS);
  await write('logs/b-simple.log', 'x', DAY_MS);
  await startRun();
  const remainingNames = await readdir(join(root, 'archives'));
  expect(remainingNames).not.toContain('big.zip');
  expect(remainingNames).not.toContain('a-week.zip');
  expect(remainingNames.some(name => name.endsWith('-bootstrap.zip'))).toBe(true);
});

test('after a class the logs are sent with the stored settings, and stay on the disk', async () => {
  localData.set(
    'LocalCommonData_initRoomData',
    JSON.stringify({ longConnSign: { connSign: 'whole-class' } }),
  );
  const helper = await startRun({ duringStart: () => write('logs/now-simple.log', 'in class') });
  // Another student has taken the class, and has signed out since.
  localData.set('appInfo', { uid: 2002 });
  await helper._exit();
  expect(sentRecords()).toMatchObject([{ uID: 2002 }]);
  const [[path = '', zip] = []] = storedFiles;
  expect(path).toMatch(/-exitClassRoom\.zip$/);
  const sentFolder = await unpack(zip!);
  const settings = await readFile(join(sentFolder, 'config.json'), 'utf8');
  expect(JSON.parse(settings)).toMatchObject({ appInfo: { uid: 2002 } });
  expect(settings).not.toContain('whole-class');
  expect((await stat(join(root, 'logs/now-simple.log'))).size).toBeGreaterThan(0);
});
