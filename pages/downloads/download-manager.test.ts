import { beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../test/support/page-globals';
import type { DownloadHost, DownloadNews } from './download-host';
import { PlaybackDownloadManager } from './download-manager';
import type { PlaybackDownloadItem } from './lessons';
import { getLocalItem, setLocalItem } from './stored-lists';

/** The values of `cacheStatus`, as pages have stored them. */
const [DOWNLOADING, PAUSED, FAILED, WAITING, DISK_FULL] = [1, 2, 4, 5, 6] as const;
const [FINISHED_CODE, PAUSED_CODE, DISK_FULL_CODE] = [200, 201, 204];

let storedLessons: PlaybackDownloadItem[];
let listeners: Record<string, (news: DownloadNews) => void>;
let host: DownloadHost;
let downloads: PlaybackDownloadManager;

beforeEach(async () => {
  stubPage();
  listeners = {};
  const commonFields = { uid: 7, courseId: 3, VideoSize: 2, total: 1000 };
  storedLessons = [
    { ...commonFields, id: 'c', lessonId: 3, current: 1000 },
    { ...commonFields, id: 'b', lessonId: 2, current: 10 },
    { ...commonFields, id: 'a', lessonId: 1, current: 500 },
  ];
  host = {
    listLessons: async () => storedLessons,
    remove: async (_uid, ids) => {
      storedLessons = storedLessons.filter(({ id }) => !ids.includes(id));
      return ids;
    },
    start: async ({ id }, listener) => {
      listeners[id] = listener;
      return 2;
    },
    stop: vi.fn(async () => {}),
  };
  downloads = new PlaybackDownloadManager({ uid: () => '7', host });
  await downloads.getCacheFiles();
});

const listUnfinished = () => downloads.unEndFiles.map(({ id, cacheStatus }) => [id, cacheStatus]);
const listFinished = () => downloads.endedFiles['3']?.lessons.map(({ id }) => id);
const pressStart = (id: string) =>
  downloads.startDownload(downloads.unEndFiles.find(item => item.id === id)!);

test('a finished download joins its course, and the next lesson starts', async () => {
  const downloadsOfOthers = { 8: [{ ...storedLessons[0]!, uid: 8 }] };
  setLocalItem('download_loading_list', downloadsOfOthers);
  await pressStart('a');
  listeners['a']!({ type: 'progress', id: 'a', current: 750, total: 0 });
  expect(downloads.unEndFiles[0]).toMatchObject({ current: '0.0', progress: '0%' });
  listeners['a']!({ type: 'progress', id: 'a', current: 750, total: 1000, speed: 2048 });
  expect(downloads.unEndFiles[0]).toMatchObject({
    current: '1.5',
    progress: '75%',
    speed: '2.0M',
    cacheStatus: DOWNLOADING,
  });
  listeners['a']!({ type: 'done', id: 'a', code: FINISHED_CODE, path: '/a.m3u8' });
  expect([listFinished(), listUnfinished()]).toEqual([['a', 'c'], [['b', DOWNLOADING]]]);
  expect(getLocalItem('download_loading_list')).toMatchObject(downloadsOfOthers);
});

test('a lesson that was resumed keeps downloading when a second press on "pause" is answered late', async () => {
  const answers: (() => void)[] = [];
  host.stop = () => new Promise(resolve => answers.push(resolve));
  await pressStart('a');
  const firstPause = downloads.stopDownload('a');
  const secondPause = downloads.stopDownload('a');
  answers[1]!();
  await secondPause;
  expect(listUnfinished()).toContainEqual(['a', PAUSED]);
  await pressStart('a');
  answers[0]!();
  await firstPause;
  expect(listUnfinished()).toContainEqual(['a', DOWNLOADING]);
});

test('only one lesson downloads at a time; the student can pause it, and a full disk is shown', async () => {
  await pressStart('a');
  await pressStart('b');
  await vi.waitFor(() =>
    expect(listUnfinished()).toEqual([
      ['a', PAUSED],
      ['b', DOWNLOADING],
    ]),
  );
  await downloads.stopDownload('b');
  expect(listUnfinished()).toEqual([
    ['a', PAUSED],
    ['b', PAUSED],
  ]);
  await pressStart('b');
  listeners['b']!({ type: 'done', id: 'b', code: DISK_FULL_CODE });
  expect(listUnfinished()).toEqual([
    ['a', PAUSED],
    ['b', DISK_FULL],
  ]);
  await pressStart('a');
  listeners['a']!({ type: 'done', id: 'a', code: PAUSED_CODE });
  expect(listUnfinished()[0]).toEqual(['a', PAUSED]);
});

test('lessons that a page adds in one moment, without ids, stay apart', () => {
  for (const lessonId of [4, 5])
    void downloads.startDownload({ uid: 7, courseId: 3, lessonId } as never, 'course');
  expect(new Set(downloads.unEndFiles.map(({ id }) => id)).size).toBe(4);
});

test('after a failed download a waiting lesson starts, but not a paused one', async () => {
  await pressStart('a');
  downloads.unEndFiles.push({ ...storedLessons[1]!, id: 'd', cacheStatus: WAITING });
  listeners['a']!({ type: 'done', id: 'a', code: 500 });
  await vi.waitFor(() =>
    expect(listUnfinished()).toEqual([
      ['a', FAILED],
      ['b', PAUSED],
      ['d', DOWNLOADING],
    ]),
  );
});

test('a lesson whose address is not available is marked as failed, even if the list was reloaded meanwhile', async () => {
  host.start = async () => {
    await downloads.getCacheFiles();
    return undefined;
  };
  expect(await pressStart('a')).toBe(false);
  expect(listUnfinished()[0]).toEqual(['a', FAILED]);
});

test('a deleted lesson disappears at once; the next one starts only if the deleted one was downloading', async () => {
  setLocalItem('vod_player_record_list', { 3: { played: 1, totalTime: 2 }, 4: { played: 1, totalTime: 2 } });
  const onRemoved = vi.fn();
  downloads.on('delete_cache_files', ([lesson]) => onRemoved(lesson?.id));
  await downloads.deleteFiles(['c']);
  expect([listFinished(), listUnfinished()]).toEqual([
    undefined,
    [
      ['a', PAUSED],
      ['b', PAUSED],
    ],
  ]);
  expect(Object.keys(getLocalItem('vod_player_record_list'))).toEqual(['4']);
  await pressStart('a');
  await downloads.deleteFiles(['a']);
  expect(host.stop).toHaveBeenCalledWith('a');
  expect(listUnfinished()).toEqual([['b', DOWNLOADING]]);
  expect(onRemoved.mock.calls).toEqual([['c'], ['a']]);
});

test('a lesson that could not be deleted is listed again', async () => {
  host.remove = async () => [];
  await downloads.deleteFiles(['c', 'b']);
  expect([listFinished(), listUnfinished().length]).toEqual([['c'], 2]);
});

test('a started lesson that has a number as its id stays deleted', async () => {
  setLocalItem('download_loading_list', { 7: [{ ...storedLessons[1]!, id: 5 as never }] });
  await downloads.getCacheFiles();
  expect(listUnfinished().length).toBe(3);
  await downloads.deleteFiles([downloads.unEndFiles.at(-1)!.id]);
  await downloads.getCacheFiles();
  expect(listUnfinished().length).toBe(2);
});

test('a list that was requested before a deletion does not bring the deleted lesson back', async () => {
  const listBeforeDeletion = [...storedLessons];
  host.listLessons = async () => {
    await downloads.deleteFiles(['c']);
    host.listLessons = async () => storedLessons;
    return listBeforeDeletion;
  };
  await downloads.getCacheFiles();
  expect(listFinished()).toBeUndefined();
});

test('a lesson that the host is still deleting is not listed', async () => {
  const { remove } = host;
  host.remove = async (uid, ids) => {
    await downloads.getCacheFiles();
    return remove(uid, ids);
  };
  await downloads.deleteFiles(['c']);
  expect(listFinished()).toBeUndefined();
});
