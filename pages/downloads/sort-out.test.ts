import { expect, test } from 'vitest';
import { ILectureDownloadListStatus } from '../../src/vocabulary/downloaded-lessons';
import type { PlaybackDownloadItem } from './lessons';
import { getWatchedPercent, sortOut } from './sort-out';

const createLesson = (id: string, fields: Partial<PlaybackDownloadItem> = {}): PlaybackDownloadItem => ({
  id,
  uid: 7,
  courseId: 3,
  lessonId: Number(id),
  current: 1000,
  total: 1000,
  ...fields,
});
const { ING, PENDING, ERROR, FINISH } = ILectureDownloadListStatus;
/** The values of `cacheStatus`, as the service's pages know them. */
const [DOWNLOADING, FINISHED, FAILED, WAITING] = [1, 3, 4, 5];

test.each([
  ['complete', { status: FINISH }, 'finished', FINISHED],
  ['from an older client, which stored no status', {}, 'finished', FINISHED],
  ['larger than its stated size', { current: 1200 }, 'finished', FINISHED],
  ['complete, but has lost its files', { status: ERROR }, 'finished', FAILED],
  ['waiting to start, with no size yet', { status: PENDING, current: 0, total: 0 }, 'unfinished', WAITING],
  ['downloading', { status: ING, current: 300 }, 'unfinished', DOWNLOADING],
  ['interrupted by an error', { status: ERROR, current: 300 }, 'unfinished', FAILED],
  ['not started', { current: 0 }, 'unfinished', WAITING],
])('list and status of a lesson that is %s', (_what, fields, list, cacheStatus) => {
  const { unfinished, finished } = sortOut([createLesson('1', fields)], []);
  const lessons = list === 'unfinished' ? unfinished : finished['3']!.lessons;
  expect(lessons).toMatchObject([{ id: '1', cacheStatus }]);
  expect(unfinished.length + Object.keys(finished).length).toBe(1);
});

test.each([
  ['its sizes and percentage', { current: 300, VideoSize: 2 }, { current: '0.6', total: 2, progress: '30%' }],
  ['a percentage that floating point would round down', { current: 290 }, { progress: '29%' }],
  [
    'a size that is known only from the bytes',
    { current: 1024 ** 2, total: 3 * 1024 ** 2 },
    { current: '1.0', total: 3 },
  ],
  [
    '0% before its first byte',
    { status: PENDING, current: 0, total: 0, VideoSize: 9 },
    { current: '0.0', total: 9, progress: '0%' },
  ],
])('an unfinished lesson shows %s', (_what, fields, expected) => {
  expect(sortOut([createLesson('1', fields)], []).unfinished).toMatchObject([expected]);
});

test.each([
  ['bytes', 3 * 1024 ** 2, 3],
  ['megabytes', 120, 120],
])('a finished lesson whose size is stored in %s has it in megabytes', (_unit, storedSize, total) => {
  const { finished } = sortOut([createLesson('1', { current: storedSize, total: storedSize })], []);
  expect(finished['3']!.lessons).toMatchObject([{ total }]);
});

test('lessons are sorted by their numbers, and one that a page has started is listed only once', () => {
  const startedLessons = [
    createLesson('20', { current: 0, total: 0 }),
    createLesson('30', { current: 0, total: 0 }),
  ];
  const lessons = [
    createLesson('10'),
    createLesson('2'),
    createLesson('11'),
    createLesson('20', { current: 5 }),
  ];
  const { unfinished, finished } = sortOut(lessons, startedLessons);
  expect(finished['3']!.lessons.map(({ lessonId }) => lessonId)).toEqual([2, 10, 11]);
  expect(unfinished.map(({ id, progress }) => [id, progress])).toEqual([
    ['20', '0%'],
    ['30', '0%'],
  ]);
});

test('the progress of a lesson without a room is stored under room 0', () => {
  const records = { 10: { played: 30, totalTime: 120 } };
  expect(getWatchedPercent(createLesson('1', { liveRoomId: undefined }), records as never)).toBe(25);
});

test.each([
  ['has never been opened', {}, 0],
  ['has one record', { 1: { played: 30, totalTime: 120 } }, 25],
  ['only a brother of the student has watched', { 15: { played: 60, totalTime: 120, uid: 8 } }, 0],
  ['has a record of its room', { 15: { played: 60, totalTime: 120 } }, 50],
  ['was recorded in two rooms, and is one film', { 15: { played: 60, totalTime: 120 } }, 50],
  [
    'was recorded in two rooms',
    { 18: { played: 30, totalTime: 100 }, 19: { played: 60, totalTime: 200 } },
    30,
  ],
])('watched percentage of a lesson that %s', (name, records, percent) => {
  const files = name.includes('two rooms') ? [{ liveRoomId: 8 }, { liveRoomId: 9 }] : undefined;
  expect(getWatchedPercent(createLesson('1', { liveRoomId: 5, files }), records as never)).toBe(percent);
});
