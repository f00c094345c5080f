import { expect, test, vi } from 'vitest';
import { bandwidth } from '../downloads/bandwidth';
import type { PlacedPackage } from '../vocabulary';
import type { BatchListener } from './batch-task-runner';
import { ComingLessons } from './coming-lessons';

const stopRunner = vi.hoisted(() => vi.fn());
vi.mock('./batch-task-runner', () => ({
  BatchTaskRunner: class {
    constructor([item]: PlacedPackage[], _config: unknown, listener: BatchListener) {
      this.start = async () => {
        if (item!.extData.digest !== MISSING) return listener.onEnd?.([], []);
        listener.onError?.(undefined, item!);
        // The other packages take their time.
        await new Promise(() => {});
      };
    }
    readonly start: () => Promise<void>;
    readonly stop = stopRunner;
  },
}));

/** The numbers that pages get. */
const [SUCCESS, FAIL] = [0, 1];
const MISSING = 'missing';
const item = { sourceType: 112, url: 'http://h/x.zip', digest: 'x' };

test('each lesson is reported once, even if it has no packages, or too large ones', async () => {
  const reports: unknown[] = [];
  const queue = new ComingLessons();
  queue._bootstrap();
  const split = { resourceSplitConfig: true, softwarePackageList: null };
  queue.startPreDownload(
    [
      { id: 1, ...split, resourcePackageList: [item] },
      { id: '2', ...split, resourcePackageList: null },
      { id: 3, lecture: [{ ...item, resourceSize: 1 }] },
      { id: 4, lecture: [{ ...item, resourceSize: 1e12 }] },
    ],
    report => reports.push(report),
  );
  await vi.waitFor(() => expect(reports).toHaveLength(4));
  expect(reports).toEqual([
    { id: 1, status: SUCCESS },
    { id: 2, status: FAIL },
    { id: 3, status: SUCCESS },
    { id: 4, status: FAIL },
  ]);
});

test('lessons that are requested before the sign-in are downloaded right after it', async () => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue.startPreDownload([{ id: 1, lecture: [item] }], report);
  await new Promise(setImmediate);
  expect(report).not.toHaveBeenCalled();
  queue._bootstrap();
  await new Promise(setImmediate);
  expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: SUCCESS });
});

test('a class puts off the lessons that are being downloaded, but not those that are requested meanwhile', async () => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue._bootstrap();
  const requestLesson = (id: number) => queue.startPreDownload([{ id, lecture: [item] }], report);
  requestLesson(1);
  bandwidth.reserve();
  await new Promise(setImmediate);
  expect(report).not.toHaveBeenCalled();
  bandwidth.release();
  await new Promise(setImmediate);
  expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: SUCCESS });
  bandwidth.reserve();
  requestLesson(2);
  await new Promise(setImmediate);
  expect(report).toHaveBeenLastCalledWith({ id: 2, status: SUCCESS });
  bandwidth.release();
});

test('lessons that are requested before the sign-in wait for the end of a class that begins meanwhile', async () => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue.startPreDownload([{ id: 1, lecture: [item] }], report);
  bandwidth.reserve();
  queue._bootstrap();
  await new Promise(setImmediate);
  expect(report).not.toHaveBeenCalled();
  bandwidth.release();
  await new Promise(setImmediate);
  expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: SUCCESS });
});

test.each<[string, (queue: ComingLessons) => unknown]>([
  ['a class', () => bandwidth.reserve()],
  ['a page that wants no more lessons', queue => queue.stop()],
  ['a page that wants other lessons', queue => queue.startPreDownload([], () => {})],
])('%s also stops the other packages of a lesson that has failed', async (_, interrupt) => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue._bootstrap();
  queue.startPreDownload([{ id: 1, lecture: [{ ...item, digest: MISSING }, item] }], report);
  await vi.waitFor(() => expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: FAIL }));
  stopRunner.mockClear();
  interrupt(queue);
  expect(stopRunner).toHaveBeenCalledOnce();
  bandwidth.release();
});
