/** Moments of older lessons that students have marked, with their pictures. */
import type { VideoMark } from '../../pages/playback/marks/video-marks';
import { answerBuiltFile, createAssetsRoute } from '../built-pages';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';

const MAX_MARKS = 20;

export const marks = {
  list: [] as VideoMark[],
  fault: undefined as 'silent' | 'refusing' | 'nonsense' | undefined,
};
const pictures: Buffer[] = [];

const FAULTY_ANSWERS: Record<NonNullable<typeof marks.fault>, ServiceAnswer> = {
  silent: { hang: true },
  refusing: { body: { errNo: 7, errMsg: '没有权限', data: null } },
  nonsense: { body: { errNo: 0, data: 'x' } },
};

const createMarkRoute = (path: string, answer: (query: URLSearchParams) => unknown): Route => ({
  method: 'POST',
  path,
  answer: ({ query }) =>
    marks.fault ? FAULTY_ANSWERS[marks.fault] : { body: { errNo: 0, data: answer(query) } },
});

/** Keeps a picture, and answers with its address and the other fields that were sent. */
async function storePicture(request: ServiceRequest): Promise<ServiceAnswer> {
  const { image, ...fields } = await request.form();
  pictures.push(image as Buffer);
  const url = `${request.origin}/student/marks/${pictures.length - 1}.jpg`;
  return {
    body: { errNo: 0, errMsg: 'success', data: { ...fields, image: `${image!.length} bytes`, url } },
  };
}

export const peer: Peer = {
  name: 'marks',
  routes: [
    {
      method: 'GET',
      path: '/student/lesson/marked',
      answer: () => answerBuiltFile('marked-lesson', 'index.html'),
    },
    createAssetsRoute('marked-lesson', '/student/lesson'),
    { method: 'POST', path: '/elearning/student/upload', answer: storePicture },
    {
      method: 'GET',
      path: /^\/student\/marks\/(\d+)\.jpg$/,
      answer: (_request, match) => ({
        headers: { 'content-type': 'image/jpeg' },
        body: pictures[Number(match![1])],
      }),
    },
    createMarkRoute('/elearning/lesson/videosignstatus', () => ({
      isSignCountLimited: marks.list.length >= MAX_MARKS,
    })),
    createMarkRoute('/course/lesson/videosignlesson', () => ({ signlist: marks.list })),
    createMarkRoute('/course/lesson/addvideosign', query => {
      marks.list.push(...JSON.parse(query.get('videoSign')!));
      return { isFirstAdd: marks.list.length === 1 };
    }),
    createMarkRoute('/course/lesson/deletevideosign', query => {
      const removedTimes: number[] = JSON.parse(query.get('deleteSign')!);
      marks.list = marks.list.filter(({ signtime }) => !removedTimes.includes(signtime));
    }),
  ],
  control(change) {
    Object.assign(marks, change);
  },
};
