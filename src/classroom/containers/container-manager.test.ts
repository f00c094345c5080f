import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakePage, resetFakeShell } from '../../../test/support/fake-shell';
import {
  CLOSE,
  createLessonSignal,
  createQuestionSignal,
  NORMAL,
  PlayedClass,
  RESET,
  START,
  sendAsTeacher,
  UPDATE,
} from '../../../test/support/played-class';
import { finishHook, type PlayedHost } from '../../../test/support/played-containers';
import { CloseType } from '../../vocabulary';

vi.mock('../../monitoring/reports/reports', () => ({
  signInstance: { signLogUpload: async () => {} },
  countDispatchLog: () => ({ start() {}, afterDispatch() {}, stop() {} }),
}));

let lesson: PlayedClass;
let host: PlayedHost;

beforeEach(() => {
  resetFakeShell();
  lesson = new PlayedClass();
  host = lesson.host;
});
afterEach(() => lesson.end());

const crash = (page: FakePage | undefined) => void page?.emit('process-gone', { reason: 'crashed' });
const calledHooks = () => host.received.map(line => line.replace(/\(.*/s, ''));

test('the course container opens with the class, and signals open, update and close a question', async () => {
  expect(await lesson.begin()).toEqual({ 81: true });
  sendAsTeacher(
    createQuestionSignal(START, { interactId: 5 }),
    createQuestionSignal(NORMAL),
    { sig_no: 99 },
    createQuestionSignal(CLOSE),
  );
  await vi.waitFor(() =>
    expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'receiveSignal', 'DESTROY']),
  );
  expect(host.scripts[1]).toContain('"interactId":5');
  expect(host.scripts[1]).toContain('"lessonId":7');
  expect(host.scripts[1]).toContain('"liveRoomId":8');
  expect([...host.views.keys()]).toEqual(['courseContainer']);
});

test('a question whose signal comes before its container is ready opens afterwards', async () => {
  const whenReady = lesson.begin();
  sendAsTeacher(createQuestionSignal(START, { interactId: 5 }));
  await whenReady;
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"interactId":5');
});

test('a question that the room closes before its container is ready does not open', async () => {
  const whenReady = lesson.begin();
  sendAsTeacher(createQuestionSignal(START));
  await lesson.close('CODE_114', CloseType.DESTROY);
  await whenReady;
  sendAsTeacher(createLessonSignal(UPDATE));
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'UPDATE']));
  expect([...host.views.keys()]).toEqual(['courseContainer']);
});

test('a signal whose package does not arrive is held back, and the next one is handled', async () => {
  await lesson.begin();
  lesson.handleTid.mockResolvedValueOnce(false);
  sendAsTeacher(createQuestionSignal(START, { tid: 5 }), createQuestionSignal(START, { tid: 6 }));
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"tid":6');
});

test.each([
  ['arrives', true],
  ['fails and arrives at the second attempt', false],
])('a question that was closed before its package %s does not open any more', async (_what, hasCome) => {
  await lesson.begin();
  let finishDownload = (_: boolean) => {};
  lesson.handleTid.mockReturnValueOnce(
    new Promise(resolve => {
      finishDownload = resolve;
    }),
  );
  sendAsTeacher(createQuestionSignal(START, { tid: 5 }));
  sendAsTeacher(createQuestionSignal(CLOSE));
  await vi.waitFor(() => expect(lesson.handleTid).toHaveBeenCalledTimes(2));
  finishDownload(hasCome);
  await new Promise(setImmediate);
  lesson.retryPackage(5);
  await new Promise(setImmediate);
  sendAsTeacher(createQuestionSignal(START, { tid: 6 }));
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  expect(host.scripts[1]).toContain('"tid":6');
});

test('a question opens when its package arrives at a later attempt, and not before', async () => {
  await lesson.begin();
  lesson.handleTid.mockResolvedValueOnce(false);
  sendAsTeacher(createQuestionSignal(START, { tid: 5 }));
  await vi.waitFor(() => expect(lesson.handleTid).toHaveBeenCalledOnce());
  await new Promise(setImmediate);
  lesson.reTryTid.mockResolvedValueOnce(false);
  lesson.retryPackage(5);
  await new Promise(resolve => setTimeout(resolve, 30));
  expect(calledHooks()).toEqual(['BOOTSTRAP']);
  lesson.retryPackage(5);
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
});

