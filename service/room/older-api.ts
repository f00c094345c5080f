/** What the client's widgets need of an older class page: its requests to the service, and its global values. */
import {
  type AwaitedRequest,
  type CallbackRequest,
  type ClassAnswer,
  type ClassApi,
  classPage,
} from '../../pages/playback/class-page';
import type { RoomFacts } from '../room-facts';

async function post(url: string, data: object): Promise<ClassAnswer> {
  const body = JSON.stringify(data);
  return (await fetch(`/student/api/class-exam/${url}`, { method: 'POST', body })).json();
}

export const classApi = ((request: CallbackRequest | AwaitedRequest) =>
  'params' in request
    ? post(request.url, request.params).then(data => ({ data }))
    : post(request.url, request.data).then(request.success, request.error)) as ClassApi;

export function initClassPage({ lessonId, courseId, liveRoomId, classmates: [me] }: RoomFacts): void {
  Object.assign(classPage, {
    lessonId,
    courseId,
    classId: liveRoomId,
    myUid: me?.uid,
    timeOffset: 0,
    checkSingleLogin: (onAllowed: () => void) => onAllowed(),
    LESSON_STATUS_DATA: { examInfo: { status: 0, userStatus: 2, startTime: 0, isShow: false } },
  });
}
