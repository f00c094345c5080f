import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTar, moduleHosts, peer } from '../../../service/peers/module-hosts';
import { addPackageFile, peer as packagePeer, setFaults } from '../../../service/peers/package-files';
import { Service } from '../../../service/server';
import { fetchFile } from '../../downloads/fetch-file';
import { installModules } from '../../downloads/module-packages';
import { createTestProcess } from '../../downloads/testing';
import type { StreamAnswer } from '../schemes/protocol-service';
import { LocalLoadManager } from './local-load-manager';
import { fetchMissingFile } from './missing-files';
import { mergePrefix } from './module-list';
import { createModuleLRUCache } from './module-lru-cache';
import { PreloadHelper } from './preload-helper';

vi.mock('../../downloads/fetch-file', { spy: true });

const heavyWork = createTestProcess();
const DAY_MS = 86_400_000;
const FILES = { 'index.html': '<p>', 'js/a.js': 'a()', 'css/a.css': 'a {}' };

let service: Service;
let dest: string;

beforeEach(async () => {
  service = await new Service([peer, packagePeer]).start();
  dest = await mkdtemp(join(tmpdir(), 'modules-'));
  moduleHosts.modules = {};
});
afterEach(async () => {
  await service.close();
  await rm(dest, { recursive: true, force: true });
});

afterAll(() => heavyWork.end());

/** A run of the client over what earlier runs have left. */
function createPreloadHelper(disabledModules: string[] = [], scheme = 'http') {
  const preloadHelper = new PreloadHelper({
    dest,
    listUrl: `${service.origin.replace('http', scheme)}/lorq/list`,
    appId: 'me',
    request: async url => (await fetch(url.replace(scheme, 'http'))).json(),
    disabledModules: () => disabledModules,
    install: (packages, context) => heavyWork.run('installModules', packages, context),
    fileList: createModuleLRUCache(),
  });
  return preloadHelper;
}

const readPrefix = async () => JSON.parse(await readFile(join(dest, 'prefix.json'), 'utf8'));
const listDownloads = () =>
  service.requests.flatMap(({ path }) => /package\/(.+)\.tar/.exec(path)?.[1] ?? []);

test('new modules are downloaded by priority and listed in prefix.json, and their old versions deleted', async () => {
  moduleHosts.modules = {
    low: { hash: 'l1', priority: 1, files: FILES },
    high: { hash: 'h1', priority: 5, files: FILES },
    off: { hash: 'o1', priority: 3, files: FILES },
    '../out': { hash: 'x', priority: 9, files: FILES },
  };
  const firstRun = createPreloadHelper(['off']);
  await firstRun._bootstrap();
  expect(listDownloads()).toEqual(['high/h1', 'low/l1']);
  expect(await readPrefix()).toMatchObject({
    host: service.origin,
    prefix_path: '/static/fe',
    low: { routes: ['/index.html'], localRoutes: [join(dest, 'low/l1/index.html')] },
    off: { localRoutes: [] },
  });

  moduleHosts.modules.low!.hash = 'l2';
  await firstRun._request();
  await firstRun._request();
  expect(listDownloads()).toEqual(['high/h1', 'low/l1', 'low/l2']);
  firstRun.stop();

  // The next run finds both versions and drops the old one.
  const secondRun = createPreloadHelper(['off']);
  await secondRun._bootstrap();
  expect(listDownloads()).toHaveLength(3);
  expect(await readdir(join(dest, 'low'))).toEqual(['l2']);
  secondRun.stop();
});

test('an unusable module does not affect those that were downloaded before it', async () => {
  moduleHosts.modules = {
    good: { hash: 'g1', priority: 2, files: FILES },
    bad: { hash: 'b1', priority: 1, files: { '../../evil': '' } },
  };
  const run = createPreloadHelper();
  await run._bootstrap();
  expect(await readPrefix()).toMatchObject({
    good: { localRoutes: [join(dest, 'good/g1/index.html')] },
    bad: { localRoutes: [] },
  });
  await run._request();
  expect(listDownloads().filter(name => name === 'good/g1')).toHaveLength(1);
  run.stop();
});

test('a service that lists its modules over https can not have them downloaded over http', async () => {
  moduleHosts.modules = { m: { hash: 'm1', priority: 1, files: FILES } };
  const run = createPreloadHelper([], 'https');
  await run._bootstrap();
  expect(listDownloads()).toEqual([]);
  run.stop();
});

test('an error of the service leaves the list of modules unchanged', () => {
  const previousPrefix = { host: 'h', prefix_path: '/static/fe', m: { localRoutes: ['/m/v1/index.html'] } };
  expect(mergePrefix({ errNo: 5, data: {} }, previousPrefix, () => [])).toEqual(previousPrefix);
});

