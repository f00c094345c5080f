import { expect, test, vi } from 'vitest';
import { bandwidth } from '../downloads/bandwidth';
import type { PlacedPackage } from '../vocabulary';
import type { BatchListener } from './batch-task-runner';
import { ComingLessons } from './coming-lessons';

const stop = vi.hoisted(() => vi.fn());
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
    readonly stop = stop;
  },
}));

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
    { id: 1, status: 0 },
    { id: 2, status: 1 },
    { id: 3, status: 0 },
    { id: 4, status: 1 },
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
  expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: 0 });
});

test('a class puts off the lessons that are being downloaded, but not those that are requested meanwhile', async () => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue._bootstrap();
  const request = (id: number) => queue.startPreDownload([{ id, lecture: [item] }], report);
  request(1);
  bandwidth.reserve();
  await new Promise(setImmediate);
  expect(report).not.toHaveBeenCalled();
  bandwidth.release();
  await new Promise(setImmediate);
  expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: 0 });
  bandwidth.reserve();
  request(2);
  await new Promise(setImmediate);
  expect(report).toHaveBeenLastCalledWith({ id: 2, status: 0 });
  bandwidth.release();
});

test.each<[string, (queue: ComingLessons) => unknown]>([
  ['a class', () => bandwidth.reserve()],
  ['a page that wants no more lessons', queue => queue.stop()],
  ['a page that wants other lessons', queue => queue.startPreDownload([], () => {})],
])('%s also stops the other packages of a lesson that has failed', async (_, end) => {
  const report = vi.fn();
  const queue = new ComingLessons();
  queue._bootstrap();
  queue.startPreDownload([{ id: 1, lecture: [{ ...item, digest: MISSING }, item] }], report);
  await vi.waitFor(() => expect(report).toHaveBeenCalledExactlyOnceWith({ id: 1, status: 1 }));
  stop.mockClear();
  end(queue);
  expect(stop).toHaveBeenCalledOnce();
  bandwidth.release();
});
