import { beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../test/support/page-globals';
import type { DownloadHost, DownloadNews } from './download-host';
import { PlaybackDownloadManager } from './download-manager';
import type { PlaybackDownloadItem } from './lessons';
import { getLocalItem, setLocalItem } from './stored-lists';

const [FINISHED, PAUSED, DISK_FULL] = [200, 201, 204];

let stored: PlaybackDownloadItem[];
let report: Record<string, (news: DownloadNews) => void>;
let host: DownloadHost;
let downloads: PlaybackDownloadManager;

beforeEach(async () => {
  stubPage();
  report = {};
  const lesson = { uid: 7, courseId: 3, VideoSize: 2, total: 1000 };
  stored = [
    { ...lesson, id: 'c', lessonId: 3, current: 1000 },
    { ...lesson, id: 'b', lessonId: 2, current: 10 },
    { ...lesson, id: 'a', lessonId: 1, current: 500 },
  ];
  host = {
    listLessons: async () => stored,
    remove: async (_uid, ids) => {
      stored = stored.filter(({ id }) => !ids.includes(id));
      return ids;
    },
    start: async ({ id }, listener) => {
      report[id] = listener;
      return 2;
    },
    stop: vi.fn(async () => {}),
  };
  downloads = new PlaybackDownloadManager({ uid: () => '7', host });
  await downloads.getCacheFiles();
});

const unfinished = () => downloads.unEndFiles.map(({ id, cacheStatus }) => [id, cacheStatus]);
const finished = () => downloads.endedFiles['3']?.lessons.map(({ id }) => id);
const press = (id: string) => downloads.startDownload(downloads.unEndFiles.find(item => item.id === id)!);

test('a finished download joins its course, and the next lesson starts', async () => {
  const ofOthers = { 8: [{ ...stored[0]!, uid: 8 }] };
  setLocalItem('download_loading_list', ofOthers);
  await press('a');
  report['a']!({ type: 'progress', id: 'a', current: 750, total: 0 });
  expect(downloads.unEndFiles[0]).toMatchObject({ current: '0.0', progress: '0%' });
  report['a']!({ type: 'progress', id: 'a', current: 750, total: 1000, speed: 2048 });
  expect(downloads.unEndFiles[0]).toMatchObject({
    current: '1.5',
    progress: '75%',
    speed: '2.0M',
    cacheStatus: 1,
  });
  report['a']!({ type: 'done', id: 'a', code: FINISHED, path: '/a.m3u8' });
  expect([finished(), unfinished()]).toEqual([['a', 'c'], [['b', 1]]]);
  expect(getLocalItem('download_loading_list')).toMatchObject(ofOthers);
});

test('only one lesson downloads at a time; the student can pause it, and a full disk is shown', async () => {
  await press('a');
  await press('b');
  await vi.waitFor(() =>
    expect(unfinished()).toEqual([
      ['a', 2],
      ['b', 1],
    ]),
  );
  await downloads.stopDownload('b');
  expect(unfinished()).toEqual([
    ['a', 2],
    ['b', 2],
  ]);
  await press('b');
  report['b']!({ type: 'done', id: 'b', code: DISK_FULL });
  expect(unfinished()).toEqual([
    ['a', 2],
    ['b', 6],
  ]);
  await press('a');
  report['a']!({ type: 'done', id: 'a', code: PAUSED });
  expect(unfinished()[0]).toEqual(['a', 2]);
});

test('after a failed download a waiting lesson starts, but not a paused one', async () => {
  await press('a');
  downloads.unEndFiles.push({ ...stored[1]!, id: 'd', cacheStatus: 5 });
  report['a']!({ type: 'done', id: 'a', code: 500 });
  await vi.waitFor(() =>
    expect(unfinished()).toEqual([
      ['a', 4],
      ['b', 2],
      ['d', 1],
    ]),
  );
});

test('a lesson whose address is not available is marked as failed, even if the list was reloaded meanwhile', async () => {
  host.start = async () => {
    await downloads.getCacheFiles();
    return undefined;
  };
  expect(await press('a')).toBe(false);
  expect(unfinished()[0]).toEqual(['a', 4]);
});

test('a deleted lesson disappears at once; the next one starts only if the deleted one was downloading', async () => {
  setLocalItem('vod_player_record_list', { 3: { played: 1, totalTime: 2 }, 4: { played: 1, totalTime: 2 } });
  const removed = vi.fn();
  downloads.on('delete_cache_files', ([lesson]) => removed(lesson?.id));
  await downloads.deleteFiles(['c']);
  expect([finished(), unfinished()]).toEqual([
    undefined,
    [
      ['a', 2],
      ['b', 2],
    ],
  ]);
  expect(Object.keys(getLocalItem('vod_player_record_list'))).toEqual(['4']);
  await press('a');
  await downloads.deleteFiles(['a']);
  expect(host.stop).toHaveBeenCalledWith('a');
  expect(unfinished()).toEqual([['b', 1]]);
  expect(removed.mock.calls).toEqual([['c'], ['a']]);
});

test('a lesson that could not be deleted is listed again', async () => {
  host.remove = async () => [];
  await downloads.deleteFiles(['c', 'b']);
  expect([finished(), unfinished().length]).toEqual([['c'], 2]);
});

test('a started lesson that has a number as its id stays deleted', async () => {
  setLocalItem('download_loading_list', { 7: [{ ...stored[1]!, id: 5 as never }] });
  await downloads.getCacheFiles();
  expect(unfinished().length).toBe(3);
  await downloads.deleteFiles([downloads.unEndFiles.at(-1)!.id]);
  await downloads.getCacheFiles();
  expect(unfinished().length).toBe(2);
});

test('a list that was requested before a deletion does not bring the deleted lesson back', async () => {
  const old = [...stored];
  host.listLessons = async () => {
    await downloads.deleteFiles(['c']);
    host.listLessons = async () => stored;
    return old;
  };
  await downloads.getCacheFiles();
  expect(finished()).toBeUndefined();
});

test('a lesson that the host is still deleting is not listed', async () => {
  const { remove } = host;
  host.remove = async (uid, ids) => {
    await downloads.getCacheFiles();
    return remove(uid, ids);
  };
  await downloads.deleteFiles(['c']);
  expect(finished()).toBeUndefined();
});
