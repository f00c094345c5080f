/** Tells the client on its way into a class which courseware the class will need. */
import { publishAiCourseware, publishLiveCourseware } from '../courseware/lesson-packages';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';
import { liveRoomIdOf } from '../week';

const preClass = {
  /** "silent": never answers. "refused": answers that there is nothing. */
  fault: undefined as 'silent' | 'refused' | undefined,
};

async function createAnswer(loadData: () => Promise<unknown>): Promise<ServiceAnswer> {
  if (preClass.fault === 'silent') return { hang: true };
  return {
    body: preClass.fault ? { errNo: 5, errMsg: 'no such lesson' } : { errNo: 0, data: await loadData() },
  };
}

const findRoomId = ({ query }: ServiceRequest) => liveRoomIdOf(query.get('lessonId') ?? '');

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
        createAnswer(async () => {
          const liveRoomId = findRoomId(request);
          const preloading = await publishLiveCourseware(request.origin, liveRoomId);
          return { init: { roomInfo: { liveRoomId } }, preloading };
        }),
    },
    {
      method: 'GET',
      path: '/classme/student/aiclassroom/videoInfo',
      answer: request =>
        createAnswer(async () => {
          const sourceList = await publishAiCourseware(request.origin);
          return { roomInfo: { liveRoomId: findRoomId(request) }, sourceList };
        }),
    },
  ],
};
