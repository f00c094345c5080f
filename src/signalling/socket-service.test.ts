import os from 'node:os';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TeacherAction } from '../../service/class/class-peer';
import type { Faults } from '../../service/class/faults';
import { signalNumber } from '../../service/courseware/catalogue';
import { LESSON, ROOM, type Student, settle, WholeClass } from '../../test/support/whole-class';

let room: WholeClass;
let student: Student | undefined;

beforeEach(async () => {
  room = await new WholeClass().start();
});
afterEach(async () => {
  student?.leave();
  vi.restoreAllMocks();
  await room.close();
});

const say = (n: number, channel: 'NORMAL' | 'NOTE' = 'NOTE') =>
  room.teacher.act({ room: ROOM, channel, send: { sig_no: 5, data: { n } } });
const numbers = (channel: 'NORMAL' | 'NOTE') => student!.heard[channel]!.map(({ data }) => data?.n);

test('attempts go to the plain, the secure, the secure address; every third failure asks over HTTP', async () => {
  const logged = vi.spyOn(console, 'log');
  student = await room.student();
  room.teacher.act({ faults: { refused: true }, drop: true });
  await room.seconds(20, student);
  const attempts = logged.mock.calls.flatMap(line => (line[2] === '创建连接: ' ? [String(line[3])] : []));
  expect(attempts.map(address => address.split(':')[0])).toEqual([
    'ws',
    'wss',
    'wss',
    'ws',
    'wss',
    'wss',
    'ws',
  ]);
  expect(room.asked.filter(path => path.endsWith('/message'))).toHaveLength(2);
});

const noNetwork: Partial<Faults> = { http: 'error', late: 100, refused: true };

test.each<[string, Partial<Faults>, number]>([
  ['at once', {}, 0],
  ['although the network fails him at first', noNetwork, 2],
  ['although he has none for minutes', noNetwork, 150],
  ['although requests fail for a while', { http: 'error' }, 12],
  ['although requests are answered with nonsense', { http: 'nonsense' }, 12],
  ['although nobody answers requests', { http: 'silent' }, 6],
])('a student who comes late is shown what is open, then what follows: %s', async (_how, faults, failing) => {
  const send = (sig_no: number, data: object = {}) =>
    room.teacher.act({ room: ROOM, send: { sig_no, data: { ...data } } });
  send(signalNumber('pages', 'Update'), { page: 1 });
  send(signalNumber('choice', 'Bootstrap'), { interactId: 1 });
  send(signalNumber('choice', 'Close'));
  send(signalNumber('pages', 'Update'), { page: 2 });
  send(signalNumber('drag', 'Bootstrap'), { interactId: 2 });
  room.teacher.act({ faults });
  const entered = room.student();
  await settle();
  // Nobody waits for longer than this for a service that says nothing.
  if (faults.http === 'silent') await room.seconds(3);
  student = await entered;
  await room.seconds(failing, student);
  room.teacher.act({ faults: {} });
  if (failing) await room.seconds(12, student);
  const restored = student.heard.NOTE!.map(({ sig_id, data }) => [sig_id, data]);
  expect(restored).toEqual([
    [4, '{"page":2}'],
    [5, '{"interactId":2}'],
  ]);
  room.teacher.act({ faults: { unpushed: true } });
  say(1);
  await room.seconds(14, student);
  expect(student.heard.NOTE!.slice(2).map(({ sig_id }) => sig_id)).toEqual([6]);
});

test('notes go on when the page of the room has loaded anew and starts its class again', async () => {
  student = await room.student();
  say(1);
  await room.seconds(5, student);
  await student.startAgain();
  say(2);
  await room.seconds(14, student);
  expect(numbers('NOTE')).toEqual([1, 2]);
});

test('all that has been said before comes at once, however much', async () => {
  for (let n = 0; n < 170; n++) say(n, 'NORMAL');
  student = await room.student();
  await settle(40);
  expect(numbers('NORMAL')).toEqual(Array.from({ length: 170 }, (_, n) => n));
});

