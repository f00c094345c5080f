import os from 'node:os';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TeacherAction } from '../../service/class/class-peer';
import { DataCentre } from '../../service/class/data-centre';
import type { Faults } from '../../service/class/faults';
import { signalNumberOf } from '../../service/courseware/catalogue';
import { LESSON_ID, ROOM_ID, type Student, settle, WholeClass } from '../../test/support/whole-class';
import { computerTime } from './clock';

let wholeClass: WholeClass;
let student: Student | undefined;

beforeEach(async () => {
  wholeClass = await new WholeClass().start();
});
afterEach(async () => {
  student?.leave();
  vi.restoreAllMocks();
  await wholeClass.close();
});

const sendNumber = (n: number, channel: 'NORMAL' | 'NOTE' = 'NOTE') =>
  wholeClass.teacher.act({ room: ROOM_ID, channel, send: { sig_no: 5, data: { n } } });
const receivedNumbers = (channel: 'NORMAL' | 'NOTE') => student!.heard[channel]!.map(({ data }) => data?.n);

test.each<[string, Partial<Faults>, number, string[], number]>([
  ['refuses them', { refusesSignatures: true }, 20, ['ws', 'wss', 'wss', 'ws', 'wss', 'wss', 'ws'], 2],
  // Thousands of students may be waiting for it. So it gets 20 seconds, and then 30, and messages come over HTTP meanwhile.
  ['is slow to answer', { ignoresRequests: true }, 65, ['ws', 'wss', 'wss', 'ws'], 4],
  ['opens them and sends nothing', { losesFrames: true }, 65, ['ws', 'wss', 'wss', 'ws'], 4],
])(
  'attempts use ws, wss and wss in turn if the server %s',
  async (_how, faults, seconds, protocols, pullCount) => {
    const log = vi.spyOn(console, 'log');
    student = await wholeClass.enterStudent();
    wholeClass.teacher.act({ faults, drop: true });
    await wholeClass.passSeconds(seconds, student);
    const triedAddresses = log.mock.calls.flatMap(line =>
      line[2] === '创建连接: ' ? [String(line[3])] : [],
    );
    expect(triedAddresses.map(address => address.split(':')[0])).toEqual(protocols);
    expect(wholeClass.requestedPaths.filter(path => path.endsWith('/message'))).toHaveLength(pullCount);
  },
);

test('a socket that a busy server opens after 12 seconds is kept, although the first answer takes 12 more', async () => {
  student = await wholeClass.enterStudent();
  const reConnect = vi.spyOn(student.services.counters, 'reConnect');
  wholeClass.teacher.act({ faults: { delayMs: 12_000 }, drop: true });
  await wholeClass.passSeconds(40, student);
  expect([wholeClass.teacher.server.studentCount, reConnect.mock.calls.length]).toEqual([1, 1]);
});

const noNetwork: Partial<Faults> = { http: 'error', delayMs: 100, refusesSignatures: true };

test.each<[string, Partial<Faults>, number]>([
  ['at once', {}, 0],
  ['although the network fails at first', noNetwork, 2],
  ['although there is no network for minutes', noNetwork, 150],
  ['although requests fail for a while', { http: 'error' }, 12],
  ['although requests are answered with HTML', { http: 'nonsense' }, 12],
  ['although requests are not answered', { http: 'silent' }, 6],
])(
  'a late student gets what is open now, and then all later signals: %s',
  async (_how, faults, failingSeconds) => {
    const send = (sig_no: number, data: object = {}) =>
      wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no, data: { ...data } } });
    send(signalNumberOf('pages', 'Update'), { page: 1 });
    send(signalNumberOf('choice', 'Bootstrap'), { interactId: 1 });
    send(signalNumberOf('choice', 'Close'));
    send(signalNumberOf('pages', 'Update'), { page: 2 });
    send(signalNumberOf('drag', 'Bootstrap'), { interactId: 2 });
    // A classmate's signal that can't be read.
    const sig_uid = { toString: 1 } as never;
    wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: signalNumberOf('drag', 'Normal'), sig_uid } });
    wholeClass.teacher.act({ faults });
    const entering = wholeClass.enterStudent();
    await settle();
    // The connection waits for a silent service no longer than this.
    if (faults.http === 'silent') await wholeClass.passSeconds(3);
    student = await entering;
    await wholeClass.passSeconds(failingSeconds, student);
    wholeClass.teacher.act({ faults: {} });
    if (failingSeconds) await wholeClass.passSeconds(12, student);
    const restoredNotes = student.heard.NOTE!.map(({ sig_id, data }) => [sig_id, data]);
    expect(restoredNotes).toEqual([
      [4, '{"page":2}'],
      [5, '{"interactId":2}'],
    ]);
    wholeClass.teacher.act({ faults: { withholdsPushes: true } });
    sendNumber(1);
    await wholeClass.passSeconds(14, student);
    expect(student.heard.NOTE!.slice(2).map(({ sig_id }) => sig_id)).toEqual([7]);
  },
);

