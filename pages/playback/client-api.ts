/** Requests of the older pages to the service about downloads and updates. `lesson-api.ts` has those about a lesson. */
import { createApiRequest } from './service-request';

const ANSWER_LIMIT_MS = 5000;

export const clientApi = createApiRequest(
  {
    lessonVideoUrl: '/elearning/lesson/videoaddr',
    courseNames: '/elearning/course/coursenamelist',
    vodValidExpire: '/elearning/student/videoexpireinfo',
    updateUrl: '/nostrel/publish/checkappupdate',
    updateReport: '/nostrel/publish/updatereport',
  },
  ANSWER_LIMIT_MS,
);