test('module downloads stop when a class begins, and continue after it', async () => {
  moduleHosts.modules = { m: { hash: 'm1', priority: 1, files: FILES } };
  const run = createPreloadHelper();
  const whenStarted = run._bootstrap();
  run.stop();
  await whenStarted;
  await run._request();
  expect(listDownloads()).toEqual([]);
  run.start();
  const localRoutes = [join(dest, 'm/m1/index.html')];
  await vi.waitFor(async () => expect(await readPrefix()).toMatchObject({ m: { localRoutes } }));
  run.stop();
});

test('module downloads continue at once if a class refuses the student before they have stopped', async () => {
  const [first, last] = [2, 1].map(priority => ({ hash: `v${priority}`, priority, files: FILES }));
  moduleHosts.modules = { first: first!, last: last! };
  const run = createPreloadHelper();
  vi.spyOn(heavyWork, 'run').mockImplementationOnce(async (name, packages, context) => {
    await heavyWork.run(name, (packages as unknown[]).slice(0, 1) as never, context);
    run.stop();
    run.start();
    throw new Error('aborted');
  });
  await run._bootstrap();
  const localRoutes = [join(dest, 'last/v1/index.html')];
  await vi.waitFor(async () => expect(await readPrefix()).toMatchObject({ last: { localRoutes } }));
  expect(listDownloads()).toEqual(['first/v2', 'last/v1']);
  run.stop();
});

test('module versions that were not used for eight days are deleted', async () => {
  const versions: [string, number][] = [
    ['old', 8 * DAY_MS + 1000],
    ['young', 8 * DAY_MS - 60_000],
  ];
  for (const [name, ageMs] of versions) {
    const folder = join(dest, 'm', name);
    await mkdir(folder, { recursive: true });
    await utimes(folder, new Date(), new Date(Date.now() - ageMs));
  }
  await createPreloadHelper().prepare();
  expect(await readdir(join(dest, 'm'))).toEqual(['young']);
});

test.each([
  ['leads out of its folder', 'm', { '../../../evil': 'x' }],
  ['has no folder of the module', 'other', {}],
])('an archive that %s leaves the good version alone', async (_, topFolder, files) => {
  await mkdir(join(dest, 'm/good'), { recursive: true });
  const { path } = addPackageFile('m.tar', createTar(topFolder, { 'index.html': '', ...files }));
  const tarURL = service.origin + path;
  const whenInstalled = heavyWork.run('installModules', [{ tarURL, dest, filename: 'm', hash: 'bad' }]);
  const isRefused = await whenInstalled.then(
    () => false,
    () => true,
  );
  expect(isRefused).toBe(topFolder === 'm');
  expect(service.requests.map(({ path }) => path)).toContain(path);
  expect(await readdir(join(dest, 'm'))).toEqual(['good']);
  expect(existsSync(join(dest, 'evil')) || existsSync(join(dest, '../evil'))).toBe(false);
});

test('what a killed client has left of a module is replaced by the next download', async () => {
  const tarURL = service.origin + addPackageFile('m.tar', createTar('m', FILES)).path;
  const install = () => heavyWork.run('installModules', [{ tarURL, dest, filename: 'm', hash: 'v1' }]);
  setFaults({ 'm.tar': { silentAfter: 500 } });
  const whenKilled = expect(install()).rejects.toThrow('has ended');
  await vi.waitFor(async () => expect(await readdir(dest)).toHaveLength(1));
  heavyWork.end();
  await whenKilled;
  setFaults({});
  await install();
  expect(await readdir(dest)).toEqual(['m', 'm.tar']);
});

test('the files of a module are on the disk before it can be used, so that no power cut leaves empty ones', async () => {
  const file = await open(process.execPath);
  const isThere: boolean[] = [];
  const sync = vi.spyOn(Object.getPrototypeOf(file), 'sync');
  sync.mockImplementation(async () => void isThere.push(existsSync(join(dest, 'm/v1'))));
  const tarURL = service.origin + addPackageFile('m.tar', createTar('m', FILES)).path;
  await installModules([{ tarURL, dest, filename: 'm', hash: 'v1' }], new AbortController().signal);
  sync.mockRestore();
  await file.close();
  expect(isThere).toEqual([false, false, false]);
  expect(await readdir(join(dest, 'm/v1'))).toHaveLength(3);
});

