/** Lessons that a student has on this computer, or is fetching, as pages show them. */
import type { CourseFacts, LessonInfo, OfflineLectureRecord } from '../../src/vocabulary/downloaded-lessons';

export const CacheStatus = {
  downloading: 1,
  paused: 2,
  finished: 3,
  failed: 4,
  waiting: 5,
  diskFull: 6,
} as const;
export type CacheStatus = (typeof CacheStatus)[keyof typeof CacheStatus];

type StoredFields = Partial<Pick<OfflineLectureRecord, 'type' | 'url' | 'path' | 'status' | 'playProgress'>>;

/** The client's record of a lesson, laid flat, with what the pages add. */
export interface PlaybackDownloadItem extends LessonInfo, StoredFields {
  id: string;
  /** Bytes in the client's record, megabytes in both lists of `sortOut`. */
  current?: number | string;
  total?: number | string;
  cacheStatus?: CacheStatus;
  /** "45%" */
  progress?: string;
  /** "512K" or "2.0M" a second. */
  speed?: string;
}

/** The finished lessons of one course, in their order. */
export interface CachedCourse extends CourseFacts {
  lessons: PlaybackDownloadItem[];
}

/** By the course's id. */
export type CachedCourses = Record<string, CachedCourse>;

/** This client sends `fileList`. Another may send `courseList`, in which the lessons are grouped by course. */
export interface LessonList {
  fileList?: unknown;
  courseList?: CachedCourses;
}

export function lessonsOf({ fileList, courseList }: LessonList): PlaybackDownloadItem[] {
  if (!courseList) return Array.isArray(fileList) ? fileList : [];
  return Object.entries(courseList).flatMap(([courseId, { lessons, ...facts }]) =>
    lessons.map(lesson => ({ courseId, ...facts, ...lesson })),
  );
}

export const isSmallGroup = (lesson: PlaybackDownloadItem): boolean => lesson.integrateRoomCheck === 1;

export function courseFactsOf(lesson: PlaybackDownloadItem): CourseFacts {
  const { courseName, courseSize, mainTeacherName, courseStartTime, courseStopTime } = lesson;
  return { courseName, courseSize, mainTeacherName, courseStartTime, courseStopTime };
}