test('the room page is told whether the package of a question is coming, until the class ends', async () => {
  await lesson.begin();
  const { tellOfPackage, manager } = lesson;
  tellOfPackage('on its way');
  manager._stop();
  tellOfPackage('there');
  expect(lesson.dispatchToRenderer.mock.calls).toEqual([
    [{ event: 'SIGNAL_RESOURCE_INTERCEPT', data: 'on its way' }],
  ]);
});

test('a container that fails for good is reported to the room page', async () => {
  await lesson.begin();
  host.onHook = (page, hook) => (hook === 'UPDATE' ? crash(page) : finishHook(page, hook));
  sendAsTeacher(createQuestionSignal(START), createQuestionSignal(UPDATE));
  await vi.waitFor(() => expect(lesson.dispatchToRenderer).toHaveBeenCalled());
  expect(lesson.dispatchToRenderer.mock.calls[0]![0]).toMatchObject({
    event: 'CONTAINER_TIMEOUT',
    data: { name: 'CODE_114', task: 'UPDATE', timeout: false },
  });
});

test.each([
  ['reset a container', 'courseContainer', 0, '', ['BOOTSTRAP', 'RESET']],
  ['destroy a container', 'courseContainer', 1, '', ['BOOTSTRAP', 'DESTROY']],
  ['reset an unknown container', 'nobody', 0, '目标容器不存在', ['BOOTSTRAP']],
])('a page that asks to %s gets an answer', async (_what, name, type, errstr, expected) => {
  await lesson.begin();
  await lesson.close(name, type as CloseType);
  const answer = { cbKey: 3, type: 'close', errno: errstr ? 1 : 0, errstr, data: '' };
  expect(lesson.sendToPage).toHaveBeenCalledWith('ContainerManagerReturn', answer, { targetId: 8 });
  expect(calledHooks()).toEqual(expected);
});

test('a question is opened again when its page crashes, but only once', async () => {
  await lesson.begin();
  sendAsTeacher(createQuestionSignal(START, { interactId: 5 }));
  const openCount = () => host.scripts.filter(script => script.includes('"interactId":5')).length;
  const crashQuestion = () => crash(host.views.get('CODE_114'));
  await vi.waitFor(() => expect(openCount()).toBe(1));
  await new Promise(setImmediate);
  crashQuestion();
  await vi.waitFor(() => expect(openCount()).toBe(2));
  await new Promise(setImmediate);
  crashQuestion();
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(openCount()).toBe(2);
});

test('a question that comes back after a crash stays below the page that the teacher has turned to since', async () => {
  await lesson.begin();
  sendAsTeacher(createQuestionSignal(START), createLessonSignal(UPDATE), createLessonSignal(NORMAL));
  await vi.waitFor(() =>
    expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'UPDATE', 'receiveSignal']),
  );
  crash(host.views.get('CODE_114'));
  await vi.waitFor(() => expect(calledHooks()).toHaveLength(5));
  sendAsTeacher(createLessonSignal(RESET));
  await vi.waitFor(() => expect(calledHooks()).toHaveLength(6));
  const raisedNames = ['courseContainer', 'CODE_114', 'CODE_114', 'courseContainer', 'room'];
  expect(lesson.setTopBrowserView.mock.calls.flat()).toEqual(raisedNames);
});

test('a question that the room page has closed does not come back when its page dies', async () => {
  await lesson.begin();
  sendAsTeacher(createQuestionSignal(START));
  await vi.waitFor(() => expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']));
  await lesson.close('CODE_114', 0);
  crash(host.views.get('CODE_114'));
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP', 'RESET']);
});

test('in an AI class the player opens questions, and signals of the connection do not', async () => {
  const whenReady = lesson.begin({ isAI: true });
  const playing = lesson.manager._handleAIAction(createQuestionSignal(START, { interactId: 5 }));
  await whenReady;
  sendAsTeacher(createQuestionSignal(START, { interactId: 6 }));
  await playing;
  expect(calledHooks()).toEqual(['BOOTSTRAP', 'BOOTSTRAP']);
  expect(host.scripts[1]).toContain('"interactId":5');
});

test('after a class has ended signals are ignored, and requests of pages are still answered', async () => {
  await lesson.begin();
  lesson.manager._stop();
  sendAsTeacher(createQuestionSignal(START));
  await new Promise(resolve => setTimeout(resolve, 30));
  expect(calledHooks()).toEqual(['BOOTSTRAP']);
  await lesson.close('CODE_114', 1, 4);
  const answer = { cbKey: 4, type: 'close', errno: 1, errstr: '目标容器不存在', data: '' };
  expect(lesson.sendToPage).toHaveBeenCalledWith('ContainerManagerReturn', answer, { targetId: 8 });
});
