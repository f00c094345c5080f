import os from 'node:os';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TeacherAction } from '../../service/class/class-peer';
import type { Faults } from '../../service/class/faults';
import { signalNumber } from '../../service/courseware/catalogue';
import { LESSON, ROOM, type Student, settle, WholeClass } from '../../test/support/whole-class';
import { computerTime } from './clock';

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

const sendNumber = (n: number, channel: 'NORMAL' | 'NOTE' = 'NOTE') =>
  room.teacher.act({ room: ROOM, channel, send: { sig_no: 5, data: { n } } });
const receivedNumbers = (channel: 'NORMAL' | 'NOTE') => student!.heard[channel]!.map(({ data }) => data?.n);

test.each<[string, Partial<Faults>, number, string[], number]>([
  ['refuses them', { refused: true }, 20, ['ws', 'wss', 'wss', 'ws', 'wss', 'wss', 'ws'], 2],
  // Thousands of students may be waiting for it. So it gets 20 seconds, and then 30, and messages come over HTTP meanwhile.
  ['is slow to answer', { silent: true }, 65, ['ws', 'wss', 'wss', 'ws'], 4],
  ['opens them and sends nothing', { mute: true }, 65, ['ws', 'wss', 'wss', 'ws'], 4],
])('attempts use ws, wss and wss in turn if the server %s', async (_how, faults, time, turns, pulls) => {
  const logged = vi.spyOn(console, 'log');
  student = await room.student();
  room.teacher.act({ faults, drop: true });
  await room.seconds(time, student);
  const attempts = logged.mock.calls.flatMap(line => (line[2] === '创建连接: ' ? [String(line[3])] : []));
  expect(attempts.map(address => address.split(':')[0])).toEqual(turns);
  expect(room.requestedPaths.filter(path => path.endsWith('/message'))).toHaveLength(pulls);
});

test('a socket that a busy server opens after 12 seconds is kept, although the first answer takes 12 more', async () => {
  student = await room.student();
  const reconnected = vi.spyOn(student.services.counters, 'reConnect');
  room.teacher.act({ faults: { late: 12_000 }, drop: true });
  await room.seconds(40, student);
  expect([room.teacher.server.students, reconnected.mock.calls.length]).toEqual([1, 1]);
});

const noNetwork: Partial<Faults> = { http: 'error', late: 100, refused: true };

test.each<[string, Partial<Faults>, number]>([
  ['at once', {}, 0],
  ['although the network fails at first', noNetwork, 2],
  ['although there is no network for minutes', noNetwork, 150],
  ['although requests fail for a while', { http: 'error' }, 12],
  ['although requests are answered with HTML', { http: 'nonsense' }, 12],
  ['although requests are not answered', { http: 'silent' }, 6],
])('a late student gets what is open now, and then all later signals: %s', async (_how, faults, failing) => {
  const send = (sig_no: number, data: object = {}) =>
    room.teacher.act({ room: ROOM, send: { sig_no, data: { ...data } } });
  send(signalNumber('pages', 'Update'), { page: 1 });
  send(signalNumber('choice', 'Bootstrap'), { interactId: 1 });
  send(signalNumber('choice', 'Close'));
  send(signalNumber('pages', 'Update'), { page: 2 });
  send(signalNumber('drag', 'Bootstrap'), { interactId: 2 });
  // A classmate's signal that can't be read.
  const sig_uid = { toString: 1 } as never;
  room.teacher.act({ room: ROOM, send: { sig_no: signalNumber('drag', 'Normal'), sig_uid } });
  room.teacher.act({ faults });
  const entered = room.student();
  await settle();
  // The connection waits for a silent service no longer than this.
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
  sendNumber(1);
  await room.seconds(14, student);
  expect(student.heard.NOTE!.slice(2).map(({ sig_id }) => sig_id)).toEqual([7]);
});

