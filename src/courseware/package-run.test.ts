import { createCipheriv, createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createZip } from '../../scripts/zip';
import type { FileFaults } from '../../service/file-faults';
import { addPackageFile, packageFiles, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { appState, STATE } from '../base/store/state-hub';
import { ClassCourseware } from '../classroom/courseware/class-courseware';
import { AI_DECRYPTO_KEY, APP_USER_LOCAL_DOWNLOAD_PATH, APP_USER_LOCAL_TEMP_PATH } from '../config';
import { heavyWork } from '../downloads/heavy-work';
import type * as heldFiles from '../shell/tools/held-files';
import { rm } from '../shell/tools/held-files';
import {
  DownloadErrorEnum,
  IFEDownloadEventType,
  type LectureDownloadEvent,
  type ListedPackage,
  WhenErrorIgnoreSource,
} from '../vocabulary';
import { pathsInUse } from './package-places';
import { PackageRun, type PackageRunConfig } from './package-run';
import { type LessonLayout, sourceManager } from './source-manager';

vi.mock('../config', async load => {
  const { mkdtempSync } = await import('node:fs');
  const { tmpdir } = await import('node:os');
  const temp = mkdtempSync(`${tmpdir()}/courseware-`);
  return {
    ...(await load<object>()),
    APP_USER_LOCAL_TEMP_PATH: temp,
    APP_USER_LOCAL_DOWNLOAD_PATH: `${temp}/download`,
    APP_USER_LOCAL_LECTURE_PATH: `${temp}/lecture`,
  };
});
vi.mock('../downloads/heavy-work', async () => {
  const { createTestProcess } = await import('../downloads/testing');
  return { heavyWork: createTestProcess() };
});
vi.mock('../shell/tools/held-files', { spy: true });
const network = vi.hoisted(() => ({ isThere: true }));
vi.mock('../shell/tools/in-network', () => ({ isInNetwork: () => network.isThere }));
vi.mock('../monitoring/senders/apm', () => ({ apmTool: { _log2APMV2: vi.fn() } }));

/** The numbers that pages get. */
const [PASS, FAIL] = [2, 3];
const service = new Service([peer]);
let lessonId = 500;

beforeAll(() => service.start());
afterAll(async () => {
  heavyWork.end();
  await service.close();
  rmSync(APP_USER_LOCAL_TEMP_PATH, { recursive: true, force: true });
});
afterEach(() => void vi.useRealTimers());
beforeEach(() => {
  setFaults({});
  network.isThere = true;
  service.requests.length = 0;
  lessonId += 1;
});

/** A package whose one page says what it is; `content` makes another zip of it. */
async function addPackage(sourceType: number, changes: Partial<ListedPackage> = {}, content = `${lessonId}`) {
  const name = `${sourceType}.zip`;
  // Some are packed on a Mac, which adds a folder.
  const files = { 'index.html': `${sourceType} of ${content}`, 'js/a.js': 'a()', '__MACOSX/a': '' };
  const zip = await createZip(files);
  const { path, digest } = addPackageFile(name, zip);
  return {
    sourceType,
    url: service.origin + path,
    digest,
    resourceSize: 1,
    ...changes,
  } satisfies ListedPackage;
}

async function run(
  items: ListedPackage[],
  config: PackageRunConfig = {},
  layout: LessonLayout = { hdSourceCopy: true },
) {
  const events: LectureDownloadEvent[] = [];
  const list = sourceManager.formatSourceData(items, lessonId, layout);
  const job = new PackageRun();
  await new Promise<void>(resolve => {
    const lastEvents: string[] = [
      IFEDownloadEventType.finish,
      ...(config.whenErrorStop ? ['downloadError'] : []),
    ];
    void job.start(list, { curResourceId: lessonId, ...config }, event => {
      events.push(event);
      if (lastEvents.includes(event.event) || list.length === 0) resolve();
    });
  });
  const eventsOf = (name: string) =>
    events.filter(({ event }) => event === name).map(({ parameters }) => parameters);
  return { events, eventsOf, list };
}

const requestedFiles = () => service.requests.map(({ path }) => path.split('/').at(-1));

test('the packages of a lesson are downloaded and unpacked, and pages get their paths', async () => {
  const types = [9, 112, 132, 11, 5];
  const { events, eventsOf } = await run(await Promise.all(types.map(type => addPackage(type))));
  expect(events.at(-1)!.event).toBe('finish');
  const lastProgress = eventsOf('download').at(-1)!;
  expect(lastProgress).toMatchObject({ progress: 100, step: 0 });
  expect(lastProgress.allDoneList!.map(({ status }) => status)).toEqual(types.map(() => PASS));
  expect(eventsOf('finishOne').map(({ sourceType }) => sourceType)).toEqual(expect.arrayContaining([9, 11]));
  const { uiPackagePath, AIModelPath } = eventsOf('finish')[0]!;
  expect(readFileSync(join(uiPackagePath!, 'index.html'), 'utf8')).toBe(`9 of ${lessonId}`);
  expect(readFileSync(join(AIModelPath!, 'index.html'), 'utf8')).toBe(`5 of ${lessonId}`);
  expect(appState.getState(STATE.ROOM.AI_MODEL_PATH)).toBe(AIModelPath);
  const [container] = sourceManager.getNowRuntimeContainerConf(lessonId);
  expect(container).toMatchObject({ containerName: 'nobookContainer', sourceType: 112 });
  expect(readFileSync(join(container!.resourcePath, 'index.html'), 'utf8')).toBe(`132 of ${lessonId}`);
});

test('resources of a question and those of the whole lesson are where pages look for both', async () => {
  for (const tid of [7, undefined])
    await run([await addPackage(2, { tid }, `${tid}`)], {}, { reSourceSplit: true });
  const { path } = sourceManager.getSourceTypePathCache(lessonId)![2]!;
  const pages = ['7/index.html', 'index.html'].map(name => readFileSync(join(path, name), 'utf8'));
  expect(pages).toEqual(['2 of 7', '2 of undefined']);
});

test('a question whose package was fetched ahead of class counts as missing until it is unpacked, also beside others', async () => {
  const layout = { reSourceSplit: true, hdSourceCopy: false };
  const items = [await addPackage(23, { tid: 8 }, 'two')];
  const [packedZip] = (await run(items, { ignoreZip: true }, layout)).list;
  const isThere = () => new ClassCourseware().checkSingleFinished(packedZip!);
  // An earlier run of the client has made the folder for others.
  mkdirSync(packedZip!.targetUnzipPath, { recursive: true });
  expect(await isThere()).toBe(false);
  await run(items, {}, layout);
  expect(await isThere()).toBe(true);
  rmSync(packedZip!.targetUnzipPath, { recursive: true });
  await run([await addPackage(23, { tid: 7 }, 'one')], {}, layout);
  expect(await isThere()).toBe(false);
});

test('sizes that come as text are added up like others', async () => {
  const resourceSize = '90000' as never;
  const { eventsOf } = await run([
    await addPackage(9, { resourceSize }),
    await addPackage(112, { resourceSize }),
  ]);
  expect(eventsOf('downloadError')).toEqual([]);
});

test('too little disk space for the unpacked lesson is reported before anything is downloaded', async () => {
  const space = vi.spyOn(sourceManager, 'getCacheDiskSpace').mockResolvedValue(300);
  const { eventsOf } = await run([await addPackage(112, { resourceSize: 50_000 })], { whenErrorStop: true });
  space.mockRestore();
  expect(eventsOf('downloadError')[0]).toMatchObject({ errType: DownloadErrorEnum.DISKError });
  expect(requestedFiles()).toEqual([]);
});

test('a lesson whose packages are there also opens again when they have filled the disk', async () => {
  const items = [await addPackage(112, { resourceSize: 50_000 })];
  await run(items);
  const space = vi.spyOn(sourceManager, 'getCacheDiskSpace').mockResolvedValue(300);
  const { events } = await run(items, { whenErrorStop: true });
  space.mockRestore();
  expect(events.at(-1)!.event).toBe('finish');
});

test('on a full disk, a question gets the room of earlier classes, and the open class keeps its packages', async () => {
  const layout = { reSourceSplit: true };
  const [openPackage] = (await run([await addPackage(2, { tid: 7 })], {}, layout)).list;
  const oldPaths = ['download/9/old.zip', 'lecture/77/9_a'].map(path => join(APP_USER_LOCAL_TEMP_PATH, path));
  for (const path of oldPaths) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'x');
  }
  const daysAgo = Date.now() / 1000 - 2 * 86_400;
  const openLesson = join(sourceManager.lecturePath, `${lessonId}`);
  for (const path of [oldPaths[0]!, dirname(oldPaths[1]!), openPackage!.fullPath, openLesson])
    utimesSync(path, daysAgo, daysAgo);
  const space = vi.spyOn(sourceManager, 'getCacheDiskSpace');
  space.mockImplementation(async () => (oldPaths.some(existsSync) ? 0 : Number.POSITIVE_INFINITY));
  const largePackage = await addPackage(2, { tid: 8, resourceSize: 2 ** 50 }, 'another');
  const { events } = await run([largePackage], { whenErrorStop: true }, layout);
  space.mockRestore();
  expect(events.at(-1)!.event).toBe('finish');
  expect([openPackage!.fullPath, openPackage!.targetUnzipPath].filter(path => !existsSync(path))).toEqual([]);
});

