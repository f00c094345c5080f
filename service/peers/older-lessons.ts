/** Lessons of former years: their recordings, and the pages that show them with what the class wrote and was asked. */
import { PLACES } from '../../pages/places';
import { answerBuiltFile } from '../built-pages';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';
import { createToneFile } from '../wav';
import { findSignedInStudent } from './home';

/** `fault` is what is wrong with the answers about a lesson; its film plays all the same. */
export const olderLessons = {
  fault: undefined as 'silent' | 'refusing' | 'nonsense' | undefined,
  /** The teacher of an older class that is held today asks something as the student comes in. */
  isAsking: false,
  /** The messages of every chat, which are repeated in turn. */
  chatTexts: ['老师好！', '我知道，是一半', '我画好了', '选 A', '原来是这样'],
};

const FAULTY_ANSWERS: Record<NonNullable<typeof olderLessons.fault>, ServiceAnswer> = {
  silent: { hang: true },
  refusing: { body: { errNo: 7, errMsg: '没有权限', data: null } },
  nonsense: { body: { errNo: 0, data: { dataList: [{ time: 0, msgList: 'x' }], exerciseList: 'x' } } },
};

const OLDER_RECORDING_TYPE = 1;
const SECONDS_SINCE_LAST_SPRING = 270 * 24 * 60 * 60;

interface OlderLessonFacts {
  lessonId: string;
  title: string;
  /** The teacher has a separate place beside the courseware. */
  isThree: 0 | 1;
  /** Opens in a page of the service itself, where moments can be marked. */
  hasMarks?: true;
  /** Name and stage of each room in which it was recorded. */
  rooms?: [string, number][];
}
const LESSONS: OlderLessonFacts[] = [
  { lessonId: '7101', title: '折扣：50% 就是一半（讲解 & 练习）', isThree: 0 },
  { lessonId: '7102', title: '春天的诗', isThree: 1 },
  {
    lessonId: '7103',
    title: '数学复习课',
    isThree: 1,
    rooms: [
      ['林老师', 1],
      ['课前辅导', 2],
      ['课后辅导', 3],
    ],
  },
  { lessonId: '7104', title: '期末复习', isThree: 0, hasMarks: true },
];

const recordingUrlOf = (origin: string, id: string) => `${origin}/films/${id}.m3u8`;

function lessonsOf(uid: string, { origin }: ServiceRequest) {
  const startTime = Math.round(Date.now() / 1000) - SECONDS_SINCE_LAST_SPRING;
  return LESSONS.map(({ lessonId, title, isThree, hasMarks, rooms }) => ({
    id: lessonId,
    type: OLDER_RECORDING_TYPE,
    url: recordingUrlOf(origin, rooms ? `${lessonId}0` : lessonId),
    rust: 0,
    pagePath: hasMarks
      ? '/student/lesson/marked'
      : `/elearning/course/${isThree ? 'videoplayer_tss' : 'videoplayer'}`,
    notes: { url: `${origin}/films/${lessonId}-notes.txt`, name: `${title} 课堂笔记.txt` },
    extInfo: {
      uid,
      lessonId: Number(lessonId),
      courseId: 300,
      courseName: '去年春季班',
      courseSize: LESSONS.length,
      mainTeacherName: '林老师',
      subject: '综合',
      title,
      lessonName: title,
      startTime,
      videoTimeLength: 80,
      VideoSize: 1,
      isThree,
      ...(rooms && {
        files: rooms.map(([liveRoomName, liveStage], index) => {
          const liveRoomId = Number(`${lessonId}${index}`);
          const url = recordingUrlOf(origin, String(liveRoomId));
          return { liveRoomId, liveStage, liveRoomName, url, path: url };
        }),
      }),
    },
  }));
}
export type OlderLesson = ReturnType<typeof lessonsOf>[number];

const CLASSMATES = ['小雨', '晨曦', '阿杰'];
const SECONDS_BETWEEN_MESSAGES = 4;