test('a late student gets what is open now although the service refuses once after other failures', async () => {
  sendNumber(1);
  room.teacher.act({ room: ROOM, send: { sig_no: signalNumber('pages', 'Update'), data: { page: 2 } } });
  room.teacher.act({ faults: { http: 'error' } });
  student = await room.student();
  await room.seconds(5, student);
  room.teacher.act({ faults: { http: 'refusal' } });
  await room.seconds(1, student);
  room.teacher.act({ faults: {} });
  await room.seconds(5, student);
  expect(student.heard.NOTE!.map(({ data }) => data)).toEqual(['{"page":2}']);
});

test.each<[string, Partial<Faults>, number]>([
  ['at once for a student who is in time, although requests fail', { http: 'error' }, 1],
  ['soon for a late student, although the service refuses to tell what is open', { http: 'refusal' }, 2],
])('new notes arrive %s', async (_how, faults, first) => {
  if (first > 1) sendNumber(1);
  room.teacher.act({ faults });
  student = await room.student();
  await room.seconds(1, student);
  sendNumber(first);
  await room.seconds(5, student);
  expect(receivedNumbers('NOTE').at(-1)).toBe(first);
});

test('notes continue after the room page was reloaded and has started its class again', async () => {
  student = await room.student();
  sendNumber(1);
  await room.seconds(5, student);
  await student.startAgain();
  sendNumber(2);
  await room.seconds(14, student);
  expect(receivedNumbers('NOTE')).toEqual([1, 2]);
});

test.each<[string, Partial<Faults>]>([
  ['over a socket', {}],
  ['over HTTP, because no socket can be opened', { socketless: true }],
])('all 170 messages that were sent before the student came arrive together %s', async (_how, faults) => {
  for (let n = 0; n < 170; n++) sendNumber(n, 'NORMAL');
  room.teacher.act({ faults });
  student = await room.student();
  await room.until(() => receivedNumbers('NORMAL').length > 0, student);
  await settle(40);
  expect(receivedNumbers('NORMAL')).toEqual(Array.from({ length: 170 }, (_, n) => n));
});

test('missed messages arrive, even if the same ones come over HTTP while a new socket is asked for them', async () => {
  student = await room.student();
  room.teacher.act({ faults: { late: 12_000 }, drop: true });
  for (let n = 0; n < 170; n++) sendNumber(n, 'NORMAL');
  await room.seconds(10, student);
  room.teacher.act({ faults: { late: 300, overtaken: 1500 } });
  await room.until(() => room.teacher.server.students === 1, student);
  await vi.waitUntil(() => receivedNumbers('NORMAL').length > 0, 10_000);
  await room.seconds(2, student);
  sendNumber(170, 'NORMAL');
  await room.until(() => receivedNumbers('NORMAL').length === 171, student);
});

test('a note waits for a missing one before it, which is requested soon, and copies are dropped', async () => {
  student = await room.student();
  await room.seconds(5, student);
  room.teacher.act({ faults: { shuffled: true } });
  sendNumber(1);
  await settle();
  room.teacher.act({ faults: { twice: true } });
  // Without these members, only the note channel can recognise a copy.
  const bare = { sig_uid: '', trace_id: '', sig_v: 0 as const };
  room.teacher.act({ room: ROOM, send: { sig_no: 5, ...bare, data: { n: 2 } } });
  await room.seconds(4, student);
  expect(receivedNumbers('NOTE')).toEqual([1, 2]);
});

test('messages go on arriving after one whose handling has failed', async () => {
  student = await room.student();
  vi.spyOn(student.filter, '_LCSDataFilter').mockImplementationOnce(() => {
    throw new Error('not handled');
  });
  for (const n of [1, 2]) sendNumber(n, 'NORMAL');
  await room.seconds(3, student);
  expect(receivedNumbers('NORMAL')).toEqual([2]);
});

test('a note that the service has lost delays the following ones by a few seconds only', async () => {
  student = await room.student();
  room.teacher.act({ faults: { unpushed: true, unaware: true } });
  sendNumber(0);
  room.teacher.act({ faults: { unaware: true } });
  for (let n = 1; n < 8; n++) {
    sendNumber(n);
    await room.seconds(1, student);
  }
  expect(receivedNumbers('NOTE').slice(0, 3)).toEqual([1, 2, 3]);
});

