import type { LectureDownloadEvent } from '../../src/vocabulary';
import { request } from '../home/service';
import type { RoomClient } from './hosts';

/** Settles when the client has all that the lesson needs; fails with a sentence for the student. */
export async function fetchCourseware(
  { invokeMethod }: RoomClient,
  lessonQuery: URLSearchParams,
  onProgress: (percent: number) => void,
): Promise<void> {
  const packages = await request<object>(`room/courseware?lessonId=${lessonQuery.get('lessonId')}`);
  await new Promise<void>((resolve, reject) => {
    const onEvent = ({ event, parameters }: LectureDownloadEvent) => {
      if (event === 'finish') resolve();
      else if (event === 'downloadError' || event === 'unzipError') reject(new Error(parameters.errMsg));
      else onProgress(parameters.progress);
    };
    const download = lessonQuery.get('ai') ? invokeMethod.coursewareAI : invokeMethod.courseware;
    void download(packages, event => onEvent(event as LectureDownloadEvent));
  });
}