test('a package whose download stalls is requested again', async () => {
  const items = [await addPackage(112)];
  setFaults({ '112.zip': { silentAfter: 10 } });
  const whenEnded = run(items, { timeout: 300 });
  await vi.waitFor(() => expect(requestedFiles()).toHaveLength(1));
  setFaults({});
  expect((await whenEnded).eventsOf('finish')).toHaveLength(1);
  expect(requestedFiles()).toHaveLength(2);
});

test('packages that are on the disk are not downloaded again', async () => {
  const items = [await addPackage(9), await addPackage(112)];
  await run(items);
  service.requests.length = 0;
  const { eventsOf } = await run(items);
  expect(requestedFiles()).toEqual([]);
  expect(eventsOf('finish')[0]).toMatchObject({ step: 2 });
});

test('a damaged zip is replaced, even if another program keeps it from being deleted', async () => {
  const items = [await addPackage(112)];
  const [{ fullPath } = { fullPath: '' }] = (await run(items)).list;
  writeFileSync(fullPath, 'damaged');
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY' }));
  const { eventsOf, list } = await run(items);
  expect(eventsOf('downloadError')).toEqual([]);
  expect(readFileSync(join(list[0]!.targetUnzipPath, 'index.html'), 'utf8')).toBe(`112 of ${lessonId}`);
});

