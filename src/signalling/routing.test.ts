import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { signalNumberOf } from '../../service/courseware/catalogue';
import { LESSON_ID, ROOM_ID, type Student, settle, WholeClass } from '../../test/support/whole-class';
import { SignalManagerLog } from '../base/log/logger';

let wholeClass: WholeClass;
let student: Student;

beforeEach(async () => {
  wholeClass = await new WholeClass().start();
  student = await wholeClass.enterStudent();
});
afterEach(async () => {
  student.leave();
  await wholeClass.close();
});

const sendSignal = async (sig_no: number | string) => {
  wholeClass.teacher.act({ room: ROOM_ID, channel: 'NORMAL', send: { sig_no: sig_no as number } });
  await settle();
};
const takeReceivers = () => student.window.sentMessages.splice(0).map(({ target }) => target);
const view = (targetId: number) => ({ targetId, targetType: 'browserView' });

test('each signal is sent once to every page that has registered its number, until that unregisters', async () => {
  const { window } = student;
  for (const id of [1, 2, 2]) window.say('registerEvent', { cbKey: 5 }, id);
  window.say('registerEvent', { cbKey: 5 }, 9, 'browserWindow');
  wholeClass.teacher.act({ room: ROOM_ID, channel: 'NORMAL', send: { sig_no: 5, lesson_id: LESSON_ID + 1 } });
  await sendSignal('5');
  await sendSignal(6);
  expect(student.heard.NORMAL).toHaveLength(2);
  expect(window.sentMessages[0]).toMatchObject({
    event: 'signalCallEvent',
    data: { cbKey: 5, data: { sig_no: 5 } },
  });
  expect(takeReceivers()).toEqual([
    view(1),
    view(2),
    { window: true, targetId: 9, targetType: 'browserWindow' },
  ]);

  for (const id of [1, 2]) window.say('unregisterEvent', { cbKey: 5 }, id);
  for (const nonsense of [null, 'x', { cbKey: {} }, []]) window.say('registerEvent', nonsense);
  await sendSignal(5);
  expect(takeReceivers()).toEqual([view(2), { window: true, targetId: 9, targetType: 'browserWindow' }]);
});

test("notes wait until the teacher's video has reached them, and two of the same moment both arrive", async () => {
  const { window, heard } = student;
  const { trueTime: startTime } = wholeClass.clock;
  // Some services leave `sig_uid` empty.
  const noteAt = (time_produce: number, n: number) => ({ sig_no: 5, sig_uid: '', time_produce, data: { n } });
  const reportVideoTime = (timeStamp: number, createTime = wholeClass.clock.now()) =>
    window.say('syncMediaTimeStamp', { timeStamp, createTime });
  const receivedNotes = () => heard.NOTE!.map(({ data, smt }) => [data?.n, smt]);

  reportVideoTime(startTime);
  wholeClass.teacher.act({
    room: ROOM_ID,
    send: [noteAt(startTime - 50, 1), noteAt(startTime + 400, 2), noteAt(startTime + 700, 3)],
  });
  await settle();
  expect(receivedNotes()).toEqual([[1, 3]]);
  wholeClass.clock.pass(200);
  expect(receivedNotes()).toEqual([
    [1, 3],
    [2, 3],
  ]);

  wholeClass.teacher.act({ room: ROOM_ID, send: noteAt(startTime + 700, 4) });
  await settle();
  // Reports of two pages can overtake each other; one from long ago tells of a clock that was set back.
  reportVideoTime(startTime + 300);
  reportVideoTime(startTime, wholeClass.clock.now() - 100);
  wholeClass.clock.pass(200);
  expect(receivedNotes().map(([n]) => n)).toEqual([1, 2, 3, 4]);

  wholeClass.teacher.act({ room: ROOM_ID, send: noteAt(startTime + 9000, 5) });
  student.operatedIds.push('6');
  wholeClass.teacher.act({ room: ROOM_ID, send: noteAt(startTime, 6) });
  await settle();
  reportVideoTime(startTime + 8900, wholeClass.clock.now() - 3_600_000);
  wholeClass.clock.pass(200);
  expect(receivedNotes().map(([n]) => n)).toEqual([1, 2, 3, 4, 5]);
});

test('pages of a live class that ask for a recording are told that there is none', () => {
  const { window } = student;
  const answers: [string, unknown][] = [
    ['SignalPlayerGetData', []],
    ['SignalPlayerGetVideoThumbnail', {}],
  ];
  for (const [type, data] of answers) {
    window.say(type, {}, 7);
    expect(window.sentMessages.splice(0)).toEqual([
      { event: 'SignalPlayerReturnData', data: { type, data }, target: view(7) },
    ]);
  }
});

test('the next class starts without the signals and registrations of the last one', async () => {
  student.window.say('registerEvent', { cbKey: 5 }, 1);
  student.leave();
  await student.enter({ liveRoomId: ROOM_ID, lessonId: 8101, enableSocketChannel6: true });
  await settle();
  await sendSignal(5);
  expect([student.heard.NORMAL!.length, takeReceivers()]).toEqual([1, []]);
});

test('a student who comes back gets what is open each time', async () => {
  const sig_no = signalNumberOf('pages', 'Update');
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no, data: { page: 2 } } });
  await wholeClass.passSeconds(5, student);
  for (const visitCount of [2, 3]) {
    student.leave();
    await student.enter({ liveRoomId: ROOM_ID, lessonId: LESSON_ID, enableSocketChannel6: true });
    expect(student.heard.NOTE).toHaveLength(visitCount);
  }
});

test('a note that still waits for the one before it when the class ends leaves a line in the log', async () => {
  const log = vi.spyOn(SignalManagerLog, 'info');
  // The pull for the missing first note isn't answered in time.
  wholeClass.teacher.act({ faults: { withholdsPushes: true, pullDelayMs: 8000 } });
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: 5 } });
  wholeClass.teacher.act({ faults: { pullDelayMs: 8000 } });
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: 6 } });
  await settle();
  student.leave();
  expect(log.mock.calls.flat()).toEqual([
    expect.stringContaining('dropped by NoteChannel: the one before it never came, sig_no=6'),
  ]);
});

test('a note for a class whose course has none leaves a line in the log', async () => {
  student.leave();
  await student.enter({ liveRoomId: ROOM_ID, lessonId: LESSON_ID });
  await settle();
  const log = vi.spyOn(SignalManagerLog, 'info');
  wholeClass.teacher.act({ room: ROOM_ID, send: { sig_no: 5 } });
  await settle();
  expect(log.mock.calls.flat()).toContainEqual(
    expect.stringContaining('dropped by SignalPlayerManager: signo_lcs_channel is off, sig_no=5'),
  );
});
