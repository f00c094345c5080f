/** Builds the student's lists from what the client and the page have stored. All functions here are pure. */
import { ILectureDownloadListStatus } from '../../src/vocabulary/downloaded-lessons';
import {
  type CachedCourses,
  CacheStatus,
  courseFactsOf,
  isSmallGroup,
  type PlaybackDownloadItem,
} from './lessons';
import { isRecordOf, type PlayRecords } from './stored-lists';

export interface SortedDownloads {
  unfinished: PlaybackDownloadItem[];
  finished: CachedCourses;
}

const BYTES_PER_MEGABYTE = 1024 * 1024;
/** Whole megabytes, rounded up: a lesson that has begun has at least one. */
export const toWholeMegabytes = (bytes: number): number => Math.ceil(bytes / BYTES_PER_MEGABYTE);
const numberOf = (value: unknown): number => Number(value) || 0;

/** `startedLessons` are downloads that a page has begun. The client may not know of them yet. */
export function sortOut(
  lessons: readonly PlaybackDownloadItem[],
  startedLessons: readonly PlaybackDownloadItem[],
): SortedDownloads {
  const finished: CachedCourses = {};
  const incomplete: PlaybackDownloadItem[] = [];
  // Courses in the order of their ids; within one, the last lesson comes first.
  const courses: Record<string, PlaybackDownloadItem[]> = {};
  for (const lesson of lessons) {
    const courseId = String(lesson.courseId);
    courses[courseId] = [lesson, ...(courses[courseId] ?? [])];
  }
  for (const lesson of Object.values(courses).flat()) {
    const condition = conditionOf(lesson);
    const cacheStatus = condition === 'damaged' ? CacheStatus.failed : CacheStatus.finished;
    if (condition === 'incomplete') incomplete.push(lesson);
    else addToCourse(finished, { ...withSizesAndStatus(lesson), cacheStatus });
  }
  const knownIds = new Set(lessons.map(({ id }) => String(id)));
  // Pages of the service may have stored numbers as ids.
  const unlistedLessons = startedLessons
    .map(item => ({ ...item, id: String(item.id) }))
    .filter(({ id }, index, all) => !knownIds.has(id) && all.findIndex(other => other.id === id) === index);
  return { unfinished: [...incomplete, ...unlistedLessons].map(withSizesAndStatus), finished };
}

const { FINISH, ERROR, ING } = ILectureDownloadListStatus;

/**
 * A lesson that waits for its turn has no size yet, so "0 of 0 bytes" looks complete: the client's `status` tells the
 * two apart.
 */
function conditionOf({
  current,
  total,
  status = FINISH,
}: PlaybackDownloadItem): 'complete' | 'damaged' | 'incomplete' {
  const hasAllBytes = numberOf(current) >= numberOf(total);
  if (hasAllBytes && status === FINISH) return 'complete';
  // The download was complete once, but some of its files are gone.
  return hasAllBytes && numberOf(total) > 0 && status === ERROR ? 'damaged' : 'incomplete';
}

/** Lessons of a course stand in the order of their ids, as numbers. */
export function addToCourse(courses: CachedCourses, lesson: PlaybackDownloadItem): void {
  const courseId = String(lesson.courseId);
  const { lessons } = courses[courseId] ?? { lessons: [] };
  const sortedLessons = [...lessons, { ...lesson, lessonId: Number(lesson.lessonId) }];
  sortedLessons.sort((a, b) => a.lessonId! - b.lessonId!);
  courses[courseId] = { ...(courses[courseId] ?? courseFactsOf(lesson)), lessons: sortedLessons };
}

/** Adds the sizes in megabytes, the progress, and the status that follows from them. */
function withSizesAndStatus(item: PlaybackDownloadItem): PlaybackDownloadItem {
  const [current, total] = [numberOf(item.current), numberOf(item.total)];
  // A total that is too small for the bytes of a film is in megabytes.
  const VideoSize = item.VideoSize || (total < BYTES_PER_MEGABYTE ? undefined : toWholeMegabytes(total));
  const sizeMB = Number(VideoSize) || total;
  const fraction = total > 0 ? Math.min(current / total, 1) : 0;
  return {
    ...item,
    VideoSize,
    total: sizeMB,
    current: (fraction * sizeMB).toFixed(1),
    cacheStatus: statusOf(item, fraction),
    progress: formatPercent(current, total),
  };
}

function statusOf({ status }: PlaybackDownloadItem, fraction: number): CacheStatus {
  if (status === ERROR) return CacheStatus.failed;
  if (status === ING) return CacheStatus.downloading;
  return fraction > 0 ? CacheStatus.paused : CacheStatus.waiting;
}

export const formatPercent = (part: unknown, whole: unknown): string => `${percentOf(part, whole)}%`;

/** A whole number, rounded down. Multiplies before it divides: 290 of 1000 would otherwise give 28. */
const percentOf = (part: unknown, whole: unknown): number =>
  numberOf(whole) > 0 ? Math.floor((numberOf(part) * 100) / numberOf(whole)) : 0;

/**
 * The percentage of a lesson that the student has watched. Lessons of small groups have it stored; for others it is
 * summed up from a record for each room.
 */
export function getWatchedPercent(lesson: PlaybackDownloadItem, records: PlayRecords): number {
  if (isSmallGroup(lesson)) return lesson.playProgress ?? 0;
  const studentRecords = playRecordKeysOf(lesson, records)
    .flatMap(key => records[key] ?? [])
    .filter(record => isRecordOf(lesson.uid, record));
  const sum = (field: 'played' | 'totalTime') =>
    studentRecords.reduce((total, record) => total + numberOf(record[field]), 0);
  return percentOf(sum('played'), sum('totalTime'));
}

/** The keys of the records that the player has stored for this lesson. */
function playRecordKeysOf(lesson: PlaybackDownloadItem, records: PlayRecords): string[] {
  const roomKeys = (lesson.files ?? []).map(file => `${lesson.lessonId}${file.liveRoomId}`);
  if (roomKeys.some(key => records[key])) return roomKeys;
  return [records[String(lesson.lessonId)] ? String(lesson.lessonId) : singleFilmKeyOf(lesson)];
}

/**
 * The key under which the player stores the position of a lesson that is one film, even if it was recorded in several
 * rooms.
 */
export const singleFilmKeyOf = ({ lessonId, liveRoomId }: PlaybackDownloadItem): string =>
  `${lessonId}${liveRoomId ?? 0}`;
