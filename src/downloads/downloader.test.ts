import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { FileFaults } from '../../service/file-faults';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { Downloader, type FileDownloadOptions } from './downloader';
import { heavyWork } from './heavy-work';
import { TransferError, toTransferError } from './transfer-records';
import { connectDownloads, upcalls } from './upcalls';

vi.mock('./heavy-work', async () => {
  const { createTestProcess } = await import('./testing');
  return { heavyWork: createTestProcess() };
});

const network = vi.hoisted(() => ({ isThere: true }));
vi.mock('../shell/tools/in-network', () => ({ isInNetwork: () => network.isThere }));

const CONTENT = randomBytes(3_000_000);
const service = new Service([peer]);
let url: string;
let digest: string;
let folder: string;

beforeAll(async () => {
  await service.start();
  const bigFile = addPackageFile('big.zip', CONTENT);
  url = service.origin + bigFile.path;
  digest = bigFile.digest;
});
afterAll(async () => {
  heavyWork.end();
  await service.close();
});
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'download-'));
  setFaults({});
  service.requests.length = 0;
});
const { cdn } = upcalls;
afterEach(() => {
  vi.restoreAllMocks();
  connectDownloads({ cdn });
  rmSync(folder, { recursive: true, force: true });
});

const createDownloader = (options: FileDownloadOptions = {}) => new Downloader(url, folder, options);
const setFileFaults = (faults: FileFaults) => setFaults({ 'big.zip': faults });
const requestedRanges = () => service.requests.map(({ headers }) => headers.range);

test('a complete download saves the file under its name and reports growing progress up to 100', async () => {
  setFileFaults({ speed: 3_000_000 });
  const job = createDownloader({ progressThrottle: 100, digest, fileName: `${digest}.zip` });
  const percentages: number[] = [];
  job.on('progress', ({ progress }) => percentages.push(progress));
  const end = await job.start();
  expect(end).toMatchObject({ totalSize: CONTENT.length, downloadedSize: CONTENT.length });
  expect(readFileSync(end!.filePath).equals(CONTENT)).toBe(true);
  expect(readdirSync(folder)).toEqual([`${digest}.zip`]);
  expect(percentages.length).toBeGreaterThan(3);
  expect(percentages).toEqual(percentages.toSorted((a, b) => a - b));
  expect(percentages.at(-1)).toBe(100);
});

test.each<[string, FileFaults, string]>([
  ['is missing', { status: 404 }, 'refused'],
  ['breaks off', { cutAfter: 1_000_000 }, 'network'],
  ['goes silent', { silentAfter: 1_000_000 }, 'timeout'],
  ['has a wrong digest', { wrongDigest: true }, 'digest'],
  ['is replaced by a sign-in page', { notZip: true }, 'digest'],
  ['is truncated', { piece: 1000 }, 'network'],
])('a file that %s (%j) fails as "%s" and leaves nothing under its name', async (_, faults, kind) => {
  setFileFaults(faults);
  const job = createDownloader({ digest, fileName: 'big.zip', timeout: 1000 });
  const onError = vi.fn();
  job.on('error', onError);
  await expect(job.start()).rejects.toMatchObject({ kind });
  expect(onError).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ kind }));
  expect(existsSync(join(folder, 'big.zip'))).toBe(false);
});

