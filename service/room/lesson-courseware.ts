import type { LectureDownloadEvent } from '../../src/vocabulary';
import { ask } from '../home/service';
import type { RoomClient } from './hosts';

/** Settles when the client has all that the lesson needs; fails with a sentence for the student. */
export async function fetchCourseware(
  { invokeMethod }: RoomClient,
  lesson: URLSearchParams,
  tell: (percent: number) => void,
): Promise<void> {
  const packages = await ask<object>(`room/courseware?lessonId=${lesson.get('lessonId')}`);
  await new Promise<void>((resolve, reject) => {
    const hear = ({ event, parameters }: LectureDownloadEvent) => {
      if (event === 'finish') resolve();
      else if (event === 'downloadError' || event === 'unzipError') reject(new Error(parameters.errMsg));
      else tell(parameters.progress);
    };
    const download = lesson.get('ai') ? invokeMethod.coursewareAI : invokeMethod.courseware;
    void download(packages, news => hear(news as LectureDownloadEvent));
  });
}
