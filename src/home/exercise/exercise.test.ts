import { join, sep } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { resetFakeShell } from '../../../test/support/fake-shell';
import { APP_USER_LOCAL_LECTURE_PATH } from '../../config';
import { PackageRun } from '../../courseware/package-run';
import { IFEDownloadEventType, type ListedPackage } from '../../vocabulary';
import { DispatchQueueManager } from './dispatch-queue';
import { ExerciseBusiness } from './exercise-book';
import { beforeClassSourceManager } from './exercise-sources';
import { ExerciseBusinessCocosDispatch } from './game-driver';

vi.mock('../../monitoring/senders/apm');

/** The numbers that pages send and get. */
const [SUCCESS, SOURCEERROR, FAIL] = [1, 2, 3];
const [SINGLE, EXAMPAPER] = [1, 2];
const bookPath = join(APP_USER_LOCAL_LECTURE_PATH, 'exercise');
const engine: ListedPackage = { sourceType: 352, url: 'u', digest: 'e1' };
const question = (tid: number) => ({ tid, source: { sourceType: 2, url: 'u', digest: `q${tid}`, tid } });
const createPaperRequest = (...tids: number[]) => ({ data: { type: EXAMPAPER, data: tids.map(question) } });
const openRequest = (tid: number, viewModule = 0) => ({ data: { tid, viewModule } });

/** The containers over the home window. */
const containers = {
  isAlive: vi.fn(() => true),
  registerContainer: vi.fn(async () => {}),
  unregisterContainer: vi.fn(),
  containerBootstrap: vi.fn(async () => true),
  containerUpdate: vi.fn(async () => true),
  containerReset: vi.fn(async () => true),
  containerClose: vi.fn(async () => true as const),
  containerBackend: vi.fn(async () => true),
  containerResize: vi.fn(() => true),
};
const events = { on: vi.fn(), emitTo: vi.fn() };
let downloadResult: boolean | Promise<boolean>;
let downloads: string[][];
let book: ExerciseBusiness;

beforeEach(() => {
  resetFakeShell();
  vi.clearAllMocks();
  downloadResult = true;
  downloads = [];
  book = new ExerciseBusiness({
    sources: {
      _formatSourceData: beforeClassSourceManager._formatSourceData,
      async commonDownload(list) {
        downloads.push(list.map(({ fileName }) => fileName));
        return downloadResult;
      },
    },
    game: new ExerciseBusinessCocosDispatch(bookPath, containers),
    events: events as never,
  });
});

test.each([
  [IFEDownloadEventType.finish, true],
  [IFEDownloadEventType.downloadError, false],
])('the event "%s" ends the download of an exercise, successfully: %s', async (event, isDownloaded) => {
  const start = vi.spyOn(PackageRun.prototype, 'start');
  start.mockImplementation(async (_list, _config, onEvent) => onEvent({ event, parameters: {} } as never));
  const list = beforeClassSourceManager._formatSourceData([engine], bookPath, {
    hdSourcePath: '',
    h5ResourcePath: '',
  });
  expect(await beforeClassSourceManager.commonDownload(list)).toBe(isDownloaded);
  expect(start.mock.lastCall?.[0]).toBe(list);
});

test('a question opens when its packages have been downloaded, and all questions share one game', async () => {
  expect(await book.exerciseBookProgramList(undefined, { data: [engine] })).toBe(true);
  expect(await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2))).toBe(true);
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(1))).toEqual({ data: { result: SUCCESS } });
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(2))).toEqual({ data: { result: SUCCESS } });
  expect(containers.containerBootstrap).toHaveBeenCalledTimes(1);
  expect(containers.containerUpdate).toHaveBeenLastCalledWith('COCOS', openRequest(2));
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(2, 5))).toEqual({ data: { result: FAIL } });
  expect(await book.exerciseBookChangeTid(undefined, { type: EXAMPAPER, tid: 1 })).toBe(true);
  expect(downloads).toEqual([['e1.zip'], ['q1.zip', 'q2.zip']]);
});

test('a page that practises single questions gets each when it turns to it, and parks the game in between', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, { data: { type: SINGLE, data: [] } });
  for (const tid of [1, 2]) {
    expect(await book.exerciseBookChangeTid(undefined, { type: SINGLE, tid, data: question(tid) })).toBe(
      true,
    );
    expect(await book.exerciseBookOpenCocos(undefined, openRequest(tid))).toEqual({
      data: { result: SUCCESS },
    });
    expect(await book.exerciseBookCocosReset(undefined, true)).toBe(true);
  }
  expect(downloads).toEqual([['e1.zip'], ['q1.zip'], ['q2.zip']]);
  expect(containers.containerReset).toHaveBeenCalledTimes(2);
  expect(containers.containerBackend).toHaveBeenCalledTimes(2);
});