function messagesOf(minute: number) {
  const videoTimes = Array.from(
    { length: 60 / SECONDS_BETWEEN_MESSAGES },
    (_, index) => minute * 60 + index * SECONDS_BETWEEN_MESSAGES,
  );
  return videoTimes.map((videoTime, index) => ({
    videoTime,
    uname: CLASSMATES[index % CLASSMATES.length],
    avatar: '',
    content: olderLessons.chatTexts[index % olderLessons.chatTexts.length],
    createTime: Math.round(Date.now() / 1000) - SECONDS_SINCE_LAST_SPRING + videoTime,
  }));
}

const EXERCISES = [
  { options: 'A,B,C,D', answer: 'C,A', courseCredit: 3, startTime: 22, endTime: 50, errorRed: 0, type: 1 },
  { options: 'A,B', answer: 'B', courseCredit: 2, startTime: 60, endTime: 70, errorRed: 1, type: 0 },
];

const QUESTION = {
  exerciseId: 88,
  answer: 'B',
  type: 0,
  options: ['A', 'B', 'C'],
  courseCredit: 2,
  examId: 9,
};
const COIN_SOUND = [
  { hertz: 988, seconds: 0.08 },
  { hertz: 1319, seconds: 0.3 },
];

/** A request that the older pages send before a download. */
const createDownloadRoute = (path: string, answer: (request: ServiceRequest) => unknown): Route => ({
  method: 'GET',
  path,
  answer: request => ({ body: { errNo: 0, data: answer(request) } }),
});
const MEGABYTE = 1024 * 1024;

function recordingsOf({ origin, query }: ServiceRequest) {
  const lessonId = query.get('lessonId')!;
  const { rooms = [['', 1]] } = LESSONS.find(lesson => lesson.lessonId === lessonId) ?? {};
  const recordings = rooms.map(([liveRoomName, liveStage], index) => {
    const liveRoomId = `${lessonId}${index}`;
    const lessonVideo = recordingUrlOf(origin, liveRoomId);
    return { lessonVideo, m3u8Byte: MEGABYTE, liveRoomId, liveStage, liveRoomName };
  });
  return recordings.length > 1 ? recordings : recordings[0];
}

const createFaultableRoute = (path: string, answer: (request: ServiceRequest) => unknown): Route => ({
  method: 'POST',
  path,
  answer: request =>
    olderLessons.fault ? FAULTY_ANSWERS[olderLessons.fault] : { body: { errNo: 0, data: answer(request) } },
});

export const peer: Peer = {
  name: 'older-lessons',
  routes: [
    {
      method: 'GET',
      path: '/student/api/older-lessons',
      answer(request) {
        const student = findSignedInStudent(request);
        if (!student) return { body: { errNo: 3, errMsg: '请先登录' } };
        return { body: { errNo: 0, data: lessonsOf(student.uid, request) } };
      },
    },
    {
      // The service has the same pages as the client.
      method: 'GET',
      path: /^\/elearning\/course\/(videoplayer|videoplayer_tss|assets\/.+)$/,
      answer: (_request, match) => {
        const pagePath = match![1]!;
        return answerBuiltFile(
          `../app/${PLACES['playback/lesson']}`,
          pagePath.includes('/') ? pagePath : `${pagePath}.html`,
        );
      },
    },
    {
      method: 'GET',
      path: '/student/api/class-question',
      answer: () => ({ body: { errNo: 0, data: olderLessons.isAsking ? QUESTION : undefined } }),
    },
    {
      method: 'GET',
      path: '/static/win-common/widget/components/credit-icon/resource/coin.mp3',
      answer: () => ({ headers: { 'content-type': 'audio/wav' }, body: createToneFile(COIN_SOUND) }),
    },
    createDownloadRoute('/elearning/lesson/videoaddr', recordingsOf),
    createDownloadRoute('/elearning/course/coursenamelist', () => ({ 300: '去年春季班' })),
    createDownloadRoute('/elearning/student/videoexpireinfo', () => ({ list: {} })),
    createFaultableRoute('/chat/ajax/videomessage', ({ query }) => {
      const minute = Math.floor(Number(query.get('playTime')) / 60);
      return { dataList: [{ time: minute * 60, msgList: messagesOf(minute) }] };
    }),
    createFaultableRoute('/course/lesson/videomap', () => ({ exerciseList: EXERCISES })),
    createFaultableRoute('/elearning/lesson/downloadfinish', () => ({})),
  ],
  control(change) {
    Object.assign(olderLessons, change);
  },
};
