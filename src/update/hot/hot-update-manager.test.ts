import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localData } from '../../base/store/local-data';
import { isMac } from '../../base/tools/environment';
import { runtimeConfig } from '../../config';
import { bandwidth } from '../../downloads/bandwidth';
import { apmTool } from '../../monitoring/senders/apm';
import { network } from '../../shell';
import type { HttpRequest, HttpResponse } from '../../shell/types';
import { HotUpdateManager } from './hot-update-manager';

vi.unmock('../../shell');

const BUNDLE_URL = 'https://files.test/hot/update-274.zip?x=1';

const store = new Map<string, unknown>();
const points: Record<string, unknown>[] = [];
const requests: HttpRequest[] = [];
const workerCalls: string[][] = [];
let answer: unknown;
let worker: EventEmitter & { kill: ReturnType<typeof vi.fn> };
let resourcesPath: string;

beforeEach(() => {
  resourcesPath = mkdtempSync(join(tmpdir(), 'velmora-hot-'));
  answer = { data: { match: 1, updateInfo: { url: BUNDLE_URL } } };
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => void store.set(key, value));
  vi.spyOn(apmTool, '_log2APMV2').mockImplementation(point => void points.push(point));
  vi.spyOn(network, 'request').mockImplementation(async request => {
    requests.push(request);
    return { status: 200, ok: true, headers: {}, json: async () => answer } as unknown as HttpResponse;
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  for (const list of [points, requests, workerCalls]) list.length = 0;
  store.clear();
  rmSync(resourcesPath, { recursive: true });
});

function createManager({ isDev = false, isWindows = true } = {}): HotUpdateManager {
  return new HotUpdateManager({
    resourcesPath,
    isDev,
    isWindows,
    startWorker: (...workerArgs) => {
      workerCalls.push(workerArgs);
      worker = Object.assign(new EventEmitter(), { kill: vi.fn() });
      return worker as unknown as ChildProcess;
    },
  });
}

const leaveResult = (result: unknown) =>
  writeFileSync(join(resourcesPath, 'result.json'), JSON.stringify(result));
const DONE_MESSAGE = {
  isSuccess: true,
  download_time: 1,
  zip_time: 2,
  check_archive_time: 3,
  replace_time: 0,
  loggerList: [],
};

test('a sign-in checks for an update of this version, and starts the worker that downloads it', async () => {
  const manager = createManager();
  await manager.toUpdate();
  const { appId, appVersionCode } = runtimeConfig;
  expect(requests[0]).toMatchObject({
    method: 'POST',
    body: `appId=${appId}&vc=${appVersionCode}&os=${isMac ? 'mac-intel64' : 'windows'}`,
  });
  expect(workerCalls).toEqual([[BUNDLE_URL, resourcesPath]]);
  worker.emit('message', DONE_MESSAGE);
  expect(points.map(({ point }) => point)).toEqual(['perf_lx_hotupdate_start', 'perf_lx_hotupdate_pre_suc']);
  expect(points[1]).toMatchObject({
    preSuc: 1,
    downloadTime: 1,
    zipTime: 2,
    checkAsarTime: 3,
    isMac: Number(isMac),
  });
  await manager.toUpdate();
  expect(requests).toHaveLength(1);
});

test('a client that runs from a checkout never checks for updates', async () => {
  await createManager({ isDev: true }).toUpdate();
  expect(requests).toEqual([]);
});

test.each([[{ data: { match: 0 } }], [{ data: { match: 1, updateInfo: { url: '' } } }], [null]])(
  'after the answer %j the next sign-in asks again',
  async answerWithoutUpdate => {
    answer = answerWithoutUpdate;
    const manager = createManager();
    await manager.toUpdate();
    await manager.toUpdate();
    expect([manager.status, requests.length, workerCalls.length]).toEqual(['none', 2, 0]);
  },
);

test.each([
  ['is damaged', { isSuccess: false, msg: 'diffError' }, 3],
  ['brings no newer version that runs', { isSuccess: true }, 3],
  ['cannot be downloaded', { isSuccess: false, msg: 'downloadError' }, 5],
  ['cannot be stored', { isSuccess: false, msg: 'noAccess' }, 5],
  ['does not fit on the disk', { isSuccess: false, msg: 'unZipError', isDiskFull: true }, 5],
  ['is not on the server yet', { isSuccess: false, msg: 'unZipError', isMissing: true }, 5],
])('a bundle that %s (%o) is downloaded in %i of five runs', async (_what, result, fetchCount) => {
  for (let run = 0; run < 5; run++) {
    await createManager().toUpdate();
    worker.emit('message', { ...DONE_MESSAGE, ...result });
    leaveResult({ ...result, fileName: 'update-274.zip' });
  }
  expect(workerCalls).toHaveLength(fetchCount);
  // Another one has succeeded, and brought the version that runs now.
  leaveResult({ isSuccess: true, fileName: 'update-275.zip' });
  store.set('hotUpdateBaseVc', Number(runtimeConfig.appVersionCode) - 1);
  await createManager().toUpdate();
  expect(workerCalls).toHaveLength(fetchCount + 1);
  const resultPoints = points.filter(({ point }) => point === 'perf_xl_hot_updated');
  expect(resultPoints.map(point => point.result)).toEqual([0, 0, 0, 0, 1]);
  expect(existsSync(join(resourcesPath, 'result.json'))).toBe(false);
});

test.each([['null'], ['{"isSuccess":tr'], ['[]']])('a result file with %s is ignored', async text => {
  writeFileSync(join(resourcesPath, 'result.json'), text);
  await createManager().toUpdate();
  expect(points.map(({ point }) => point)).toEqual(['perf_lx_hotupdate_start']);
});

test('abort() ends the worker until the class is over, but not a check that is still running', async () => {
  const manager = createManager();
  const check = manager.toUpdate();
  manager.abort();
  await check;
  expect([manager.status, workerCalls.length]).toEqual(['updating', 1]);
  manager.abort();
  expect(worker.kill).toHaveBeenCalledOnce();
  expect(manager.status).toBe('none');
  expect(points.at(-1)).toMatchObject({ preSuc: 0, preErrorMsg: 'abort' });
  bandwidth.release();
  await vi.waitFor(() => expect(workerCalls).toHaveLength(2));
});

test('an update that the service names only when the class has begun is downloaded after it', async () => {
  const check = createManager().toUpdate();
  bandwidth.reserve();
  await check;
  expect(workerCalls).toEqual([]);
  bandwidth.release();
  await vi.waitFor(() => expect(workerCalls).toHaveLength(1));
});

/** On Linux the helper may be a script. */
const withHelper = test.skipIf(process.platform === 'win32');
const readOutput = () => readFileSync(join(resourcesPath, 'out.log'), 'utf8');
const waitForHelper = () => vi.waitFor(() => expect(readOutput()).toBe(`--resourcesPath=${resourcesPath}\n`));
const installHelper = (name = 'bytecode.exe') =>
  writeFileSync(join(resourcesPath, name), '#!/bin/sh\necho "$@"', { mode: 0o755 });

withHelper.each([
  ['the helper', 'bytecode.exe'],
  ['the client, whose helper is missing,', 'program'],
])(
  '%s installs an update that was left staged before the client checks for another one',
  async (_who, name) => {
    installHelper(name);
    vi.spyOn(process, 'execPath', 'get').mockReturnValue(join(resourcesPath, 'program'));
    leaveResult({ isSuccess: true, fileName: 'next.zip' });
    mkdirSync(join(resourcesPath, 'updateDir'));
    store.set('hotUpdateBaseVc', runtimeConfig.appVersionCode);
    await createManager().toUpdate();
    await waitForHelper();
    expect([requests, points]).toEqual([[], []]);
  },
);

test('an update that was staged for an older client is deleted, not installed over a newer one', async () => {
  mkdirSync(join(resourcesPath, 'updateDir'));
  leaveResult({ isSuccess: true, fileName: 'next.zip' });
  store.set('hotUpdateBaseVc', Number(runtimeConfig.appVersionCode) - 1);
  await createManager().toUpdate();
  expect([existsSync(join(resourcesPath, 'updateDir')), requests.length]).toEqual([false, 1]);
  // Nor is it reported as an update that went well.
  expect(points.map(({ point }) => point)).toEqual(['perf_lx_hotupdate_start']);
});

withHelper('a client that gives way to an installer quits without installing its own update', async () => {
  installHelper();
  const manager = createManager();
  await manager.toUpdate();
  mkdirSync(join(resourcesPath, 'updateDir'));
  Object.assign(worker, { exitCode: null, signalCode: null });
  worker.kill.mockImplementation(() => worker.emit('exit'));
  await manager.yieldToInstaller();
  worker.emit('message', DONE_MESSAGE);
  manager.onAppQuit();
  expect(existsSync(join(resourcesPath, 'updateDir'))).toBe(false);
  expect(existsSync(join(resourcesPath, 'out.log'))).toBe(false);
});

withHelper('the helper is started when the client quits only if an update was staged', async () => {
  installHelper();
  for (const isSuccess of [undefined, false, true]) {
    const manager = createManager();
    await manager.toUpdate();
    if (isSuccess !== undefined) worker.emit('message', { ...DONE_MESSAGE, isSuccess });
    manager.onAppQuit();
    expect(existsSync(join(resourcesPath, 'out.log'))).toBe(isSuccess === true);
  }
  await waitForHelper();
});