test('a question cannot open after a failed download, but opens once that was repeated', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  downloadResult = false;
  expect(await book.exerciseBookSourceList(undefined, createPaperRequest(1))).toBe(false);
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(1))).toEqual({
    data: { result: SOURCEERROR },
  });
  downloadResult = true;
  expect(await book.exerciseBookSourceList(undefined, createPaperRequest(1))).toBe(true);
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(1))).toEqual({ data: { result: SUCCESS } });
});

test('a package that fails after its exercise was closed does not affect the next exercise', async () => {
  const bundle: ListedPackage = { sourceType: 20, url: 'u', digest: 'sounds' };
  const withSounds = (tid: number) => ({ data: { type: EXAMPAPER, data: [{ ...question(tid), bundle }] } });
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  let finishDownload = (_: boolean) => {};
  downloadResult = new Promise(resolve => (finishDownload = resolve));
  const abandonedDownload = book.exerciseBookSourceList(undefined, withSounds(1));
  await vi.waitFor(() => expect(downloads).toHaveLength(2));
  await book.closeAllExerciseBook();
  downloadResult = true;
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, withSounds(2));
  finishDownload(false);
  expect(await abandonedDownload).toBe(false);
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(2))).toEqual({ data: { result: SUCCESS } });
});

test('the later of two questions that are opened while the game starts is shown', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2));
  await Promise.all([1, 2].map(tid => book.exerciseBookOpenCocos(undefined, openRequest(tid))));
  expect(containers.containerBootstrap).toHaveBeenCalledTimes(1);
  expect(containers.containerUpdate).toHaveBeenLastCalledWith('COCOS', openRequest(2));
});

test('a game whose page has died is started again, and shows the later of two questions', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2));
  await book.exerciseBookOpenCocos(undefined, openRequest(1));
  containers.isAlive.mockReturnValueOnce(false);
  await Promise.all([1, 2].map(tid => book.exerciseBookOpenCocos(undefined, openRequest(tid))));
  expect(containers.containerBootstrap).toHaveBeenCalledTimes(2);
  expect(containers.containerUpdate).toHaveBeenLastCalledWith('COCOS', openRequest(2));
});

test('a practice that is left while its packages come does not close the game of the next', async () => {
  downloadResult = new Promise(() => {});
  void book.exerciseBookProgramList(undefined, { data: [engine] });
  const closing = book.exerciseBookCloseCocos();
  downloadResult = true;
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1));
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(1))).toEqual({ data: { result: SUCCESS } });
  await closing;
  expect(containers.containerClose).not.toHaveBeenCalled();
});

test('a practice that is left while its game starts does not stop the downloads of the next', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1));
  // The start fails when the container is removed.
  const failWhenRemoved = () =>
    new Promise<boolean>(fail => containers.unregisterContainer.mockImplementationOnce(() => fail(false)));
  containers.containerBootstrap.mockImplementationOnce(failWhenRemoved);
  const opening = book.exerciseBookOpenCocos(undefined, openRequest(1));
  await vi.waitFor(() => expect(containers.containerBootstrap).toHaveBeenCalled());
  void book.exerciseBookCloseCocos();
  void book.exerciseBookProgramList(undefined, { data: [engine] });
  expect(await book.exerciseBookSourceList(undefined, createPaperRequest(2))).toBe(true);
  expect(await opening).toEqual({ data: { result: FAIL } });
});

test('a game that is still starting when the student leaves is parked, and shows no question', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1));
  containers.containerBootstrap.mockImplementationOnce(() => book.exerciseBookCocosReset(undefined, true));
  await book.exerciseBookOpenCocos(undefined, openRequest(1));
  expect(containers.containerBackend).toHaveBeenCalledOnce();
  expect(containers.containerUpdate).not.toHaveBeenCalled();
  await book.exerciseBookOpenCocos(undefined, openRequest(1));
  expect(containers.containerUpdate).toHaveBeenCalledOnce();
});

test('a student who leaves a question that is still loading does not wait for it, and can open the next', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2));
  let [endQuestion, finishReset] = [(_: boolean) => {}, (_: boolean) => {}];
  containers.containerUpdate.mockReturnValueOnce(new Promise(resolve => (endQuestion = resolve)));
  containers.containerReset.mockReturnValueOnce(new Promise(resolve => (finishReset = resolve)));
  const opening = book.exerciseBookOpenCocos(undefined, openRequest(1));
  await vi.waitFor(() => expect(containers.containerUpdate).toHaveBeenCalled());
  void book.exerciseBookCocosReset(undefined, true);
  await vi.waitFor(() => expect(containers.containerBackend).toHaveBeenCalledOnce());
  endQuestion(false);
  await opening;
  finishReset(true);
  expect(await book.exerciseBookOpenCocos(undefined, openRequest(2))).toEqual({ data: { result: SUCCESS } });
});

