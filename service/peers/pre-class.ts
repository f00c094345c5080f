/** Tells the client on its way into a class which courseware the class will need. */
import { aiCourseware, liveCourseware } from '../courseware/lesson-packages';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';
import { liveRoomOf } from '../week';

const preClass = {
  /** "silent": never answers. "refused": answers that there is nothing. */
  fault: undefined as 'silent' | 'refused' | undefined,
};

async function answer(data: () => Promise<unknown>): Promise<ServiceAnswer> {
  if (preClass.fault === 'silent') return { hang: true };
  return { body: preClass.fault ? { errNo: 5, errMsg: 'no such lesson' } : { errNo: 0, data: await data() } };
}

const roomOf = ({ query }: ServiceRequest) => liveRoomOf(query.get('lessonId') ?? '');

export const peer: Peer = {
  name: 'pre-class',
  control(change) {
    Object.assign(preClass, change);
  },
  routes: [
    {
      method: 'GET',
      path: '/liveme/student/classroom/pre',
      answer: request =>
        answer(async () => {
          const liveRoomId = roomOf(request);
          const preloading = await liveCourseware(request.origin, liveRoomId);
          return { init: { roomInfo: { liveRoomId } }, preloading };
        }),
    },
    {
      method: 'GET',
      path: '/classme/student/aiclassroom/videoInfo',
      answer: request =>
        answer(async () => {
          const sourceList = await aiCourseware(request.origin);
          return { roomInfo: { liveRoomId: roomOf(request) }, sourceList };
        }),
    },
  ],
};