test('silent connections are not checked if the service has turned that off', async () => {
  Object.assign(room.teacher.server.intervals, { checkInterval: 0, notePongTimeout: 0 });
  student = await room.student();
  const reconnected = vi.spyOn(student.services.counters, 'reConnect');
  await room.seconds(10, student);
  expect(reconnected).not.toHaveBeenCalled();
});

test('an interval of a month, by which the service turns a request off, does not end at once', async () => {
  const run = vi.fn();
  const cancel = computerTime.after(2 ** 31, run);
  await new Promise(resolve => setTimeout(resolve, 20));
  cancel();
  expect(run).not.toHaveBeenCalled();
});

test('a class continues at another data centre, even though that numbers its messages differently', async () => {
  student = await room.student();
  sendNumber(1, 'NORMAL');
  // The client asks regularly where the class is. Let the first answer come before the class moves.
  await room.seconds(35, student);
  room.teacher.act({ move: true });
  const { store } = student;
  await room.until(() => Object.keys(store.toJSON()).length === 2, student);
  sendNumber(2, 'NORMAL');
  await room.until(() => receivedNumbers('NORMAL').length > 1, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2]);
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
  const asked = room.requestedPaths.length;
  await room.seconds(20, student);
  expect([room.teacher.server.students, room.requestedPaths.length]).toEqual([0, asked]);
  expect(new Set(student.notices)).toEqual(new Set(['和教室的连接失效了，请离开教室再进来一次']));
  student.leave();
  expect(student.points).toEqual([expect.objectContaining({ disConSign: 1 })]);
});

test('the student is told that the signature has expired while there was no connection', async () => {
  room.teacher.server.signLifetime = 60_000;
  student = await room.student();
  room.teacher.act({ faults: { refused: true, http: 'silent' }, drop: true });
  await room.seconds(70, student);
  room.teacher.act({ faults: {} });
  await room.seconds(20, student);
  expect(student.notices.at(-1)).toBe('和教室的连接失效了，请离开教室再进来一次');
});

test("a host that tells another time doesn't end the connection", async () => {
  room.teacher.server.signLifetime = 60_000;
  student = await room.student();
  // The client follows the host that has answered last, and looks for a better time only once a minute.
  vi.spyOn(room.clock, 'serverNow').mockReturnValue(room.clock.trueTime + 3_600_000);
  await room.seconds(30, student);
  expect(room.teacher.server.students).toBe(1);
});

test.each<[string, TeacherAction]>([
  ['frozen', { freeze: true }],
  ['on a server in trouble', { trouble: true }],
])('a connection that is %s is replaced by a new one', async (_how, misfortune) => {
  student = await room.student();
  await room.until(() => room.teacher.server.students === 1, student);
  const opened = vi.spyOn(student.services.counters, 'conSuccess');
  room.teacher.act(misfortune);
  await room.until(() => opened.mock.calls.length > 0, student);
});

test.each<[string, Partial<Faults>]>([
  ['stays lost', { refused: true }],
  ['brings nothing', { mute: true }],
])('the student is told when the connection %s, and when it is back', async (_how, faults) => {
  student = await room.student();
  const { notices } = student;
  room.teacher.act({ drop: true });
  await room.seconds(20, student);
  expect(notices).toEqual([]);
  room.teacher.act({ faults: { ...faults, http: 'error' }, drop: true });
  await room.until(() => notices.length === 2, student);
  room.teacher.act({ faults: {} });
  await room.until(() => notices.length === 3, student);
  const lost = '和教室的连接断开了，正在重新连接…';
  expect(notices).toEqual([lost, lost, '和教室重新连上了']);
});

test('a connection is back, too, if its server answers pings only, and names no interval for them', async () => {
  const never = 86_400_000;
  const rhythm = {
    pingInterval: never,
    notePingInterval: never,
    checkInterval: never,
    notePongTimeout: never,
  };
  Object.assign(room.teacher.server.intervals, rhythm);
  student = await room.student();
  room.teacher.act({ faults: { overtaken: never, http: 'error' }, drop: true });
  await room.seconds(30, student);
  expect(student.notices).toEqual([]);
});