test('a package is installed, even if a file of the folder that it replaces is in use', async () => {
  const items = [await addPackage(112)];
  await run(items);
  const { rm: remove } = await vi.importActual<typeof heldFiles>('../shell/tools/held-files');
  vi.mocked(rm).mockImplementation(async (path, options) => {
    if (path.endsWith('.gone') && existsSync(path)) throw Object.assign(new Error('held'), { code: 'EBUSY' });
    return remove(path, options);
  });
  const { eventsOf } = await run(items);
  vi.mocked(rm).mockReset();
  expect(eventsOf('finish')[0]).toMatchObject({ step: 2 });
});

const UNSTABLE = '下载失败，网络不稳定，尝试更换网络重试吧～';

test.each<[string, FileFaults, string, number]>([
  ['not found', { status: 404 }, `${UNSTABLE} 1004_112`, 3],
  ['another file', { wrongDigest: true }, '下载失败，程序存在错误，请重试～ 1005_112', 3],
  ['a sign-in page', { notZip: true }, '下载失败，程序存在错误，请重试～ 1005_112', 3],
  ['an error with a success status', { error: true }, '下载失败，程序存在错误，请重试～ 1005_112', 3],
])(
  'a package that is %s fails with its error after three requests',
  async (_, faults, errMsg, requestCount) => {
    const items = [await addPackage(112)];
    setFaults({ '112.zip': faults });
    const { eventsOf, list } = await run(items, { whenErrorStop: true });
    expect(eventsOf('downloadError')).toMatchObject([{ errNo: -1, errMsg }]);
    expect(requestedFiles()).toHaveLength(requestCount);
    expect([list[0]!.fullPath, list[0]!.targetUnzipPath].map(existsSync)).toEqual([false, false]);
  },
);

