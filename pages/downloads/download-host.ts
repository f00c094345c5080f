/**
 * What stores and downloads lessons for a page: the client itself (`client-downloads.ts`) or, for the older pages, a
 * plug-in (`playback/plug-in-downloads.ts`).
 */
import type { CachedCourses, PlaybackDownloadItem } from './lessons';

export interface DownloadProgress {
  type: 'progress';
  id: string;
  /** Bytes. */
  current: number;
  total: number;
  /** Replaces `current` in the progress of a single file. */
  downloaded?: number;
  /** Bytes a millisecond. */
  speed?: number;
}
export interface DownloadDone {
  type: 'done';
  id: string;
  /** A number of `ILectureDownloadCodeNo`. */
  code: number;
  path?: string;
}
export type DownloadNews = DownloadProgress | DownloadDone;

export interface DownloadHost {
  /** Returns the student's lessons; undefined if the host can't list them. */
  listLessons(uid: string): Promise<PlaybackDownloadItem[] | undefined>;
  /** Returns the ids of the deleted lessons. */
  remove(uid: string, ids: string[]): Promise<string[]>;
  /** Returns the megabytes, if they are known; undefined if the download can't start. */
  start(item: PlaybackDownloadItem, listener: (news: DownloadNews) => void): Promise<number | undefined>;
  /** Resolves when the download has ended. */
  stop(id: string): Promise<void>;
  /** Adds to the finished lessons what only the service knows: names of courses, and whether they have expired. */
  addCourseFacts?(courses: CachedCourses): Promise<void>;
}
