import { beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../test/support/page-globals';
import { PlaybackDownloadManager } from '../downloads/download-manager';
import { FilePlugIn } from './file-plug-in';
import { createPlugInDownloads } from './plug-in-downloads';

const MEGABYTE = 1024 * 1024;

let sentRequests: { method: string; parameters: Record<string, unknown> }[];
let sendAnswer: (callback: string, parameters: unknown) => void;
let serviceData: Record<string, unknown>;
let downloads: PlaybackDownloadManager;
const [beacon, onDownloaded] = [vi.fn(), vi.fn()];

beforeEach(async () => {
  stubPage();
  sentRequests = [];
  serviceData = { courseNames: { 3: '数学' }, vodValidExpire: { list: { 3: 1 } } };
  const commonFields = { courseId: 3, lessonId: 8, total: 100 };
  const replies: Record<string, [string, unknown]> = {
    getTotalCache: [
      'allCacheFile',
      {
        fileList: [
          { ...commonFields, id: 'a', current: 100 },
          { ...commonFields, id: 'b', current: 0 },
        ],
      },
    ],
    removeItem: ['deleteTask', { id: 'b' }],
    stopDownload: ['stopDownload', { id: 'b' }],
  };
  const plugIn = new FilePlugIn(listener => {
    sendAnswer = (callback, parameters) => listener({ data: JSON.stringify({ callback, parameters }) });
    return {
      postMessage(text) {
        const request = JSON.parse(text);
        sentRequests.push(request);
        const reply = replies[request.method];
        if (reply) sendAnswer(...reply);
      },
    };
  });
  const api = (async ({ url }: { url: string }) => ({
    errNo: serviceData[url] ? 0 : 1,
    data: serviceData[url],
  })) as never;
  const host = createPlugInDownloads({ plugIn, api, beacon, onDownloaded });
  downloads = new PlaybackDownloadManager({ uid: () => '7', host });
  await downloads.getCacheFiles();
});

test('course names and expiry come from the service, because the plug-in does not know them', async () => {
  await vi.waitFor(() =>
    expect(downloads.endedFiles).toMatchObject({
      3: { courseName: '数学', lessons: [{ id: 'a', expireFlag: 1 }] },
    }),
  );
});

test('a lesson of several rooms is downloaded as one, and its end is reported once', async () => {
  const createRoom = (liveRoomId: number) => ({
    lessonVideo: `/${liveRoomId}.m3u8`,
    m3u8Byte: 300 * MEGABYTE,
    liveRoomId,
  });
  serviceData.lessonVideoUrl = [createRoom(1), createRoom(2), createRoom(3)];
  const [item] = downloads.unEndFiles;
  await downloads.startDownload(item!);
  expect(sentRequests.at(-1)).toMatchObject({
    method: 'startDownload',
    parameters: { id: 'b', type: 2, VideoSize: 900, files: [{ id: '81' }, { id: '82' }, { id: '83' }] },
  });
  sendAnswer('downloadProgress', { id: 'b', current: 50, total: 100, speed: 300 });
  expect(downloads.unEndFiles).toMatchObject([{ cacheStatus: 1, current: '450.0', speed: '300K' }]);
  sendAnswer('downloadFinish', { id: 'b', result: 0, path: '/b' });
  expect([downloads.unEndFiles.length, downloads.endedFiles['3']?.lessons.length]).toEqual([0, 2]);
  expect(onDownloaded).toHaveBeenCalledTimes(1);
});

test('a lesson that ends after the next one has started is reported as itself', async () => {
  serviceData.lessonVideoUrl = { m3u8Byte: 1 };
  await downloads.startDownload(downloads.unEndFiles[0]!);
  await downloads.startDownload({ id: 'c', lessonId: 9, courseId: 3 } as never);
  sendAnswer('downloadFinish', { id: 'b', result: 0, path: '/b' });
  expect(onDownloaded).toHaveBeenLastCalledWith(expect.objectContaining({ lessonId: 8 }));
  expect(beacon).toHaveBeenLastCalledWith('KELT_PLAYBACK_DOWNLOAD_RESULT', { lessonId: 8, resultCode: 0 });
});

test('a lesson that is paused before its address has come is not fetched', async () => {
  serviceData.lessonVideoUrl = { m3u8Byte: 1 };
  const startResult = downloads.startDownload(downloads.unEndFiles[0]!);
  await downloads.stopDownload();
  await startResult;
  expect(sentRequests.map(({ method }) => method)).not.toContain('startDownload');
  expect(downloads.unEndFiles).toMatchObject([{ id: 'b', cacheStatus: 2 }]);
});

test.each([
  ['a full disk', { m3u8Byte: 1 }, 209, 6],
  ['a broken download', { m3u8Byte: 1 }, 5, 4],
  ['a service that knows no address', undefined, undefined, 4],
  ['a recording without rooms', [], undefined, 4],
])('%s leaves the lesson on the list', async (_what, addressAnswer, result, cacheStatus) => {
  serviceData.lessonVideoUrl = addressAnswer;
  await downloads.startDownload(downloads.unEndFiles[0]!);
  if (result) sendAnswer('downloadFinish', { id: 'b', result });
  expect(downloads.unEndFiles).toMatchObject([{ id: 'b', cacheStatus }]);
});
