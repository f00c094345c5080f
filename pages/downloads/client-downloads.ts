/** Downloaded lessons by way of the client's own host object. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import { LectureDownloadType } from '../../src/vocabulary/downloaded-lessons';
import type { DownloadHost } from './download-host';
import type { PlaybackDownloadItem } from './lessons';

type Client = Pick<DacetClientApi, 'openContextBridge' | 'FileManager' | 'LectureDownloadManager'>;

interface Answer<Data> {
  code: number;
  data: Data;
}
const DONE = 200;
/** The client says when a running download has ended, after two seconds. Of one that didn't run it says nothing. */
const STOP_LIMIT_MS = 3000;

export function clientDownloads(client: Client): DownloadHost {
  // Ready objects in isolated pages, classes in the others.
  const made = (name: 'FileManager' | 'LectureDownloadManager') =>
    client.openContextBridge ? client[name] : new client[name]();
  const files = made('FileManager');
  const downloads = made('LectureDownloadManager');

  return {
    lessons: uid =>
      new Promise(resolve => {
        files.getLectureTotalCache({ uid }, ({ code, data }: Answer<{ fileList?: unknown }>) => {
          if (code !== DONE) return resolve(undefined);
          resolve(Array.isArray(data.fileList) ? data.fileList : []);
        });
      }),
    remove: (uid, fileList) =>
      new Promise(resolve => {
        files.removeLecture({ fileList, uid }, ({ code, data }: Answer<unknown[]>) =>
          resolve(code === DONE ? data.map(String) : []),
        );
      }),
    async start(item, listener) {
      downloads.startDownload(requestFor(item), listener);
      return Number(item.VideoSize);
    },
    stop: id =>
      new Promise(resolve => {
        downloads.stopDownload(id, () => resolve());
        setTimeout(resolve, STOP_LIMIT_MS);
      }),
  };
}

/**
 * The lesson as it was asked for the first time. What the page has added, or counts in its own units, stays here. Only
 * for a single file the page says where it goes.
 */
export function requestFor(item: PlaybackDownloadItem): object {
  const {
    id,
    type,
    url,
    path,
    status,
    current,
    total,
    cacheStatus,
    progress,
    speed,
    playProgress,
    ...extInfo
  } = item;
  // The page's framework watches the record, and what is watched can't travel.
  const place = type === LectureDownloadType.NORMAL ? { path } : {};
  return JSON.parse(JSON.stringify({ id, type, url, ...place, extInfo }));
}