test.each<[string, FileFaults]>([
  ['the first requests fail', { failFirst: 2 }],
  ['the connection breaks off each time', { cutAfter: 150 }],
  ['the server compresses it without being asked', { packed: true }],
])('a package arrives although %s', async (_, faults) => {
  const items = [await addPackage(112)];
  setFaults({ '112.zip': faults });
  const { eventsOf, list } = await run(items);
  expect(eventsOf('downloadError')).toEqual([]);
  expect(readFileSync(join(list[0]!.targetUnzipPath, 'index.html'), 'utf8')).toBe(`112 of ${lessonId}`);
});

test('a package arrives although the network is lost for longer than three requests take', async () => {
  const items = [await addPackage(112)];
  setFaults({ '*': { cutAfter: 1 } });
  network.isThere = false;
  setTimeout(() => setFaults({}), 1500);
  const { eventsOf } = await run(items, { whenErrorStop: true });
  expect(eventsOf('downloadError')).toEqual([]);
});

test('the next address is tried after three failed requests', async () => {
  const goodPackage = await addPackage(112);
  const { eventsOf } = await run([
    { ...goodPackage, cdnUrlList: [{ url: `${service.origin}/nothing.zip` }, goodPackage.url] },
  ]);
  expect(requestedFiles()).toEqual(['nothing.zip', 'nothing.zip', 'nothing.zip', '112.zip']);
  expect(eventsOf('downloadError')).toEqual([]);
});

test.each([
  ['at its end', 0, '解压失败，请重试～ 1002_112'],
  ['early', 1, '下载失败，程序存在错误，请重试～'],
])(
  'a zip that cannot be unpacked makes the run fail and leaves no folder (announced %s)',
  async (_, unzipNoticeEarly, errMsg) => {
    const content = Buffer.from('PK, but no archive');
    const { path } = addPackageFile('112.zip', content);
    const digest = createHash('md5').update(content).digest('hex');
    const { eventsOf, list } = await run([{ sourceType: 112, url: service.origin + path, digest }], {
      whenErrorStop: true,
      unzipNoticeEarly,
    });
    expect(eventsOf('downloadError')[0]!.errMsg).toBe(errMsg);
    expect(existsSync(list[0]!.targetUnzipPath)).toBe(false);
  },
);

test('a disk that cannot be written is not reported as a network error', async () => {
  writeFileSync(join(APP_USER_LOCAL_DOWNLOAD_PATH, '113'), 'a file in the place of the folder');
  const { eventsOf } = await run([await addPackage(113)], { whenErrorStop: true });
  expect(eventsOf('downloadError')).toMatchObject([{ errType: '1005_113' }]);
});