test('the student of a recorded lesson is not told of a lost connection', async () => {
  student = await room.student({ enableLocalSignalPlayer: true });
  room.teacher.act({ faults: { refused: true, http: 'error' }, drop: true });
  await room.seconds(40, student);
  expect(student.notices).toEqual([]);
});

test('after a change of the network the client reconnects at once, and no note is lost', async () => {
  student = await room.student();
  room.teacher.act({ freeze: true });
  sendNumber(1);
  vi.spyOn(os, 'networkInterfaces').mockReturnValue({});
  await room.seconds(5, student);
  expect(receivedNumbers('NOTE')).toEqual([1]);
});

test('messages pushed while older ones are being fetched arrive after them, even after another break', async () => {
  student = await room.student();
  room.teacher.act({ faults: { overtaken: 2500 }, drop: true });
  for (const n of [1, 2, 3]) sendNumber(n, 'NORMAL');
  const isBack = () => room.teacher.server.students === 1;
  await room.until(() => !isBack(), student);
  await room.until(isBack, student);
  sendNumber(4, 'NORMAL');
  await settle();
  room.teacher.act({ faults: {}, drop: true });
  await room.until(() => receivedNumbers('NORMAL').length > 0, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2, 3, 4]);
});

test('messages arrive even if the server pushes them but does not answer requests for older ones', async () => {
  const day = 86_400_000;
  room.teacher.act({ faults: { overtaken: day, http: 'error' } });
  sendNumber(0, 'NORMAL');
  student = await room.student();
  sendNumber(1, 'NORMAL');
  await room.until(() => receivedNumbers('NORMAL').length === 1, student);
  sendNumber(2, 'NORMAL');
  await settle();
  expect(receivedNumbers('NORMAL')).toEqual([1, 2]);
  // The messages that such a server has kept back are requested on the next connection.
  room.teacher.act({ faults: {}, drop: true });
  await room.until(() => receivedNumbers('NORMAL').length > 2, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2, 0]);
});

test.each<[string, Partial<Faults>]>([
  ['no socket can be opened', { socketless: true }],
  ['sockets open, but bring nothing', { mute: true }],
])('signals arrive over HTTP if %s, even with rare requests', async (_how, faults) => {
  room.teacher.server.intervals.scsNoteInterval = 5000;
  student = await room.student();
  room.teacher.act({ faults, drop: true });
  sendNumber(1);
  sendNumber(1, 'NORMAL');
  await room.until(() => receivedNumbers('NOTE').length > 0 && receivedNumbers('NORMAL').length > 0, student);
  expect(student.notices).toEqual([]);
});

test('a connection that is ended while it opens stays ended', async () => {
  room.teacher.act({ faults: { silent: true } });
  student = await room.student({ enableSocketChannel6: false });
  student.leave();
  await settle();
  expect(room.clock.waiting).toBe(0);
});

test('a class that never got a connection leaves no timer', async () => {
  student = await room.student({ isAI: true });
  student.mark('connect', { action: 102 });
  student.leave();
  expect(room.clock.waiting).toBe(0);
});

test('a message that arrives after the class has ended is dropped, and arrives when the student returns', async () => {
  student = await room.student();
  room.teacher.act({ faults: { socketless: true, late: 100 }, drop: true });
  sendNumber(1, 'NORMAL');
  await room.until(() => room.requestedPaths.some(path => path.endsWith('/message')), student);
  student.leave();
  const listener = vi.fn();
  student.lcs.on('LCS_ON_MESSAGE', listener);
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(listener).not.toHaveBeenCalled();
  room.teacher.act({ faults: {} });
  await student.enter({ lessonId: LESSON, liveRoomId: ROOM });
  await room.until(() => receivedNumbers('NORMAL').length > 0, student);
});

test('a clock that is set back stops neither the heartbeat nor the checks', async () => {
  student = await room.student();
  room.clock.jump(-3_600_000);
  room.teacher.act({ faults: { unpushed: true } });
  sendNumber(1);
  sendNumber(1, 'NORMAL');
  await room.seconds(14, student);
  expect([receivedNumbers('NOTE'), receivedNumbers('NORMAL')]).toEqual([[1], [1]]);
});

test('the figures of the connection are reported once when the class ends', async () => {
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