test('a question that the teacher starts again while a student enters stays open for that student', async () => {
  const send = (kind: 'Bootstrap' | 'Close') =>
    wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: signalNumberOf('choice', kind) } });
  send('Bootstrap');
  const { server } = wholeClass.teacher;
  const answer = server.answer.bind(server);
  vi.spyOn(server, 'answer').mockImplementation((centreIndex, name, request) => {
    if (name === 'signals') for (const kind of ['Close', 'Bootstrap'] as const) send(kind);
    return answer(centreIndex, name, request);
  });
  student = await wholeClass.enterStudent();
  await wholeClass.passSeconds(5, student);
  expect(student.heard.NOTE!.map(({ sig_id }) => sig_id)).toEqual([2, 3]);
});

test('a late student gets what is open now although the service refuses once after other failures', async () => {
  sendNumber(1);
  wholeClass.teacher.act({
    room: ROOM_ID,
    send: { sig_no: signalNumberOf('pages', 'Update'), data: { page: 2 } },
  });
  wholeClass.teacher.act({ faults: { http: 'error' } });
  student = await wholeClass.enterStudent();
  await wholeClass.passSeconds(5, student);
  wholeClass.teacher.act({ faults: { http: 'refusal' } });
  await wholeClass.passSeconds(1, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passSeconds(5, student);
  expect(student.heard.NOTE!.map(({ data }) => data)).toEqual(['{"page":2}']);
});

test.each<[string, Partial<Faults>, number]>([
  ['at once for a student who is in time, although requests fail', { http: 'error' }, 1],
  ['soon for a late student, although the service refuses to tell what is open', { http: 'refusal' }, 2],
])('new notes arrive %s', async (_how, faults, firstNumber) => {
  if (firstNumber > 1) sendNumber(1);
  wholeClass.teacher.act({ faults });
  student = await wholeClass.enterStudent();
  await wholeClass.passSeconds(1, student);
  sendNumber(firstNumber);
  await wholeClass.passSeconds(5, student);
  expect(receivedNumbers('NOTE').at(-1)).toBe(firstNumber);
});

test('notes continue after the room page was reloaded and has started its class again', async () => {
  student = await wholeClass.enterStudent();
  sendNumber(1);
  await wholeClass.passSeconds(5, student);
  await student.startAgain();
  sendNumber(2);
  await wholeClass.passSeconds(14, student);
  expect(receivedNumbers('NOTE')).toEqual([1, 2]);
});

test.each<[string, Partial<Faults>]>([
  ['over a socket', {}],
  ['over HTTP, because no socket can be opened', { opensNoSocket: true }],
])('all 170 messages that were sent before the student came arrive together %s', async (_how, faults) => {
  for (let n = 0; n < 170; n++) sendNumber(n, 'NORMAL');
  wholeClass.teacher.act({ faults });
  student = await wholeClass.enterStudent();
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length > 0, student);
  await settle(40);
  expect(receivedNumbers('NORMAL')).toEqual(Array.from({ length: 170 }, (_, n) => n));
});

test('missed messages arrive, even if the same ones come over HTTP while a new socket is asked for them', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { delayMs: 12_000 }, drop: true });
  for (let n = 0; n < 170; n++) sendNumber(n, 'NORMAL');
  await wholeClass.passSeconds(10, student);
  wholeClass.teacher.act({ faults: { delayMs: 300, pullDelayMs: 1500 } });
  await wholeClass.passUntil(() => wholeClass.teacher.server.studentCount === 1, student);
  await vi.waitUntil(() => receivedNumbers('NORMAL').length > 0, 10_000);
  await wholeClass.passSeconds(2, student);
  sendNumber(170, 'NORMAL');
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length === 171, student);
});

test('a note waits for a missing one before it, which is requested soon, and copies are dropped', async () => {
  student = await wholeClass.enterStudent();
  await wholeClass.passSeconds(5, student);
  wholeClass.teacher.act({ faults: { reordersSignals: true } });
  sendNumber(1);
  await settle();
  wholeClass.teacher.act({ faults: { sendsTwice: true } });
  // Without these members, only the note channel can recognise a copy.
  const bare = { sig_uid: '', trace_id: '', sig_v: 0 as const };
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: 5, ...bare, data: { n: 2 } } });
  await wholeClass.passSeconds(4, student);
  expect(receivedNumbers('NOTE')).toEqual([1, 2]);
});

