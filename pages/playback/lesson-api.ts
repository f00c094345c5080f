/** Requests of the older pages to the service about a lesson. */
import { createApiRequest } from './service-request';

/** Every request has to end: until then the chat doesn't request the same minute of the lesson again. */
const ANSWER_LIMIT_MS = 10_000;

export const apiRequest = createApiRequest(
  {
    videoPlayTime: '/course/student/videoplayrecord',
    msgList: '/chat/ajax/videomessage',
    exerciseList: '/course/lesson/videomap',
    videoSignLesson: '/course/lesson/videosignlesson',
    deleteVideoSign: '/course/lesson/deletevideosign',
    addVideoSign: '/course/lesson/addvideosign',
    videoSignStatus: '/elearning/lesson/videosignstatus',
    restartList: '/course/api/getplaybackinfo',
    getCurrentTimestamp: '/elearning/ajax/getcurrenttimestamp',
    addcollect: '/elearning/student/addcollect',
  },
  ANSWER_LIMIT_MS,
);
