import { randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { shellCookies } from '../base/http/cookies';
import { bandwidth } from './bandwidth';
import { BatchDownload, type BatchDownloadConfig } from './batch-download';
import { download } from './file-download';
import { heavyWork } from './heavy-work';
import { downloadList, type ListEvents } from './list-download';
import { sessionDownload } from './session-download';
import { connectDownloads } from './upcalls';
import { downloadFile } from './zip-download';

vi.mock('./heavy-work', async () => {
  const { createTestProcess } = await import('./testing');
  return { heavyWork: createTestProcess() };
});
// A connection that breaks off is a failure only while there is a network.
vi.mock('../shell/tools/in-network', () => ({ isInNetwork: () => true }));

const service = new Service([peer]);
const query = vi.fn(async (url: string) => url);
let folder: string;

beforeAll(() => service.start());
afterAll(async () => {
  heavyWork.end();
  await service.close();
});
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'batch-'));
  connectDownloads({ cdn: { query, clean: () => {} } });
  query.mockClear();
  setFaults({});
  for (const name of ['a', 'b', 'c', 'd']) addPackageFile(name, randomBytes(100_000));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

async function runBatch(names: string[], config: Partial<BatchDownloadConfig> = {}) {
  const reports: string[] = [];
  const list = names.map(fileName => ({
    url: `${service.origin}/package-files/${fileName}`,
    targetPath: folder,
    fileName,
  }));
  const batch = new BatchDownload(
    list,
    { parallel: 2, ...config },
    {
      onEndSingle: ({ fileName }) => reports.push(`file ${fileName}`),
      onEnd: files => reports.push(`end ${files.length}`),
      onError: ({ message }, finishedFiles, { fileName }) =>
        reports.push(`${fileName}: ${message}, ${finishedFiles.length}`),
    },
  );
  await batch.start();
  return reports;
}

test('the files wait while a class needs the bandwidth, and what has come until then is kept', async () => {
  setFaults({ '*': { speed: 10_000 } });
  const whenReported = runBatch(['a', 'b', 'c']);
  const listStartedFiles = () => readdirSync(folder).filter(name => statSync(join(folder, name)).size > 0);
  await vi.waitFor(() => expect(listStartedFiles()).toHaveLength(2));
  // The download process has told of both answers by then.
  await delay(100);
  const requestsBefore = service.requests.length;
  bandwidth.reserve();
  await delay(300);
  expect(service.requests).toHaveLength(requestsBefore);
  setFaults({});
  bandwidth.release();
  expect(await whenReported).toHaveLength(3);
  const [a, b] = service.requests.slice(requestsBefore);
  expect([a?.headers.range, b?.headers.range]).not.toContain(undefined);
});

test('all files are downloaded, the last one is reported with the end, and the host is chosen once', async () => {
  setFaults({ b: { speed: 200_000 } });
  const anyFile = expect.stringMatching(/^file /);
  expect(await runBatch(['a', 'b', 'c'])).toEqual([anyFile, anyFile, 'end 3']);
  expect(readdirSync(folder).sort()).toEqual(['a', 'b', 'c']);
  expect(query).toHaveBeenCalledOnce();
});

test('with whenErrorStop the first failure ends the batch, and no partial file is left', async () => {
  setFaults({ a: { speed: 50_000 }, b: { status: 404 } });
  const reports = await runBatch(['a', 'b', 'c', 'd'], { whenErrorStop: true });
  expect(reports).toEqual(['b: Response status was 404, 0']);
  expect(readdirSync(folder)).toEqual([]);
  expect(service.requests.map(({ path }) => path.at(-1))).not.toContain('d');
});

test('without whenErrorStop the batch continues after a failure, but reports no end', async () => {
  setFaults({ a: { cutAfter: 10 } });
  const reports = await runBatch(['a', 'b', 'c']);
  expect(reports.filter(line => line.startsWith('file'))).toHaveLength(2);
  expect(reports.join()).not.toContain('end');
});

test.each<[string, () => string, string?]>([
  ['the service’s own host gets the session cookie', () => service.origin, 'session=1'],
  ['it gets none over plain http if the service has https', () => service.origin.replace('http', 'https')],
  ['any other host gets none', () => 'http://h.test'],
])('%s', async (_, appHost, cookie) => {
  const { runtimeConfig } = await import('../config');
  const { appState, STATE } = await import('../base/store/state-hub');
  appState.setState(STATE.USER.COOKIE, 'session=1');
  vi.spyOn(runtimeConfig, 'appHost', 'get' as never).mockReturnValue(appHost());
  service.requests.length = 0;
  await download(`${service.origin}/package-files/a`, { directory: folder });
  expect(service.requests[0]!.headers.cookie).toBe(cookie);
});

test('downloadFile answers with the reason why an archive could not be downloaded', async () => {
  const request = {
    url: `${service.origin}/none.zip`,
    tempDirectory: folder,
    filename: 'x',
    directory: join(folder, 'x'),
  };
  expect(await downloadFile(request)).toEqual({
    status: 1,
    errmsg: '文件下载失败！请检查您的网络状况 Response status was 404',
    data: '',
  });
});