test('messages go on arriving after one whose handling has failed', async () => {
  student = await wholeClass.enterStudent();
  vi.spyOn(student.filter, '_LCSDataFilter').mockImplementationOnce(() => {
    throw new Error('not handled');
  });
  for (const n of [1, 2]) sendNumber(n, 'NORMAL');
  await wholeClass.passSeconds(3, student);
  expect(receivedNumbers('NORMAL')).toEqual([2]);
});

test('a note that the service has lost delays the following ones by a few seconds only', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { withholdsPushes: true, hidesSignalsFromPulls: true } });
  sendNumber(0);
  wholeClass.teacher.act({ faults: { hidesSignalsFromPulls: true } });
  for (let n = 1; n < 8; n++) {
    sendNumber(n);
    await wholeClass.passSeconds(1, student);
  }
  expect(receivedNumbers('NOTE').slice(0, 3)).toEqual([1, 2, 3]);
});

test('a note goes on waiting for a missing one while the service refuses requests over HTTP', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { withholdsPushes: true } });
  sendNumber(1);
  wholeClass.teacher.act({ faults: { pullDelayMs: 2500 } });
  sendNumber(2);
  await settle();
  wholeClass.teacher.act({ faults: { opensNoSocket: true, http: 'refusal' }, drop: true });
  await wholeClass.passSeconds(10, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passUntil(() => receivedNumbers('NOTE').length === 2, student);
  expect(receivedNumbers('NOTE')).toEqual([1, 2]);
});

test('silent connections are not checked if the service has turned that off', async () => {
  Object.assign(wholeClass.teacher.server.intervals, { checkInterval: 0, notePongTimeout: 0 });
  student = await wholeClass.enterStudent();
  const reConnect = vi.spyOn(student.services.counters, 'reConnect');
  await wholeClass.passSeconds(10, student);
  expect(reConnect).not.toHaveBeenCalled();
});

test('an interval of a month, by which the service turns a request off, does not end at once', async () => {
  const run = vi.fn();
  const cancel = computerTime.after(2 ** 31, run);
  await new Promise(resolve => setTimeout(resolve, 20));
  cancel();
  expect(run).not.toHaveBeenCalled();
});

test('a class continues at another data centre, even though that numbers its messages differently', async () => {
  student = await wholeClass.enterStudent();
  sendNumber(1, 'NORMAL');
  // The client asks regularly where the class is. Let the first answer come before the class moves.
  await wholeClass.passSeconds(35, student);
  wholeClass.teacher.act({ move: true });
  const { store } = student;
  await wholeClass.passUntil(() => Object.keys(store.toJSON()).length === 2, student);
  sendNumber(2, 'NORMAL');
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length > 1, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2]);
  expect(wholeClass.teacher.server.state.centre).toBe('TX-south');
  const versionAt = (centre: string) => Number(store.get(`liveMsgWin_kelt_21${ROOM_ID}_${centre}`));
  expect(versionAt('TX-south') - versionAt('ALI-north')).toBe(5001);
});

test('a student follows the class to another data centre, and reconnects there, although the centres have no tags', async () => {
  const { get } = Object.getOwnPropertyDescriptor(DataCentre.prototype, 'addresses')!;
  vi.spyOn(DataCentre.prototype, 'addresses', 'get').mockImplementation(function (this: DataCentre) {
    return { ...get!.call(this), idcTag: '' };
  });
  student = await wholeClass.enterStudent();
  await wholeClass.passSeconds(35, student);
  const connect = vi.spyOn(student.services.counters, 'conSuccess');
  wholeClass.teacher.act({ move: true });
  await wholeClass.passUntil(() => connect.mock.calls.length === 1, student);
  wholeClass.teacher.act({ drop: true });
  await wholeClass.passUntil(() => connect.mock.calls.length === 2, student);
});