test('a numbered signal waits for the one before it, which is asked for soon; and a copy is no signal', async () => {
  student = await room.student();
  await room.seconds(5, student);
  room.teacher.act({ faults: { shuffled: true } });
  say(1);
  await settle();
  room.teacher.act({ faults: { twice: true } });
  // Without the marks by which copies are known everywhere else.
  const bare = { sig_uid: '', trace_id: '', sig_v: 0 as const };
  room.teacher.act({ room: ROOM, send: { sig_no: 5, ...bare, data: { n: 2 } } });
  await room.seconds(4, student);
  expect(numbers('NOTE')).toEqual([1, 2]);
});

test('a signal that the service no longer knows holds up the teacher for seconds only, however much he does', async () => {
  student = await room.student();
  room.teacher.act({ faults: { unpushed: true, unaware: true } });
  say(0);
  room.teacher.act({ faults: { unaware: true } });
  for (let n = 1; n < 8; n++) {
    say(n);
    await room.seconds(1, student);
  }
  expect(numbers('NOTE').slice(0, 3)).toEqual([1, 2, 3]);
});

test('a service that wants no checks of silent lines gets none', async () => {
  Object.assign(room.teacher.server.rhythm, { checkInterval: 0, notePongTimeout: 0 });
  student = await room.student();
  const reconnected = vi.spyOn(student.services.counters, 'reConnect');
  await room.seconds(10, student);
  expect(reconnected).not.toHaveBeenCalled();
});

test('the class goes on at the other data centre, which counts its messages from elsewhere', async () => {
  student = await room.student();
  say(1, 'NORMAL');
  // The first question where the class is has been answered: it is asked again and again.
  await room.seconds(35, student);
  room.teacher.act({ move: true });
  const { store } = student;
  await room.until(() => Object.keys(store.toJSON()).length === 2, student);
  say(2, 'NORMAL');
  await room.until(() => numbers('NORMAL').length > 1, student);
  expect(numbers('NORMAL')).toEqual([1, 2]);
  expect(room.teacher.server.state.centre).toBe('TX-south');
  const versionAt = (centre: string) => Number(store.get(`liveMsgWin_kelt_21${ROOM}_${centre}`));
  expect(versionAt('TX-south') - versionAt('ALI-north')).toBe(5001);
});

test('a signature that has expired ends the connection; a clock that was set forward does not', async () => {
  room.teacher.server.signLifetime = 60_000;
  student = await room.student();
  room.clock.jump(3_600_000);
  room.teacher.act({ faults: { http: 'silent' } });
  await room.seconds(15, student);
  room.teacher.act({ faults: {} });
  await room.seconds(15, student);
  expect(room.teacher.server.students).toBe(1);

  await room.seconds(35, student);
  const asked = room.asked.length;
  await room.seconds(20, student);
  expect([room.teacher.server.students, room.asked.length]).toEqual([0, asked]);
  expect(new Set(student.notices)).toEqual(new Set(['这次上课的连接已到期，请离开教室再进来一次']));
  student.leave();
  expect(student.points).toEqual([expect.objectContaining({ disConSign: 1 })]);
});

test.each<[string, TeacherAction]>([
  ['dead', { freeze: true }],
  ['on a server in trouble', { trouble: true }],
])('a line that is %s is left for a new one', async (_how, misfortune) => {
  student = await room.student();
  await room.until(() => room.teacher.server.students === 1, student);
  const opened = vi.spyOn(student.services.counters, 'conSuccess');
  room.teacher.act(misfortune);
  await room.until(() => opened.mock.calls.length > 0, student);
});

test('the student is told when his line stays away, and when it is back', async () => {
  student = await room.student();
  const { notices } = student;
  room.teacher.act({ drop: true });
  await room.seconds(20, student);
  expect(notices).toEqual([]);
  room.teacher.act({ faults: { refused: true, http: 'error' }, drop: true });
  await room.until(() => notices.length === 2, student);
  room.teacher.act({ faults: {} });
  await room.until(() => notices.length === 3, student);
  const lost = '和教室的连接断开了，正在重新连接…';
  expect(notices).toEqual([lost, lost, '和教室重新连上了']);
});

test('a recorded lesson goes on without its line, so nobody speaks of it', async () => {
  student = await room.student({ enableLocalSignalPlayer: true });
  room.teacher.act({ faults: { refused: true, http: 'error' }, drop: true });
  await room.seconds(40, student);
  expect(student.notices).toEqual([]);
});