test('a refusal whose text never ends is not read to its end', async () => {
  const server = createServer((_, response) => {
    const timer = setInterval(() => response.write('x'.repeat(1000)), 1);
    response.writeHead(404).once('close', () => clearInterval(timer));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const job = new Downloader(`http://127.0.0.1:${port}/a`, folder);
  await expect(job.start()).rejects.toMatchObject({ kind: 'refused' });
  server.close();
});

test.skipIf(process.platform === 'win32')(
  'a full disk is reported as such, and the partial file is deleted',
  async () => {
    symlinkSync('/dev/full', join(folder, `${digest}.part`));
    await expect(createDownloader({ digest }).start()).rejects.toMatchObject({ kind: 'diskFull' });
    expect(readdirSync(folder)).toEqual([]);
  },
);

test('a download that stalls again and again is resumed as long as more data arrives', async () => {
  setFileFaults({ silentAfter: 300_000 });
  const job = createDownloader({ fileName: 'big.zip', reconnectAfter: 300, timeout: 2000 });
  const onSilent = vi.fn();
  job.on('silent', onSilent);
  expect(readFileSync((await job.start())!.filePath).equals(CONTENT)).toBe(true);
  expect(onSilent).toHaveBeenCalled();
});

test.each<[string, FileFaults, object]>([
  ['goes on where its connection has broken off', {}, { totalSize: CONTENT.length }],
  ['fails if the server always begins anew, and breaks off', { ignoresRanges: true }, { kind: 'network' }],
])('a large file %s', async (_, faults, outcome) => {
  setFileFaults({ cutAfter: 1_600_000, ...faults });
  const job = createDownloader({ fileName: 'big.zip', resumesAfterBreak: true, recoveryLimit: 1000 });
  expect(await job.start().catch(error => error)).toMatchObject(outcome);
});

test('a host that accepts no connection gets as much time as one that is silent', async () => {
  const failByTimeout = async () => {
    await delay(20);
    throw new TransferError('timeout', 'nobody has answered');
  };
  vi.spyOn(heavyWork, 'run').mockImplementation(failByTimeout);
  const startTime = performance.now();
  await expect(createDownloader({ reconnectAfter: 100, timeout: 300 }).start()).rejects.toMatchObject({
    kind: 'timeout',
  });
  expect(performance.now() - startTime).toBeGreaterThanOrEqual(300);
});

test('a download goes on after the computer has slept, and when the network is back', async () => {
  const { now } = performance;
  let sleptMs = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + sleptMs);
  setFileFaults({ silentAfter: 1_000_000 });
  const job = createDownloader({
    fileName: 'big.zip',
    reconnectAfter: 300,
    timeout: 2000,
    recoveryLimit: 5000,
  });
  job.once('start', () => {
    sleptMs = 8 * 3_600_000;
    setFileFaults({ cutAfter: 1000 });
    network.isThere = false;
    job.once('start', () =>
      setTimeout(() => {
        setFileFaults({});
        network.isThere = true;
      }, 500),
    );
  });
  expect(readFileSync((await job.start())!.filePath).equals(CONTENT)).toBe(true);
});

test('a silent name server is awaited for ten seconds, not for ten requests', async () => {
  const { now } = performance;
  let waitedMs = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + waitedMs);
  const runTask = vi.spyOn(heavyWork, 'run').mockImplementation(async () => {
    waitedMs += 10_000;
    throw new TransferError('offline', 'nobody knows the host');
  });
  await expect(createDownloader({ recoveryLimit: 10_000 }).start()).rejects.toMatchObject({
    kind: 'offline',
  });
  expect(runTask).toHaveBeenCalledTimes(2);
});

test('a host that refuses connections is not taken for a lost network where there is no IPv6', () => {
  const errors = ['ENETUNREACH', 'ECONNREFUSED'].map(code => Object.assign(new Error(code), { code }));
  const error = Object.assign(new AggregateError(errors), { code: 'ENETUNREACH' });
  expect(toTransferError(error).kind).toBe('network');
});

test('after a host has failed, the next download can use another one', async () => {
  let chosenUrl = 'http://127.0.0.1:1/big.zip';
  const clean = () => {
    chosenUrl = url;
  };
  connectDownloads({ cdn: { query: async () => chosenUrl, clean } });
  await expect(createDownloader().start()).rejects.toMatchObject({ kind: 'network' });
  expect(await createDownloader().start()).toMatchObject({ totalSize: CONTENT.length });
});

test('a download whose host falls silent goes on from another one, where it broke off', async () => {
  const silentHost = createServer((_request, response) => {
    response.writeHead(200, { etag: '"of this host"' }).write(CONTENT.subarray(0, 1_000_000));
  }).listen(0, '127.0.0.1');
  await once(silentHost, 'listening');
  let chosenUrl = `http://127.0.0.1:${(silentHost.address() as AddressInfo).port}/big.zip`;
  const clean = (silentUrl?: string) => {
    if (silentUrl === chosenUrl) chosenUrl = url;
  };
  connectDownloads({ cdn: { query: async () => chosenUrl, clean } });
  const end = await createDownloader({ digest, reconnectAfter: 300, timeout: 2000 }).start();
  expect(end).toMatchObject({ totalSize: CONTENT.length, downloadedSize: 2_000_000 });
  silentHost.close();
});