const addressOf = (name: string) => `${service.origin}/package-files/${name}`;

test('download repeats a failed request if it may, and tells its callbacks how it has ended', async () => {
  const onCompleted = vi.fn();
  const onError = vi.fn(() => {
    throw new Error('a fault of the caller');
  });
  const options = { directory: folder, onCompleted, onError };
  setFaults({ a: { failFirst: 1 } });
  const message = '文件下载失败！请检查您的网络状况 Response status was 503';
  await expect(download(addressOf('a'), options)).rejects.toThrow(message);
  expect(onError).toHaveBeenCalledOnce();
  expect(onCompleted).not.toHaveBeenCalled();

  setFaults({ a: { failFirst: 1 } });
  const result = await download(addressOf('a'), { ...options, retry: true });
  expect(result).toMatchObject({ filename: 'a', fileSize: 100_000 });
  expect(onCompleted).toHaveBeenCalledExactlyOnceWith(result);
  expect(onError).toHaveBeenCalledOnce();
});

test('downloadList tries the addresses of each file in turn, and ends with what became of all files', async () => {
  const events: [string, unknown][] = [];
  const list = [
    { url: [addressOf('none'), addressOf('a')], targetPath: folder, fileName: 'a' },
    { url: addressOf('none'), targetPath: folder, fileName: 'none' },
  ];
  await downloadList({ list, callback: (...event) => events.push(event) });
  expect(events[0]![0]).toBe('onInit');
  const [name, { percent, downLoadItem }] = events.at(-1) as [
    'onProgress',
    { percent: 100; downLoadItem: object[] },
  ];
  expect([name, percent]).toEqual(['onProgress', 100]);
  expect(downLoadItem).toHaveLength(2);
  expect(downLoadItem).toContainEqual({
    ...list[0],
    downloadState: expect.objectContaining({ path: join(folder, 'a'), fileSize: 100_000 }),
  });
  expect(downLoadItem).toContainEqual({ ...list[1], downloadState: 'error : 文件下载错误，请稍后重试' });
});

test('a list stops at once while its servers are silent, and tries no other address', async () => {
  setFaults({ '*': { silentAfter: 0 } });
  service.requests.length = 0;
  const url = [addressOf('a'), addressOf('b')];
  const startTime = performance.now();
  await downloadList({
    list: { url, targetPath: folder, fileName: 'a' },
    config: { timeout: 10_000 },
    callback: (_event, data) => 'stop' in data && setTimeout(data.stop, 300),
  });
  expect(performance.now() - startTime).toBeLessThan(5000);
  expect(service.requests.length).toBeLessThan(2);
});

test('a list that is stopped starts no other file, and reports nothing more', async () => {
  setFaults({ '*': { speed: 50_000 } });
  const list = ['a', 'b', 'c'].map(fileName => ({ url: addressOf(fileName), targetPath: folder, fileName }));
  service.requests.length = 0;
  const percents: number[] = [];
  let stop = () => {};
  const callback = (event: keyof ListEvents, data: ListEvents[typeof event]) => {
    if ('stop' in data) stop = data.stop;
    else {
      percents.push(data.percent);
      stop();
    }
  };
  await downloadList({ list, callback });
  expect(percents).toEqual([1]);
  expect(service.requests).toHaveLength(2);
  expect(readdirSync(folder)).toEqual([]);
});

test('sessionDownload sends the browser’s cookies, and goes on after an interruption', async () => {
  vi.spyOn(shellCookies, 'get').mockResolvedValue([{ name: 'name', value: '小明' }]);
  addPackageFile('big', randomBytes(3_000_000));
  setFaults({ big: { cutAfter: 1_600_000 } });
  service.requests.length = 0;
  const [onProgress, onCompleted, onError] = [vi.fn(), vi.fn(), vi.fn()];
  const options = { directory: folder, filename: 'setup.exe', onProgress, onCompleted, onError };
  const result = await sessionDownload.download(addressOf('big'), options);
  expect(result).toMatchObject({ filename: 'setup.exe', path: folder, fileSize: 3_000_000 });
  expect(onCompleted).toHaveBeenCalledExactlyOnceWith(result);
  expect(onError).toHaveBeenCalledExactlyOnceWith('interrupted');
  expect(onProgress.mock.lastCall![0]).toMatchObject({ percent: 100, filename: 'setup.exe' });
  const { cookie } = service.requests[0]!.headers;
  expect(Buffer.from(cookie!, 'latin1').toString()).toBe('name=小明');
  // The cookies would go to another host, too.
  expect(query).not.toHaveBeenCalled();
  setFaults({});
  expect(await sessionDownload.download(addressOf('a'), options)).toMatchObject({ filename: 'setup.exe' });
  expect(await sessionDownload.download(addressOf('none'), options)).toBe('interrupted');
});