test('a signature that has expired ends the connection; a clock that was set forward does not', async () => {
  wholeClass.teacher.server.signLifetimeMs = 60_000;
  student = await wholeClass.enterStudent();
  wholeClass.clock.jump(3_600_000);
  wholeClass.teacher.act({ faults: { http: 'silent' } });
  await wholeClass.passSeconds(15, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passSeconds(15, student);
  expect(wholeClass.teacher.server.studentCount).toBe(1);

  await wholeClass.passSeconds(35, student);
  const requestCount = wholeClass.requestedPaths.length;
  await wholeClass.passSeconds(20, student);
  expect([wholeClass.teacher.server.studentCount, wholeClass.requestedPaths.length]).toEqual([
    0,
    requestCount,
  ]);
  expect(new Set(student.notices)).toEqual(new Set(['和教室的连接失效了，请离开教室再进来一次']));
  student.leave();
  expect(student.points).toEqual([expect.objectContaining({ disConSign: 1 })]);
});

test('the student is told that the signature has expired while there was no connection', async () => {
  wholeClass.teacher.server.signLifetimeMs = 60_000;
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { refusesSignatures: true, http: 'silent' }, drop: true });
  await wholeClass.passSeconds(70, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passSeconds(20, student);
  expect(student.notices.at(-1)).toBe('和教室的连接失效了，请离开教室再进来一次');
});

test("a host that tells another time doesn't end the connection", async () => {
  wholeClass.teacher.server.signLifetimeMs = 60_000;
  student = await wholeClass.enterStudent();
  // The client follows the host that has answered last, and looks for a better time only once a minute.
  vi.spyOn(wholeClass.clock, 'serverNow').mockReturnValue(wholeClass.clock.trueTime + 3_600_000);
  await wholeClass.passSeconds(30, student);
  expect(wholeClass.teacher.server.studentCount).toBe(1);
});

test.each<[string, TeacherAction]>([
  ['frozen', { freeze: true }],
  ['on a server in trouble', { trouble: true }],
])('a connection that is %s is replaced by a new one', async (_how, misfortune) => {
  student = await wholeClass.enterStudent();
  await wholeClass.passUntil(() => wholeClass.teacher.server.studentCount === 1, student);
  const conSuccess = vi.spyOn(student.services.counters, 'conSuccess');
  wholeClass.teacher.act(misfortune);
  await wholeClass.passUntil(() => conSuccess.mock.calls.length > 0, student);
});

test.each<[string, Partial<Faults>]>([
  ['stays lost', { refusesSignatures: true }],
  ['brings nothing', { losesFrames: true }],
])('the student is told when the connection %s, and when it is back', async (_how, faults) => {
  student = await wholeClass.enterStudent();
  const { notices } = student;
  wholeClass.teacher.act({ drop: true });
  await wholeClass.passSeconds(20, student);
  expect(notices).toEqual([]);
  wholeClass.teacher.act({ faults: { ...faults, http: 'error' }, drop: true });
  await wholeClass.passUntil(() => notices.length === 2, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passUntil(() => notices.length === 3, student);
  const lostNotice = '和教室的连接断开了，正在重新连接…';
  expect(notices).toEqual([lostNotice, lostNotice, '和教室重新连上了']);
});

test('a connection is back, too, if its server answers pings only, and names no interval for them', async () => {
  const neverMs = 86_400_000;
  const intervals = {
    pingInterval: neverMs,
    notePingInterval: neverMs,
    checkInterval: neverMs,
    notePongTimeout: neverMs,
  };
  Object.assign(wholeClass.teacher.server.intervals, intervals);
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { pullDelayMs: neverMs, http: 'error' }, drop: true });
  await wholeClass.passSeconds(30, student);
  expect(student.notices).toEqual([]);
});

test('the student of a recorded lesson is not told of a lost connection', async () => {
  student = await wholeClass.enterStudent({ enableLocalSignalPlayer: true });
  wholeClass.teacher.act({ faults: { refusesSignatures: true, http: 'error' }, drop: true });
  await wholeClass.passSeconds(40, student);
  expect(student.notices).toEqual([]);
});

test('after a change of the network the client reconnects at once, and no note is lost', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ freeze: true });
  sendNumber(1);
  vi.spyOn(os, 'networkInterfaces').mockReturnValue({});
  await wholeClass.passSeconds(5, student);
  expect(receivedNumbers('NOTE')).toEqual([1]);
});

test('notes also reach a computer that cannot list its network interfaces', async () => {
  vi.spyOn(os, 'networkInterfaces').mockImplementation(() => {
    throw new Error('uv_interface_addresses returned Unknown system error 2');
  });
  student = await wholeClass.enterStudent();
  sendNumber(1);
  await wholeClass.passSeconds(5, student);
  expect(receivedNumbers('NOTE')).toEqual([1]);
});