test('with a digest, an interrupted download is resumed where it broke off', async () => {
  setFileFaults({ cutAfter: 1_000_000 });
  await expect(createDownloader({ digest }).start()).rejects.toThrow();
  setFileFaults({});
  const end = await createDownloader({ digest, fileName: 'big.zip' }).start();
  const resumePosition = Number(/^bytes=(\d+)-$/.exec(requestedRanges()[1]!)?.[1]);
  expect(resumePosition).toBeGreaterThan(900_000);
  expect(end!.downloadedSize).toBe(CONTENT.length - resumePosition);
  expect(readFileSync(end!.filePath).equals(CONTENT)).toBe(true);
});

test('a file is downloaded from its beginning again if the server ignores ranges', async () => {
  setFileFaults({ cutAfter: 1_000_000 });
  await expect(createDownloader({ digest }).start()).rejects.toThrow();
  setFileFaults({ ignoresRanges: true });
  const end = await createDownloader({ digest, fileName: 'big.zip' }).start();
  expect(readFileSync(end!.filePath).equals(CONTENT)).toBe(true);
});

test('a partial file with the content of another file is discarded after its digest was checked', async () => {
  writeFileSync(join(folder, `${digest}.part`), randomBytes(1_000_000));
  await expect(createDownloader({ digest }).start()).rejects.toMatchObject({ kind: 'digest' });
  const end = await createDownloader({ digest, fileName: 'big.zip' }).start();
  expect(readFileSync(end!.filePath).equals(CONTENT)).toBe(true);
});

test('a partial file that is already complete gets its name without another byte being downloaded', async () => {
  writeFileSync(join(folder, `${digest}.part`), CONTENT);
  expect(await createDownloader({ digest, fileName: 'big.zip' }).start()).toMatchObject({
    downloadedSize: 0,
  });
});

test.each([
  ['is the same', false],
  ['has changed', true],
])('a paused and resumed download is complete, even if the file on the server %s', async (_, changes) => {
  setFileFaults({ speed: 2_000_000, changes });
  const job = createDownloader({ fileName: 'big.zip', progressThrottle: 50 });
  const whenSaved = job.start();
  await new Promise<void>(resolve => {
    job.on('progress', ({ downloaded }) => {
      if (downloaded > 500_000) resolve();
    });
  });
  job.pause();
  await new Promise(resolve => setTimeout(resolve, 100));
  job.resume();
  const content = readFileSync((await whenSaved)!.filePath);
  expect(content.length).toBe(CONTENT.length);
  const differences = content.filter((byte, index) => byte !== CONTENT[index]).length;
  expect(differences).toBe(changes ? 1 : 0);
});

test('a stopped download deletes its partial file and emits only "stop"', async () => {
  setFileFaults({ speed: 1_000_000 });
  const job = createDownloader({ fileName: 'big.zip' });
  const events: string[] = [];
  for (const event of ['stop', 'end', 'error'] as const) job.on(event, () => events.push(event));
  job.on('start', () => job.stop());
  expect(await job.start()).toBeUndefined();
  expect(events).toEqual(['stop']);
  expect(readdirSync(folder)).toEqual([]);
});

test('the partial file is deleted when the client disconnects from the download process', async () => {
  setFileFaults({ speed: 1_000_000 });
  await new Promise<unknown>(report => {
    const transfer = heavyWork.run('transfer', { url, folder, partialName: 'x.part' }, { report });
    transfer.catch(() => {});
  });
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual(['x.part']));
  (heavyWork['runningWorker']!.worker as ChildProcess).disconnect();
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual([]));
});

test('a download fails when its process ends, and the next one starts a new process', async () => {
  setFileFaults({ speed: 1_000_000 });
  const job = createDownloader({ digest });
  job.on('start', () => heavyWork.end());
  await expect(job.start()).rejects.toThrow('the worker has ended');
  setFileFaults({});
  expect(await createDownloader({ digest, fileName: 'big.zip' }).start()).toBeDefined();
});