async function startManager({ lorq = { open: true, modules: ['off'] }, isOn = 1 as unknown } = {}) {
  const report = vi.fn();
  let requestFile: (url: string) => Promise<StreamAnswer | null> = async () => null;
  const manager = new LocalLoadManager({
    appId: 'me',
    safeDomains: ['service.test'],
    readSwitch: () => isOn,
    readConfig: () => lorq,
    preloadHelper: {
      ...{ prepare: async () => {}, start: vi.fn(), stop: vi.fn(), whenRefreshDone: vi.fn() },
      _bootstrap: async () => {},
      _queryPrefix: async () => ({
        host: '//cdn.test/v2',
        prefix_path: '/static/fe',
        m: { localRoutes: [join(dest, 'm/v1/index.html')] },
        off: { localRoutes: [join(dest, 'm/v1/index.html')] },
        empty: {},
      }),
    },
    intercept: handler => {
      requestFile = handler;
    },
    report,
  });
  for (const [name, content] of Object.entries(FILES)) {
    await mkdir(join(dest, 'm/v1', name, '..'), { recursive: true });
    await writeFile(join(dest, 'm/v1', name), content);
  }
  manager._initProtocol();
  await manager.init();
  return { manager, report, requestFile: (url: string) => requestFile(url) };
}

test('assets of a cached module come from the disk, its pages do not', async () => {
  const { manager, report, requestFile } = await startManager();
  const localUrl = manager.urlReplace('https://h/static/fe/m/js/a.js?v=1');
  expect(localUrl).toBe('preloadcached://h/static/fe/m/js/a.js?v=1');
  manager.urlReplace('https://h/static/fe/m/css/a.css');
  expect(report).toHaveBeenCalledTimes(1);
  const answer = await requestFile(localUrl);
  expect(answer?.headers['Content-Type']).toBe('text/javascript; charset=utf-8');
  expect(await text(answer!.data)).toBe('a()');
  expect(await requestFile('preloadcached://h/static/fe/m/../../../secret.png')).toBeNull();
  expect(await requestFile('preloadcached://h/static/fe/empty/a.png')).toBeNull();

  expect(manager.getModuleCachedInfo('https://h/static/fe/m/index.html?a')).toEqual({
    ...{ module: 'm', moduleCached: true },
    ...{ page: 'index.html', pageCached: true },
  });
  expect(manager.getModuleCachedInfo('https://h/static/fe/m/x.html')).toMatchObject({ pageCached: false });
  expect(manager.getModuleCachedInfo('https://h/static/fe/off/index.html')).toMatchObject({
    module: 'off',
    moduleCached: false,
  });
  expect(manager.getModuleCachedInfo('https://h/other')).toMatchObject({ module: '' });
});

test.each([
  'https://h/static/fe/m/index.html',
  'https://h/static/fe/m/index.js',
  'https://h/static/fe/m/js/none.js',
  'https://h/static/fe/off/js/a.js',
  'https://h/static/fe/m/%2e%2e/%2e%2e/secret',
  'http://h/static/fe/m/js/a.js',
  'https://h/elsewhere/m/js/a.js',
])('%s goes to the network', async url => {
  expect((await startManager()).manager.urlReplace(url)).toBe('');
});

test.each([
  ['the switch is not the number 1', { isOn: true }],
  ['the setting is closed', { lorq: { open: false, modules: [] } }],
])('nothing is taken from the disk when %s', async (_, settings) => {
  const { manager } = await startManager(settings);
  expect(manager.urlReplace('https://h/static/fe/m/js/a.js')).toBe('');
  expect(manager.getPrefixPath()).toBe('');
});

test('a missing file of a module is fetched only from where the service has its modules', async () => {
  const { requestFile } = await startManager();
  const saveFile = async (_url: string, file: string) => {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, 'b()');
  };
  const fetchSpy = vi
    .mocked(fetchFile)
    .mockClear()
    .mockImplementationOnce(saveFile)
    .mockImplementationOnce(saveFile);
  for (const place of ['evil.test', 'www.service.test/courseware/7'])
    expect(await requestFile(`preloadcached://${place}/static/fe/m/js/b.js`)).toBeNull();
  expect(fetchSpy).not.toHaveBeenCalled();
  for (const file of ['www.service.test/static/fe/m/js/b.js', 'cdn.test/v2/static/fe/m/js/c.js'])
    expect(await text((await requestFile(`preloadcached://${file}`))!.data)).toBe('b()');
});

test('a missing file is fetched once for simultaneous requests, and never saved outside of its module', async () => {
  moduleHosts.modules = { m: { hash: '', priority: 1, files: FILES } };
  const url = `${service.origin}/static/fe/m/js/a.js`;
  const addresses = [url, `${url}?v=2`];
  const files = await Promise.all(addresses.map(address => fetchMissingFile(address, dest, 'js/a.js')));
  expect(await readFile(files[1]!, 'utf8')).toBe('a()');
  expect(service.requests).toHaveLength(1);
  await expect(fetchMissingFile(url, dest, '..%2fa.js')).rejects.toThrow('leads out');
  await expect(fetchMissingFile(`${url}x`, dest, 'none.js')).rejects.toThrow('404');
  expect(await readdir(dest)).toEqual(['js']);
});
