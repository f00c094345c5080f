/** What the older pages ask the service for beside the lesson itself: addresses and names for downloads, updates. */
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