test('a question that fails when the next one is already open does not keep others from opening', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2));
  let endQuestion = (_: boolean) => {};
  containers.containerUpdate.mockReturnValueOnce(new Promise(resolve => (endQuestion = resolve)));
  const opening = book.exerciseBookOpenCocos(undefined, openRequest(1));
  await vi.waitFor(() => expect(containers.containerUpdate).toHaveBeenCalled());
  const openNext = () => book.exerciseBookOpenCocos(undefined, openRequest(2));
  await openNext();
  endQuestion(false);
  expect(await opening).toEqual({ data: { result: FAIL } });
  expect(await openNext()).toEqual({ data: { result: SUCCESS } });
});

test('a question that is opened and left while the game is still leaving the last one stays closed', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1, 2));
  await book.exerciseBookOpenCocos(undefined, openRequest(1));
  const leave = () => book.exerciseBookCocosReset(undefined, true);
  await Promise.all([leave(), book.exerciseBookOpenCocos(undefined, openRequest(2)), leave()]);
  expect(containers.containerUpdate).toHaveBeenCalledExactlyOnceWith('COCOS', openRequest(1));
});

test('an exercise that is opened while the last game is still closing starts a new game', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookSourceList(undefined, createPaperRequest(1));
  await book.exerciseBookOpenCocos(undefined, openRequest(1));
  let finishClosing = (_: true) => {};
  containers.containerClose.mockReturnValueOnce(new Promise(resolve => (finishClosing = resolve)));
  const closing = book.closeAllExerciseBook();
  const fetching = book.exerciseBookProgramList(undefined, { data: [engine] });
  setTimeout(() => finishClosing(true));
  await Promise.all([closing, fetching]);
  expect(containers.registerContainer).toHaveBeenCalledTimes(2);
});

test('a package list with another game engine ends the exercise, and tells the pages so', async () => {
  await book.exerciseBookProgramList(undefined, { data: [engine] });
  await book.exerciseBookProgramList(undefined, { data: [{ ...engine, digest: 'e2' }] });
  await vi.waitFor(() => expect(events.emitTo).toHaveBeenCalledWith('*', 'EXIT_ALL_BIZ'));
});

test.each<[item: object, unzipPath: string | undefined]>([
  [{ sourceType: 20, digest: 'a' }, join(bookPath, 'HD') + sep],
  [{ sourceType: '2', digest: 'a', tid: 9 }, join(bookPath, 'H5SOURCE', '9')],
  [{ sourceType: 352, md5: 'a' }, join(bookPath, '352_a')],
  [{ sourceType: 81, digest: 'a' }, undefined],
  [{ sourceType: 2, digest: 'a', tid: '../../..' }, ''],
  [{ sourceType: 352, digest: '../a' }, ''],
])('the package %j is unpacked into %s', (item, unzipPath) => {
  const { config } = new ExerciseBusinessCocosDispatch(bookPath, containers);
  const [placedPackage] = beforeClassSourceManager._formatSourceData(
    [item as ListedPackage],
    'exercise',
    config,
  );
  expect(placedPackage?.targetUnzipPath).toBe(unzipPath);
});

test('queued tasks run one after the other, a late one no longer blocks, and dropped ones resolve to false', async () => {
  vi.useFakeTimers();
  const queue = new DispatchQueueManager({ timeout: 20 });
  const finishers: ((value: boolean) => void)[] = [];
  const add = (type: string) =>
    queue.addTask({ type, execute: () => new Promise<boolean>(resolve => finishers.push(resolve)) });
  const [firstTask, secondTask, thirdTask] = [add('a'), add('b'), add('c')];
  expect([finishers.length, queue.getQueueLength()]).toEqual([1, 3]);
  await vi.advanceTimersByTimeAsync(20);
  expect(finishers).toHaveLength(2);
  queue.clear();
  expect(await thirdTask).toBe(false);
  finishers[0]!(true);
  finishers[1]!(false);
  expect(await Promise.all([firstTask, secondTask])).toEqual([true, false]);
  expect(queue.getFailedBusinessTasks()).toEqual(['b']);
  vi.useRealTimers();
});

test('a queue without autostart waits, then tells how its tasks have ended', async () => {
  const queue = new DispatchQueueManager({ autostart: false });
  const outcomes: unknown[] = [];
  const listeners = {
    onSuccess: (id: string) => outcomes.push(id.split('_')[0]),
    onError: (id: string, error: unknown) => outcomes.push([id.split('_')[0], error]),
  };
  const emptyTask = queue.addTask({ type: 'empty', execute: async () => false, ...listeners });
  const brokenTask = queue.addTask({ type: 'broken', execute: () => Promise.reject('why'), ...listeners });
  expect(queue.stats).toMatchObject({ totalTasks: 2, pendingTasks: 2, executionTimes: [] });
  queue.start();
  expect(await emptyTask).toBe(false);
  await expect(brokenTask).rejects.toBe('why');
  expect(outcomes).toEqual(['empty', ['broken', 'why']]);
  expect(queue.stats).toMatchObject({ completedTasks: 1, failedTasks: 1, pendingTasks: 0 });
  expect(queue.hasFailedBusinessTasks()).toBe(true);
  queue.clear();
  expect(queue.hasFailedBusinessTasks()).toBe(false);
});
