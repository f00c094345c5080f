/** The classroom: its pages, what they ask first, and what the class says to each other. */
import { PLACES } from '../../pages/places';
import { feedbackFor } from '../ai-feedback';
import { answerBuiltFile, createAssetsRoute } from '../built-pages';
import type { ClassRoom } from '../class/class-room';
import { lessons, SIGNAL } from '../class/lessons';
import { overlaySignals } from '../class/overlay-signals';
import { fenceQuestion } from '../courseware/lesson';
import { publishPageCourseware } from '../courseware/lesson-packages';
import { type ChatMessage, type LessonFacts, lessonFactsOf } from '../room-facts';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';
import { liveRoomIdOf } from '../week';
import { answerOf } from './answers';
import { classServer } from './class';
import { findSignedInStudent } from './home';
import { liveTeacherOf } from './live';

const MAX_LETTERS = 60;

/** What is wrong with the host of the room's pages. "shut": only the entrance can be loaded. */
export const roomPages = { fault: undefined as 'silent' | 'down' | 'shut' | 'cut' | 'late' | undefined };

const FAULTY_ANSWERS: Record<NonNullable<typeof roomPages.fault>, ServiceAnswer> = {
  silent: { hang: true },
  down: { status: 502, body: 'Bad Gateway' },
  shut: { status: 502, body: 'Bad Gateway' },
  late: {
    headers: { 'content-type': 'text/html; charset=utf-8' },
    body: `<!doctype html><body><script>setTimeout(() => { document.body.innerText = '教室' }, 8000)</script>`,
  },
  cut: { headers: { 'content-length': '9000' }, body: '<!doctype html><title>' },
};

const createPageRoute = (name: string, fileName = 'index.html'): Route => ({
  method: 'GET',
  path: `/student/mix-room-live/${name}`,
  answer() {
    const { fault } = roomPages;
    const isAvailable = !fault || (fault === 'shut' && name === 'enter');
    return isAvailable ? answerBuiltFile('room', fileName) : FAULTY_ANSWERS[fault];
  },
});

/** The overlays that ship with the client may be older than the room's page: it finds the newest of them here. */
const OVERLAY_FOLDER = `../app/${PLACES['overlays/live']}`;
const answerOverlayPage = () => answerBuiltFile(OVERLAY_FOLDER, 'common-ui.html');

const createRefusal = (errNo: number, errMsg: string): ServiceAnswer => ({ body: { errNo, errMsg } });
const createSuccess = (data?: unknown): ServiceAnswer => ({ body: { errNo: 0, data } });

