import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { heavyWork } from './heavy-work';
import { TaskDownloadManager } from './task-downloads';

vi.mock('./heavy-work', async () => {
  const { createTestProcess } = await import('./testing');
  return { heavyWork: createTestProcess() };
});

const service = new Service([peer]);
const folder = mkdtempSync(join(tmpdir(), 'tasks-'));
const { singleDownloader: single, batchDownloader: batch } = new TaskDownloadManager();
let url: string;

beforeAll(async () => {
  await service.start();
  url = service.origin + addPackageFile('setup.exe', Buffer.alloc(1_000_000, 'x')).path;
});
afterAll(async () => {
  heavyWork.end();
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

const start = (callbacks = {}, address = url) =>
  single.startDownload({ url: address, dest: folder, options: { fileName: 'app/setup.exe' }, callbacks });
const stateOf = (address = url) => single.checkTaskStatus(address).state;

test('an address has one download at a time, which can be paused, resumed and started again at its end', async () => {
  setFaults({ '*': { speed: 1_000_000 } });
  const events: string[] = [];
  const note = (event: string) => () => void events.push(event);
  const callbacks = { onPause: note('pause'), onResume: note('resume'), onEnd: note('end') };
  const [firstAnswer, secondAnswer] = await Promise.all([start(callbacks), start()]);
  expect([firstAnswer!.message, secondAnswer!.message]).toEqual([
    'Download task started',
    'Task is already downloading',
  ]);
  single.pauseDownload(url);
  expect(await start()).toMatchObject({
    result: false,
    message: 'Task is paused',
    download: firstAnswer!.download,
  });
  single.resumeDownload(url);
  await firstAnswer!.download!.whenEnded;
  expect([events, stateOf(), readdirSync(join(folder, 'app'))]).toEqual([
    ['pause', 'resume', 'end'],
    'completed',
    ['setup.exe'],
  ]);
  // A late click changes nothing of what has ended.
  single.pauseDownload(url);
  expect((await start()).result).toBe(true);
  expect(single.stopDownload(url)).toEqual({ result: true, message: 'Download task stopped' });
  expect(single.checkTaskStatus(url)).toEqual({ result: false, message: 'Task not found' });
});

test('a download that is stopped in its last moment does not report its end', async () => {
  setFaults({});
  const onEnd = vi.fn();
  const onProgress = ({ progress }: { progress: number }) => progress === 100 && single.stopDownload(url);
  const { download } = await start({ onProgress, onEnd });
  await download!.whenEnded;
  expect([download!.state, onEnd.mock.calls]).toEqual(['stoped', []]);
});

test.each([
  [{ status: 404 }, 'error', ['error']],
  [{ silentAfter: 1000 }, 'timeout', ['timeout']],
])('a download that fails by %o reports "%s" once, and can start again', async (fault, state, expected) => {
  setFaults({ '*': fault });
  const events: string[] = [];
  const callbacks = {
    onError: () => void events.push('error'),
    onTimeOut: () => void events.push('timeout'),
  };
  const options = { fileName: 'setup.exe', timeout: 300 };
  const { download } = await single.startDownload({ url, dest: folder, options, callbacks });
  await download!.whenEnded;
  expect([stateOf(), events]).toEqual([state, expected]);
  setFaults({});
  await (await start()).download!.whenEnded;
  expect(stateOf()).toBe('completed');
});

test('stopping a list answers for each address, and a start without an address or folder is rejected', async () => {
  const outcomes = await batch.stopDownload({ url: [url, `${url}?other`] });
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  await expect(start({}, '')).rejects.toThrow('Download URL is required');
  await expect(single.startDownload({ url, dest: '' })).rejects.toThrow('Download destination is required');
});

test('a list of downloads reports its progress as a whole, also if all files are there already', async () => {
  const smallUrl = service.origin + addPackageFile('readme.txt', Buffer.alloc(1000, 'x')).path;
  const dest = mkdtempSync(join(folder, 'list-'));
  const tasks = [url, smallUrl].map(address => ({
    url: address,
    dest,
    options: { fileName: basename(address), keepsExisting: true },
  }));
  for (let round = 0; round < 2; round++) {
    const progress: object[] = [];
    await batch.batchDownload(tasks, all => progress.push(all));
    await Promise.all([url, smallUrl].map(address => single.checkTaskStatus(address).download!.whenEnded));
    expect(progress.at(-1)).toEqual({ totalSize: 1_001_000, downloadedSize: 1_001_000, progress: 100 });
  }
});

test('a file that is there already can be kept', async () => {
  const [onSkip, onEnd] = [vi.fn(), vi.fn()];
  const options = { fileName: 'app/setup.exe', keepsExisting: true };
  const task = { url, dest: folder, options, callbacks: { onSkip, onEnd } };
  await (await single.startDownload(task)).download!.whenEnded;
  expect(stateOf()).toBe('skip');
  expect(onSkip).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ total: 1_000_000 }));
  expect(onEnd).not.toHaveBeenCalled();
});