test('messages pushed while older ones are being fetched arrive after them, even after another break', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { pullDelayMs: 2500 }, drop: true });
  for (const n of [1, 2, 3]) sendNumber(n, 'NORMAL');
  const isBack = () => wholeClass.teacher.server.studentCount === 1;
  await wholeClass.passUntil(() => !isBack(), student);
  await wholeClass.passUntil(isBack, student);
  sendNumber(4, 'NORMAL');
  await settle();
  wholeClass.teacher.act({ faults: {}, drop: true });
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length > 0, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2, 3, 4]);
});

test('messages arrive even if the server pushes them but does not answer requests for older ones', async () => {
  const dayMs = 86_400_000;
  wholeClass.teacher.act({ faults: { pullDelayMs: dayMs, http: 'error' } });
  sendNumber(0, 'NORMAL');
  student = await wholeClass.enterStudent();
  sendNumber(1, 'NORMAL');
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length === 1, student);
  sendNumber(2, 'NORMAL');
  await settle();
  expect(receivedNumbers('NORMAL')).toEqual([1, 2]);
  // The messages that such a server has kept back are requested on the next connection.
  wholeClass.teacher.act({ faults: {}, drop: true });
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length > 2, student);
  expect(receivedNumbers('NORMAL')).toEqual([1, 2, 0]);
});

test.each<[string, Partial<Faults>]>([
  ['no socket can be opened', { opensNoSocket: true }],
  ['sockets open, but bring nothing', { losesFrames: true }],
])('signals arrive over HTTP if %s, even with rare requests', async (_how, faults) => {
  wholeClass.teacher.server.intervals.scsNoteInterval = 5000;
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults, drop: true });
  sendNumber(1);
  sendNumber(1, 'NORMAL');
  await wholeClass.passUntil(
    () => receivedNumbers('NOTE').length > 0 && receivedNumbers('NORMAL').length > 0,
    student,
  );
  expect(student.notices).toEqual([]);
});

test('a connection that is ended while it opens stays ended', async () => {
  wholeClass.teacher.act({ faults: { ignoresRequests: true } });
  student = await wholeClass.enterStudent({ enableSocketChannel6: false });
  student.leave();
  await settle();
  expect(wholeClass.clock.waitingCount).toBe(0);
});

test('a class that never got a connection leaves no timer', async () => {
  student = await wholeClass.enterStudent({ isAI: true });
  student.addMark('connect', { action: 102 });
  student.leave();
  expect(wholeClass.clock.waitingCount).toBe(0);
});

test('a message that arrives after the class has ended is dropped, and arrives when the student returns', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.teacher.act({ faults: { opensNoSocket: true, delayMs: 100 }, drop: true });
  sendNumber(1, 'NORMAL');
  await wholeClass.passUntil(
    () => wholeClass.requestedPaths.some(path => path.endsWith('/message')),
    student,
  );
  student.leave();
  const listener = vi.fn();
  student.lcs.on('LCS_ON_MESSAGE', listener);
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(listener).not.toHaveBeenCalled();
  wholeClass.teacher.act({ faults: {} });
  await student.enter({ lessonId: LESSON_ID, liveRoomId: ROOM_ID });
  await wholeClass.passUntil(() => receivedNumbers('NORMAL').length > 0, student);
});

test('a clock that is set back stops neither the heartbeat nor the checks', async () => {
  student = await wholeClass.enterStudent();
  wholeClass.clock.jump(-3_600_000);
  wholeClass.teacher.act({ faults: { withholdsPushes: true } });
  sendNumber(1);
  sendNumber(1, 'NORMAL');
  await wholeClass.passSeconds(14, student);
  expect([receivedNumbers('NOTE'), receivedNumbers('NORMAL')]).toEqual([[1], [1]]);
});

test('the figures of the connection are reported once when the class ends', async () => {
  wholeClass.teacher.act({ faults: { refusesSignatures: true } });
  student = await wholeClass.enterStudent();
  const { points, services } = student;
  const isConnected = () => wholeClass.teacher.server.studentCount === 1;
  const conError = vi.spyOn(services.counters, 'conError');
  await wholeClass.passUntil(() => conError.mock.calls.length > 0, student);
  wholeClass.teacher.act({ faults: {} });
  await wholeClass.passUntil(isConnected, student);
  wholeClass.teacher.act({ drop: true });
  await wholeClass.passUntil(() => !isConnected(), student);
  await wholeClass.passUntil(isConnected, student);
  await wholeClass.passSeconds(1, student);
  student.leave();
  student.leave();
  expect(points).toEqual([
    expect.objectContaining({ point: 'socket_track', uid: '21', sCount: 0, eCount: 1, reSCount: 2 }),
  ]);
});