test('in another network he has a new line at once, and has missed nothing', async () => {
  student = await room.student();
  room.teacher.act({ freeze: true });
  say(1);
  vi.spyOn(os, 'networkInterfaces').mockReturnValue({});
  await room.seconds(5, student);
  expect(numbers('NOTE')).toEqual([1]);
});

test('messages that are pushed while older ones are fetched come after them, whatever breaks meanwhile', async () => {
  student = await room.student();
  room.teacher.act({ faults: { overtaken: 2500 }, drop: true });
  for (const n of [1, 2, 3]) say(n, 'NORMAL');
  const isBack = () => room.teacher.server.students === 1;
  await room.until(() => !isBack(), student);
  await room.until(isBack, student);
  say(4, 'NORMAL');
  await settle();
  room.teacher.act({ faults: {}, drop: true });
  await room.until(() => numbers('NORMAL').length > 0, student);
  expect(numbers('NORMAL')).toEqual([1, 2, 3, 4]);
});

test('messages come also from a server that pushes and leaves pulls unanswered', async () => {
  const day = 86_400_000;
  room.teacher.act({ faults: { overtaken: day, http: 'error' } });
  say(0, 'NORMAL');
  student = await room.student();
  say(1, 'NORMAL');
  await room.until(() => numbers('NORMAL').length === 1, student);
  say(2, 'NORMAL');
  await settle();
  expect(numbers('NORMAL')).toEqual([1, 2]);
  // What such a server has kept back is asked for on the next line.
  room.teacher.act({ faults: {}, drop: true });
  await room.until(() => numbers('NORMAL').length > 2, student);
  expect(numbers('NORMAL')).toEqual([1, 2, 0]);
});

test('where no socket gets through, signals come over HTTP, however seldom it is asked', async () => {
  room.teacher.server.rhythm.scsNoteInterval = 5000;
  student = await room.student();
  room.teacher.act({ faults: { socketless: true }, drop: true });
  say(1);
  await room.until(() => numbers('NOTE').length > 0, student);
  expect(student.notices).toEqual([]);
});

test('a connection that is ended while it opens stays ended', async () => {
  room.teacher.act({ faults: { silent: true } });
  student = await room.student({ enableSocketChannel6: false });
  student.leave();
  await settle();
  expect(room.clock.waiting).toBe(0);
});

test('a class that got no connection leaves nothing behind either', async () => {
  student = await room.student({ isAI: true });
  student.mark('connect', { action: 102 });
  student.leave();
  expect(room.clock.waiting).toBe(0);
});

test('what was still on its way when a class ended reaches nobody then, and the student when he is back', async () => {
  student = await room.student();
  room.teacher.act({ faults: { socketless: true, late: 100 }, drop: true });
  say(1, 'NORMAL');
  await room.until(() => room.asked.some(path => path.endsWith('/message')), student);
  student.leave();
  const listener = vi.fn();
  student.lcs.on('LCS_ON_MESSAGE', listener);
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(listener).not.toHaveBeenCalled();
  room.teacher.act({ faults: {} });
  await student.enter({ lessonId: LESSON, liveRoomId: ROOM });
  await room.until(() => numbers('NORMAL').length > 0, student);
});

test('a clock that is set back stops neither the heartbeat nor the checks', async () => {
  student = await room.student();
  room.clock.jump(-3_600_000);
  room.teacher.act({ faults: { unpushed: true } });
  say(1);
  say(1, 'NORMAL');
  await room.seconds(14, student);
  expect([numbers('NOTE'), numbers('NORMAL')]).toEqual([[1], [1]]);
});

test('how the connection fared is reported when the class ends', async () => {
  room.teacher.act({ faults: { refused: true } });
  student = await room.student();
  const { points, services } = student;
  const connected = () => room.teacher.server.students === 1;
  const refused = vi.spyOn(services.counters, 'conError');
  await room.until(() => refused.mock.calls.length > 0, student);
  room.teacher.act({ faults: {} });
  await room.until(connected, student);
  room.teacher.act({ drop: true });
  await room.until(() => !connected(), student);
  await room.until(connected, student);
  await room.seconds(1, student);
  student.leave();
  student.leave();
  expect(points).toEqual([
    expect.objectContaining({ point: 'socket_track', uid: '21', sCount: 0, eCount: 1, reSCount: 2 }),
  ]);
});
