import { enumOf, type ValueOf } from './table';

/** Kind of lesson in a download request; a NORMAL one is a single file outside the queue. */
export const LectureDownloadType = { NORMAL: 0, SANLIVE: 1, MIXROOM: 2 } as const;
export type LectureDownloadType = ValueOf<typeof LectureDownloadType>;

/** Messages about downloaded lessons; the last four are sub-events of `JSAPI_RECALL`. */
export const IInnerDownloadChannel = {
  JSAPI_MAIN_RENDER_STARTDOWNLOAD: 'startDownload',
  JSAPI_MAIN_RENDER_STOPDOWNLOAD: 'stopDownload',
  JSAPI_MAIN_RENDER_DOWNLOADNOTES: 'downloadNotes',
  JSAPI_RECALL: 'return_call',
  JSAPI_SUB_DONE_RECALL: 'doneCallback',
  JSAPI_SUB_PROGRESS_RECALL: 'progressCallback',
  JSAPI_SUB_STOP_RECALL: 'stopCallback',
  JSAPI_SUB_NORMAL_RECALL: 'normalCallback',
} as const;
export type IInnerDownloadChannel = ValueOf<typeof IInnerDownloadChannel>;

/** What the lesson downloader tells its manager. */
export const IInnerDownloadStatus = {
  PROGRESS: 'progress',
  END: 'end',
  ERROR: 'error',
  START: 'start',
  STOP: 'stop',
  UICONFIG: 'uiConfig',
  THEMECONFIG: 'themeConfig',
} as const;
export type IInnerDownloadStatus = ValueOf<typeof IInnerDownloadStatus>;

/** Status of a lesson in the stored download list. */
export const ILectureDownloadListStatus = {
  ING: 1,
  PENDING: 2,
  STOP: 3,
  ERROR: 4,
  USERPAUSE: 5,
  FINISH: 6,
} as const;
export type ILectureDownloadListStatus = ValueOf<typeof ILectureDownloadListStatus>;

export const ILectureDownloadCodeNo = {
  SUCCESS: 200,
  UserPause: 201,
  ProgramError: 202,
  Failed: 203,
  DISKError: 204,
} as const;
export type ILectureDownloadCodeNo = ValueOf<typeof ILectureDownloadCodeNo>;

/** Events of the offline download bus. */
export const OFFLINE_EVENT = enumOf('OFF_JOB_RESPONSE', 'OFF_NEED_STOP', 'OFF_RESTART');
export type OFFLINE_EVENT = ValueOf<typeof OFFLINE_EVENT>;

/** How much of a lesson's courseware is already on disk. */
export const Cache = { noCache: 0, someCache: 1, allCache: 2 } as const;
export type Cache = ValueOf<typeof Cache>;

/** A package that a lesson needs beside its film. */
export interface SidePackage {
  sourceType: number;
  digest: string;
  url?: string;
  /** The first address counts; without any, `url` does. */
  cdnUrlList?: { url: string }[];
}

/** Facts about a course, which each of its lessons repeats. */
export interface CourseFacts {
  courseName?: string;
  /** How many lessons the course has in all. */
  courseSize?: number | string;
  mainTeacherName?: string;
  /** Seconds since the epoch, as all times of a lesson. */
  courseStartTime?: number;
  courseStopTime?: number;
}

export interface LessonInfo extends CourseFacts {
  uid: number | string;
  lessonId?: number;
  courseId?: number | string;
  liveRoomId?: number | string;
  /** Of a lesson that was recorded in several rooms: one recording each. */
  files?: { liveRoomId: number | string; [fact: string]: unknown }[];
  /** Students see `lessonTitle` or, if it is missing, `title`. */
  lessonTitle?: string;
  title?: string;
  startTime?: number;
  /** Seconds. */
  videoTimeLength?: number;
  /** Set when the recording has expired and the service no longer plays it. */
  expireFlag?: unknown;
  /** 1: a lesson of a small group, played in the room for downloaded lessons. Others are played by the older pages. */
  integrateRoomCheck?: unknown;
  /** Bytes, as the service declares them. */
  fileSize?: number;
  /** Megabytes, as the student is told. */
  VideoSize?: number | string;
  uiConfigData?: Partial<SidePackage>;
  themeConfigData?: Partial<SidePackage>;
  /** From the unpacked packages. */
  uiConfig?: object;
  themeConfig?: { path: string };
  [fact: string]: unknown;
}

export interface OfflineLectureRequest {
  id: string;
  type: LectureDownloadType;
  url: string;
  /** Where a single file goes. */
  path?: string;
  /** Chooses how many files are fetched at once. Absent: no figures are reported. */
  rust?: number | boolean | null;
  extInfo: LessonInfo;
  [field: string]: unknown;
}

/** One step of a lesson's download. */
export interface OfflineJobResponse {
  /** Of the lesson. */
  id: string;
  event: IInnerDownloadStatus;
  eventData: object;
  origin: OfflineLectureRequest;
}

export interface OfflineLectureRecord extends OfflineLectureRequest {
  status: ILectureDownloadListStatus;
  current: number;
  total: number;
  code?: ILectureDownloadCodeNo;
  errmsg?: string;
  /**
   * How much was seen of a lesson that has a room of its own, in percent. The second at which the student left it is in
   * the storage of that room's page (`pages/offline-room/progress/lesson-playback.ts`). Lessons of former years have both
   * in the list `vod_player_record_list`, which the older pages share.
   */
  playProgress?: number;
  /** Taken over from an older client. */
  _convert?: boolean;
}
