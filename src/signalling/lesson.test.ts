import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ClassPeer, type TeacherAction } from '../../service/class/class-peer';
import { Service } from '../../service/server';
import { MovingClock } from '../../test/support/moving-clock';
import { type RoomWindow, studentInClass } from '../../test/support/student-in-class';
import type { ClassSignal } from '../vocabulary';

const ROOM = 9001;
const LESSON = 8101;
const SECOND = 1000;

let clock: MovingClock;
let teacher: ClassPeer;
let service: Service;
let logFolder: string;

beforeEach(async () => {
  clock = new MovingClock();
  // The service's clock never jumps.
  const itsClock = {
    now: () => clock.trueTime,
    after: (ms: number, run: () => void) => clock.after(ms, run),
  };
  teacher = new ClassPeer(itsClock);
  service = await new Service([teacher]).start();
  logFolder = mkdtempSync(join(tmpdir(), 'lesson-'));
});

afterEach(async () => {
  vi.restoreAllMocks();
  await service.close();
  rmSync(logFolder, { recursive: true });
});

/** Lets sockets and requests on this machine do their work, which takes no time of the test's clock. */
async function settle(turns = 12): Promise<void> {
  for (let turn = 0; turn < turns; turn++) await new Promise(resolve => setImmediate(resolve));
}

async function student() {
  const lcsConfig = teacher.server.lcsConfig(ROOM, LESSON);
  const inClass = studentInClass({
    clock,
    logFolder,
    facts: { uid: 21, options: {}, classData: { liveRoomId: ROOM, lcsConfig } },
    async request(url, options) {
      const response = await fetch(url, options as RequestInit);
      clock.heardFromService();
      return response;
    },
  });
  const heard: Record<string, unknown[]> = { NORMAL: [], NOTE: [] };
  const listen = (signals: ClassSignal[], channel: string) =>
    void heard[channel]!.push(...signals.map(({ data }) => data?.n));
  await inClass.enter({ lessonId: LESSON, liveRoomId: ROOM, enableSocketChannel6: true });
  inClass.signals.on('SP_ON_MESSAGE', listen);
  return { ...inClass, heard };
}

/** One second of the class; the page tells where the teacher's video is. */
async function second(window: RoomWindow): Promise<void> {
  window.say('syncMediaTimeStamp', { timeStamp: clock.trueTime - 2000, createTime: clock.now() });
  clock.pass(SECOND);
  await settle();
}

/** What happens to a student's line; the number is for how many seconds. */
const MISFORTUNES: [TeacherAction, number][] = [
  [{ drop: true }, 1],
  [{ faults: { silent: true }, drop: true }, 20],
  [{ faults: { late: 1500 } }, 25],
  [{ faults: { twice: true } }, 25],
  [{ faults: { shuffled: true } }, 25],
  [{ faults: { half: true } }, 5],
  [{ faults: { unpushed: true } }, 25],
  [{ faults: { refused: true }, drop: true }, 12],
  [{ faults: { http: 'error' }, drop: true }, 12],
  [{ faults: { http: 'nonsense', late: 700, twice: true }, drop: true }, 12],
  [{ move: true }, 1],
  [{ trouble: true }, 1],
];

test('an hour with a break every minute: every signal once and in order, and nothing is left', async () => {
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {});
  const { heard, window, leave, ...inClass } = await student();
  const sent: Record<string, number[]> = { NORMAL: [], NOTE: [] };
  for (let moment = 0; moment < 3600; moment++) {
    const channel = moment % 3 === 0 ? 'NORMAL' : 'NOTE';
    const isTalking = moment < 3500;
    if (isTalking && moment % 7 !== 5) {
      teacher.act({ room: ROOM, channel, send: { sig_no: 5, data: { n: moment } } });
      sent[channel]!.push(moment);
    }
    const minute = Math.floor(moment / 60);
    const [misfortune, seconds] = MISFORTUNES[minute % MISFORTUNES.length]!;
    if (moment % 60 === 20 && isTalking) teacher.act(misfortune);
    if (moment % 60 === 20 + seconds) teacher.act({ faults: {} });
    if (moment % 300 === 50) clock.jump(minute % 2 ? 3_600_000 : -3_600_000);
    if (moment % 420 === 55) clock.sleep(40 * SECOND);
    await second(window);
  }
  expect(heard).toEqual(sent);

  leave();
  await settle(50);
  expect({ timers: clock.waiting, pages: window.listeners.size, students: teacher.server.students }).toEqual({
    timers: 0,
    pages: 0,
    students: 0,
  });
  expect(inClass.lcs.emit('LCS_ON_MESSAGE', [], {})).toBe(false);
  // The signature lets its bearer into the class.
  expect(logged.mock.calls.filter(line => JSON.stringify(line).includes('leave-'))).toEqual([]);
});
