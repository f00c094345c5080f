/** Downloaded lessons by way of the client's own host object. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import { LectureDownloadType } from '../../src/vocabulary/downloaded-lessons';
import type { DownloadHost } from './download-host';
import { type LessonList, lessonsOf, type PlaybackDownloadItem } from './lessons';

type Client = Pick<DacetClientApi, 'openContextBridge' | 'FileManager' | 'LectureDownloadManager'>;

interface Answer<Data> {
  code: number;
  data: Data;
}
const SUCCESS = 200;
/**
 * How long to wait for the client's answer. It comes two seconds after a running download was stopped, and never if the
 * download wasn't running.
 */
const STOP_LIMIT_MS = 3000;

export function createClientDownloads(client: Client): DownloadHost {
  // The host object has ready objects in isolated pages, and classes in others.
  const getManager = (name: 'FileManager' | 'LectureDownloadManager') =>
    client.openContextBridge ? client[name] : new client[name]();
  const fileManager = getManager('FileManager');
  const downloadManager = getManager('LectureDownloadManager');

  return {
    listLessons: uid =>
      new Promise(resolve => {
        fileManager.getLectureTotalCache({ uid }, ({ code, data }: Answer<LessonList>) =>
          resolve(code === SUCCESS ? lessonsOf(data) : undefined),
        );
      }),
    remove: (uid, fileList) =>
      new Promise(resolve => {
        fileManager.removeLecture({ fileList, uid }, ({ code, data }: Answer<unknown[]>) =>
          resolve(code === SUCCESS ? data.map(String) : []),
        );
      }),
    async start(item, listener) {
      downloadManager.startDownload(downloadRequestFor(item), listener);
      return Number(item.VideoSize);
    },
    stop: id =>
      new Promise(resolve => {
        downloadManager.stopDownload(id, () => resolve());
        setTimeout(resolve, STOP_LIMIT_MS);
      }),
  };
}

/**
 * The request for a lesson, in the form in which it was first made: without the fields that the page has added or keeps
 * in units of its own. Only for a single file does the page say where it goes (`path`).
 */
export function downloadRequestFor(item: PlaybackDownloadItem): object {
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
  // The page's record is a reactive proxy, which can't be sent to the client; its JSON can.
  const destination = type === LectureDownloadType.NORMAL ? { path } : {};
  return JSON.parse(JSON.stringify({ id, type, url, ...destination, extInfo }));
}
