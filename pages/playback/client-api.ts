/**
 * Requests of the older pages to the service about the student, courses, downloads and updates. `lesson-api.ts` has those
 * about a lesson.
 */
import { createApiRequest } from './service-request';

const ANSWER_LIMIT_MS = 5000;

export const clientApi = createApiRequest(
  {
    taskList: '/elearning/student/studenttasklist',
    updateUrl: '/nostrel/publish/checkappupdate',
    pv: '/elearning/ajax/dailylog',
    audioUrl: '/elearning/ajax/rtmppulladdr',
    updateReport: '/nostrel/publish/updatereport',
    courseList: '/elearning/student/courselist',
    courseChapter: '/elearning/student/webcoursedetail',
    rankList: '/elearning/score/ranklist',
    videoPlayTime: '/course/student/videoplayrecord',
    renewvideo: '/elearning/student/renewvideo',
    vodValidExpire: '/elearning/student/videoexpireinfo',
    courseNames: '/elearning/course/coursenamelist',
    feedback: '/elearning/student/feedback',
    uploader: '/elearning/student/upload',
    feedbackpage: '/elearning/student/feedbackpage',
    lessonVideoUrl: '/elearning/lesson/videoaddr',
    downloadFinish: '/elearning/lesson/downloadfinish',
    videoSignLesson: '/course/lesson/videosignlesson',
    deleteVideoSign: '/course/lesson/deletevideosign',
    webmycourselist: '/elearning/main/webmycourselist',
    monthList: '/elearning/student/webstudentindex',
    webweekcalendar: '/elearning/main/webweekcalendar',
    updateCoin: '/elearning/main/realinfo',
    relogin: '/session/submit/relogin',
    getTimeStamp: '/elearning/ajax/getcurrenttimestamp',
    submitQestion: '/elearning/main/questionnaire',
  },
  ANSWER_LIMIT_MS,
);
