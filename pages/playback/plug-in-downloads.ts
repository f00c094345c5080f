/** Downloads of the older pages: the service tells where a recording lies, and a plug-in fetches it. */
import { ILectureDownloadCodeNo, LectureDownloadType } from '../../src/vocabulary/downloaded-lessons';
import type { DownloadHost, DownloadProgress } from '../downloads/download-host';
import { type LessonList, lessonsOf, type PlaybackDownloadItem } from '../downloads/lessons';
import { toWholeMegabytes } from '../downloads/sort-out';
import type { clientApi } from './client-api';
import type { FilePlugIn } from './file-plug-in';

/** What a recording consists of: one room, or several. */
interface RoomVideo {
  lessonVideo: string;
  /** Bytes. */
  m3u8Byte: number;
  liveRoomId: number | string;
}

export interface PlugInDownloadDependencies {
  plugIn: FilePlugIn;
  api: typeof clientApi;
  /** Sends a report to the service. */
  beacon(name: string, fields: Record<string, unknown>): void;
  /** A lesson has been downloaded completely. */
  onDownloaded(lesson: PlaybackDownloadItem): void;
}

const { SUCCESS, UserPause, DISKError, Failed } = ILectureDownloadCodeNo;
/** The plug-in's numbers. All others mean that the download has failed. */
const RESULT_CODES: Readonly<Record<number, ILectureDownloadCodeNo>> = {
  0: SUCCESS,
  200: UserPause,
  209: DISKError,
};
/** The end of the year 2050, for lessons whose last day is unknown. */
const DEFAULT_EXPIRY_MS = 2555942400000;

export function createPlugInDownloads({
  plugIn,
  api,
  beacon,
  onDownloaded,
}: PlugInDownloadDependencies): DownloadHost {
  /** The running request for a recording's address. */
  let addressRequest: { id: string } | undefined;
  /** Lessons whose downloads were started, by id. A download may end after the next one has started. */
  const startedLessons = new Map<string, PlaybackDownloadItem>();
  return {
    async listLessons(uid) {
      return lessonsOf(await plugIn.request<LessonList>('getTotalCache', { uid }, 'allCacheFile'));
    },

    async remove(uid, ids) {
      const fileList = ids.map(id => ({ id }));
      await plugIn.request('removeItem', { fileList, uid }, 'deleteTask');
      return ids;
    },

    async start(item, listener) {
      const { id, courseId, lessonId } = item;
      const request = { id };
      addressRequest = request;
      const answer = await api<RoomVideo | RoomVideo[]>({
        url: 'lessonVideoUrl',
        params: { courseId, lessonId },
      }).catch(() => undefined);
      // The lesson was paused or deleted meanwhile. That is no failure, which `undefined` would mean.
      if (addressRequest !== request) return Number(item.VideoSize) || 0;
      const rooms = answer?.errNo === 0 ? [answer.data ?? []].flat() : [];
      if (rooms.length === 0) return undefined;
      const VideoSize = toWholeMegabytes(rooms.reduce((sum, room) => sum + room.m3u8Byte, 0));
      startedLessons.set(id, item);
      plugIn.on<DownloadProgress>('downloadProgress', progress =>
        listener({ ...progress, type: 'progress' }),
      );
      plugIn.on<{ id: string; result: number; path?: string }>('downloadFinish', ({ id, result, path }) => {
        const lesson = startedLessons.get(id);
        if (!lesson) return;
        beacon('KELT_PLAYBACK_DOWNLOAD_RESULT', { lessonId: lesson.lessonId, resultCode: result });
        listener({ type: 'done', id, code: RESULT_CODES[result] ?? Failed, path });
        if (result === 0) onDownloaded(lesson);
      });
      plugIn.send('startDownload', createStartRequest(item, rooms, VideoSize), 'startDownload');
      beacon('KELT_PLAYBACK_DOWNLOAD_START', { lessonId });
      return VideoSize;
    },

    stop: async id => {
      if (addressRequest?.id === id) addressRequest = undefined;
      await plugIn.request('stopDownload', { id }, 'stopDownload');
    },

    async addCourseFacts(courses) {
      const courseIds = Object.keys(courses);
      const namelessIds = courseIds.filter(courseId => !courses[courseId]?.courseName);
      if (namelessIds.length > 0) {
        const params = { courseId: namelessIds.join(',') };
        const namesAnswer = await api<Record<string, string>>({ url: 'courseNames', params });
        for (const courseId of namelessIds) courses[courseId]!.courseName = namesAnswer.data?.[courseId];
      }
      const params = { courseIds: courseIds.join(',') };
      const expiryAnswer = await api<{ list?: Record<string, unknown> }>({ url: 'vodValidExpire', params });
      for (const [courseId, expireFlag] of Object.entries(expiryAnswer.data?.list ?? {})) {
        for (const lesson of courses[courseId]?.lessons ?? []) lesson.expireFlag = expireFlag;
      }
    },
  };
}

function createStartRequest(item: PlaybackDownloadItem, rooms: RoomVideo[], VideoSize: number) {
  const { id, uid, courseId, lessonId, courseSize, courseName, isThree, isVuvCourse, title } = item;
  const { expireTime, valueDate, lessonName } = item;
  const [{ lessonVideo: url, m3u8Byte: fileSize, liveRoomId }] = rooms as [RoomVideo];
  const fileOf = (room: RoomVideo) => ({
    ...room,
    id: `${lessonId}${room.liveRoomId}`,
    type: LectureDownloadType.SANLIVE,
    url: room.lessonVideo,
    fileSize: room.m3u8Byte,
  });
  const recording =
    rooms.length > 1
      ? { type: LectureDownloadType.MIXROOM, files: rooms.map(fileOf) }
      : { type: LectureDownloadType.SANLIVE, url, fileSize, liveRoomId };
  return {
    ...{ id, uid, courseId, lessonID: lessonId, lessonId, courseSize, courseName, isThree, isVuvCourse },
    title: lessonName || title,
    valueDate: expireTime || valueDate || DEFAULT_EXPIRY_MS,
    VideoSize,
    ...recording,
    channel: 1,
    onFinishedCallback: 'downloadFinish',
    onProgressCallback: 'downloadProgress',
  };
}
