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
  /** The student's lessons as they are stored; nothing when the host can't say. */
  lessons(uid: string): Promise<PlaybackDownloadItem[] | undefined>;
  /** Answers the ids of the lessons that are gone. */
  remove(uid: string, ids: string[]): Promise<string[]>;
  /** Answers how many megabytes the lesson has; nothing when its address can't be had. */
  start(item: PlaybackDownloadItem, listener: (news: DownloadNews) => void): Promise<number | undefined>;
  /** Settles when nothing is fetched any more. */
  stop(id: string): Promise<void>;
  /** Adds to the finished lessons what only the service knows: names of courses, and whether they have expired. */
  complete?(courses: CachedCourses): Promise<void>;
}