test('a package that does not fit on the disk when unpacked is not downloaded again', async () => {
  const runTask = heavyWork.run.bind(heavyWork) as (...args: unknown[]) => Promise<never>;
  vi.spyOn(heavyWork, 'run').mockImplementation(async (...args) => {
    if (args[0] === 'unpack') throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    return runTask(...args);
  });
  const { eventsOf } = await run([await addPackage(112)], { whenErrorStop: true });
  vi.mocked(heavyWork.run).mockRestore();
  expect(eventsOf('downloadError')).toMatchObject([{ errType: '1006_112' }]);
  expect(requestedFiles()).toEqual(['112.zip']);
});

test.each<[string, () => void, string?]>([
  ['is missing', () => setFaults({ '11.zip': { status: 404 } }), '1004_11'],
  ['is empty', () => addPackageFile('11.zip', Buffer.alloc(0))],
])('a theme package that %s does not make the run fail', async (_, spoil, errType) => {
  const items = [await addPackage(11), await addPackage(112)];
  spoil();
  const { eventsOf } = await run(items, { whenErrorStop: true, ignoreSourceType: WhenErrorIgnoreSource });
  expect(eventsOf('downloadError')).toEqual([]);
  expect(eventsOf('download').at(-1)!.allDoneList).toMatchObject([
    { sourceType: 112, status: PASS },
    { sourceType: 11, status: FAIL, errType },
  ]);
});

test('a package whose digest leads out of its folder fails, and the others are downloaded', async () => {
  const { eventsOf } = await run([await addPackage(112, { digest: '../../../x' }), await addPackage(9)]);
  expect(eventsOf('downloadError')[0]!.errType).toBe('1005_112');
  expect(requestedFiles()).toEqual(['9.zip']);
  expect(eventsOf('finish')).toHaveLength(1);
});

test('an empty list and an item without a digest are refused', async () => {
  expect((await run([])).eventsOf('downloadError')[0]).toMatchObject({ errType: '1005', progress: 0 });
  const { eventsOf } = await run([{ sourceType: 9, url: 'http://h/x', md5: 'x' }], { whenErrorStop: true });
  expect(eventsOf('downloadError')[0]!.errMsg).toBe('下载失败，程序存在错误，请重试～ 1005_9');
  expect(packageFiles.requestCounts.size).toBe(0);
});

test('packages announced early are in their folders when the run finishes', async () => {
  const { list } = await run([await addPackage(10)], { unzipNoticeEarly: 1 });
  expect(existsSync(list[0]!.targetUnzipPath)).toBe(true);
});

test('HD packages announced early are in the game engine when the run finishes', async () => {
  const { eventsOf } = await run([await addPackage(81), await addPackage(23)], { unzipNoticeEarly: 1 });
  expect(eventsOf('finish')).toHaveLength(1);
  const enginePath = sourceManager.getSourceTypePathCache(lessonId)![81]!.path;
  expect(readFileSync(join(enginePath, 'assets/index.html'), 'utf8')).toBe(`23 of ${lessonId}`);
});

test('an AI package is decrypted', async () => {
  const key = Buffer.from(AI_DECRYPTO_KEY.padEnd(8, '\0').slice(0, 8));
  const cipher = createCipheriv('des-ede3-ecb', Buffer.concat([key, key, key]), null);
  const zip = await createZip({ 'model.json': Buffer.concat([cipher.update('{"a":"词"}'), cipher.final()]) });
  const { path, digest } = addPackageFile('5.zip', zip);
  const { eventsOf } = await run([{ sourceType: 5, url: service.origin + path, digest }]);
  expect(readFileSync(join(eventsOf('finish')[0]!.AIModelPath!, 'model.json'), 'utf8')).toBe('{"a":"词"}');
});