/** Answers only signed-in students. `answer` gets the facts of the lesson that the request names. */
const inClass =
  (answer: (facts: LessonFacts, request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>) =>
  (request: ServiceRequest): ServiceAnswer | Promise<ServiceAnswer> => {
    const student = findSignedInStudent(request);
    if (!student) return createRefusal(3, '请先登录');
    const lessonId = request.query.get('lessonId') ?? request.json<{ lessonId?: string }>().lessonId ?? '';
    const facts = lessonFactsOf(lessonId, student);
    return facts ? answer(facts, request) : createRefusal(4, '没有找到这节课');
  };

/** The stars that a student has got in this class. After a return to the class no signal brings them again. */
const starsOf = ({ notes }: ClassRoom, studentUid: string): number =>
  notes
    .filter(({ sig_no }) => sig_no === SIGNAL.praise)
    .map(({ data }) => data as { uid?: string; stars?: number })
    .filter(({ uid = studentUid }) => uid === studentUid)
    .reduce((sum, { stars = 1 }) => sum + stars, 0);

function answerFacts(facts: LessonFacts): ServiceAnswer {
  const room = classServer.getRoom(facts.liveRoomId);
  if (facts.kind === 'live' && !room.isPlaying && room.notes.length === 0) room.play(lessons.perimeter!());
  const chat = room.messages
    .filter(({ sig_no }) => sig_no === SIGNAL.chat)
    .map(({ data, msg_id: id }) => ({ ...data, id }));
  const classmates = facts.classmates.map(classmate => ({
    ...classmate,
    stars: classmate.stars + starsOf(room, classmate.uid),
  }));
  const lcsConfig = classServer.createLcsConfig(facts.liveRoomId, facts.lessonId);
  return createSuccess({ ...facts, classmates, chat, lcsConfig, live: liveTeacherOf(room) });
}

const answerCourseware = async ({ kind, liveRoomId }: LessonFacts, { origin }: ServiceRequest) =>
  createSuccess(await publishPageCourseware(kind, origin, liveRoomId));

const answerFeedback = ({ classmates }: LessonFacts, { query }: ServiceRequest) =>
  createSuccess(feedbackFor(classmates[0]!.uid, Number(query.get('interactId'))));

/** A student says something, or raises a hand; the teacher sees the hand and answers. */
function takeMessage(
  { liveRoomId, classmates, teacher }: LessonFacts,
  request: ServiceRequest,
): ServiceAnswer {
  const { text, hand } = request.json<{ text?: string; hand?: boolean }>();
  const { uid, name } = classmates[0]!;
  const sendChat = (data: ChatMessage) =>
    classServer.getRoom(liveRoomId).send({ sig_no: SIGNAL.chat, data }, 'NORMAL');
  if (text) sendChat({ uid, name, text: String(text).slice(0, MAX_LETTERS) });
  if (hand) sendChat({ name: teacher, text: `我看到${name}举手了，请稍等` });
  return createSuccess();
}

/** The overlay that shows a student the result: right, wrong, or no answer at all. */
function answerResult({ classmates }: LessonFacts, { query }: ServiceRequest): ServiceAnswer {
  const solution = Number(query.get('solution'));
  const answer = answerOf(classmates[0]!.uid, Number(query.get('interactId')));
  if (!answer) return createSuccess(overlaySignals.没有作答);
  if (answer.value === solution) return createSuccess(overlaySignals.答对了);
  const { open, record } = overlaySignals.答错了;
  const [rightAnswer, selfAnswer] = [solution, Number(answer.value)].map(
    optionIndex => fenceQuestion.options[optionIndex],
  );
  return createSuccess({ open, record: { ...record, rightAnswer, selfAnswer } });
}

/** What students have photographed, the newest last. */
export const photos: string[] = [];

function takePhoto(_facts: LessonFacts, request: ServiceRequest): ServiceAnswer {
  const { picture } = request.json<{ picture?: string }>();
  if (!picture?.startsWith('data:image/jpeg;base64,')) return createRefusal(5, '这不是一张照片');
  photos.push(picture);
  const pid = `photo-${photos.length}.jpg`;
  return createSuccess({
    pid,
    width: 484,
    height: 272,
    url: `${request.origin}/student/mix-room-live/photos/${pid}`,
  });
}

/** The addresses by which testers enter a room. Each is new, so that no cache knows it. */
const testRoomRoute: Route = {
  method: 'GET',
  path: /^\/static\/hy\/(mix-room-live|ai-room)\/enter-[0-9a-f]{8}-hycache\.html$/,
  answer({ query }) {
    const enterQuery = new URLSearchParams(query);
    if (!enterQuery.get('liveRoomId'))
      enterQuery.set('liveRoomId', liveRoomIdOf(enterQuery.get('lessonId') ?? ''));
    return { status: 302, headers: { location: `/student/mix-room-live/enter?${enterQuery}` } };
  },
};

export const peer: Peer = {
  name: 'room',
  control(change) {
    Object.assign(roomPages, change);
  },
  routes: [
    ...['enter', 'room', 'older'].map(name => createPageRoute(name)),
    createPageRoute('film', 'film.html'),
    testRoomRoute,
    createAssetsRoute('room', '/student/mix-room-live'),
    { method: 'GET', path: '/common-ui.html', answer: answerOverlayPage },
    createAssetsRoute(OVERLAY_FOLDER, ''),
    { method: 'GET', path: '/student/api/room/facts', answer: inClass(answerFacts) },
    { method: 'GET', path: '/student/api/room/courseware', answer: inClass(answerCourseware) },
    { method: 'GET', path: '/student/api/room/result', answer: inClass(answerResult) },
    { method: 'POST', path: '/student/api/room/photo', answer: inClass(takePhoto) },
    { method: 'POST', path: '/student/api/room/tell', answer: inClass(takeMessage) },
    { method: 'GET', path: '/student/api/room/feedback', answer: inClass(answerFeedback) },
  ],
};
