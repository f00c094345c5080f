import { expect, test } from 'vitest';
import { createClientDownloads } from './client-downloads';

const lesson = { id: 'a', uid: 7, lessonId: 1 };

test.each([
  ['as one list', { fileList: [lesson] }, [lesson]],
  [
    'by course',
    { courseList: { 3: { courseName: '数学', lessons: [lesson] } } },
    [{ ...lesson, courseId: '3', courseName: '数学' }],
  ],
  ['without any list', {}, []],
])('reads lessons that the client sends %s', async (_, data, lessons) => {
  const FileManager = {
    getLectureTotalCache: (_uid: object, callback: (answer: object) => void) => callback({ code: 200, data }),
  };
  const client = { openContextBridge: true, FileManager, LectureDownloadManager: {} };
  expect(await createClientDownloads(client as never).listLessons('7')).toEqual(lessons);
});