test('clearing the cache spares the open lesson, and the themes of downloaded ones', async () => {
  const [closedPackage] = (await run([await addPackage(112)])).list;
  lessonId += 1;
  const [openPackage] = (await run([await addPackage(112)])).list;
  const sharedFolders = ['THEME_ROOM/11_a', 'AI/5_a'].map(folder => join(sourceManager.lecturePath, folder));
  for (const folder of sharedFolders) mkdirSync(folder, { recursive: true });
  await sourceManager.removeSourceCache([lessonId]);
  const folders = [closedPackage!.targetUnzipPath, openPackage!.targetUnzipPath, ...sharedFolders];
  expect(folders.map(existsSync)).toEqual([false, true, true, false]);
  expect(statSync(openPackage!.fullPath).size, 'the zip counts as there, but needs no room').toBe(0);
});

test('a lesson whose zips were cleared opens only if there is room to download them again', async () => {
  const items = [await addPackage(112, { resourceSize: 50_000 })];
  await run(items);
  await sourceManager.removeSourceCache([lessonId]);
  const space = vi.spyOn(sourceManager, 'getCacheDiskSpace').mockResolvedValue(300);
  const { eventsOf } = await run(items, { whenErrorStop: true });
  space.mockRestore();
  expect(eventsOf('downloadError')[0]).toMatchObject({ errType: DownloadErrorEnum.DISKError });
});

test('a minute after the start, packages older than two months are deleted if they are not in use', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const [themePackage] = (await run([await addPackage(11)])).list;
  // As in the next client.
  pathsInUse.clear();
  const lessonFolder = `lecture/${lessonId}`;
  const files = {
    old: [
      'download/9/a.zip',
      'download/9/b.part',
      'lecture/77/9_a/x',
      'lecture/99/2/5.unpacking/x',
      `${lessonFolder}/112_a/x`,
    ],
    kept: ['lecture/exercise/x', 'lecture/THEME_ROOM/11_a/x'],
    recent: ['download/9/c.zip', 'lecture/99/9_a/x'],
  };
  const fullPath = (path: string) => join(APP_USER_LOCAL_TEMP_PATH, path);
  for (const path of Object.values(files).flat()) {
    mkdirSync(dirname(fullPath(path)), { recursive: true });
    writeFileSync(fullPath(path), 'x');
  }
  const [monthsAgo, daysAgo] = [61, 6].map(days => Date.now() / 1000 - days * 86_400) as [number, number];
  const setAge = (paths: string[], time: number) => {
    for (const path of paths) {
      for (let part = path; part.includes('/'); part = dirname(part)) utimesSync(fullPath(part), time, time);
    }
  };
  setAge([...files.old, ...files.kept], monthsAgo);
  setAge(files.recent, daysAgo);
  sourceManager.init();
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(files.old.filter(path => existsSync(fullPath(path)))).toEqual([]));
  expect([...files.kept, ...files.recent].filter(path => !existsSync(fullPath(path)))).toEqual([]);
  expect(existsSync(themePackage!.targetUnzipPath)).toBe(true);
});

test('a deletion that an earlier client has not finished is finished at the next start', async () => {
  const unfinishedFolder = join(APP_USER_LOCAL_TEMP_PATH, 'lecture.gone');
  mkdirSync(join(unfinishedFolder, '1'), { recursive: true });
  sourceManager.init();
  await vi.waitFor(() => expect(existsSync(unfinishedFolder)).toBe(false));
});

test('a run that is stopped ends its download, and asks for no further package', async () => {
  const items = [await addPackage(112), await addPackage(114)];
  setFaults({ '112.zip': { speed: 500 } });
  const job = new PackageRun();
  const list = sourceManager.formatSourceData(items, lessonId);
  const whenEnded = job.start(list, { curResourceId: lessonId, parallel: 1 }, () => {});
  await vi.waitFor(() => expect(requestedFiles()).toEqual(['112.zip']));
  job.stop();
  await whenEnded;
  expect(requestedFiles()).toEqual(['112.zip']);
  setFaults({});
  await run(items, { parallel: 1 });
  // A download that had gone on would have brought the first package by now, and the second run would have used it.
  expect(requestedFiles()).toEqual(['112.zip', '112.zip', '114.zip']);
});
