import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { PATIENCE } from '../../driver/patience';
import type { TeacherAction } from '../../service/class/class-peer';
import { removeFolder } from '../../test/support/remove-folder';
import { ROOM_ID, settle, WholeClass } from '../../test/support/whole-class';
import { LogFiles, loggerSetup } from '../base/log/log-files';

let wholeClass: WholeClass;

beforeEach(async () => {
  wholeClass = await new WholeClass().start();
});
afterEach(() => wholeClass.close());

/** What happens to a student's line, and for how many seconds. */
const MISFORTUNES: [TeacherAction, number][] = [
  [{ drop: true }, 1],
  [{ faults: { ignoresRequests: true }, drop: true }, 20],
  [{ faults: { delayMs: 1500 } }, 25],
  [{ faults: { pullDelayMs: 2500, sendsTwice: true }, drop: true }, 25],
  [{ faults: { sendsTwice: true } }, 25],
  [{ faults: { reordersSignals: true } }, 25],
  [{ faults: { truncatesNextFrame: true } }, 5],
  [{ faults: { addsStrayEntries: true } }, 25],
  [{ faults: { withholdsPushes: true } }, 25],
  [{ faults: { refusesSignatures: true }, drop: true }, 12],
  [{ faults: { opensNoSocket: true }, drop: true }, 25],
  [{ faults: { http: 'error' }, drop: true }, 12],
  [{ faults: { http: 'nonsense', delayMs: 700, sendsTwice: true }, drop: true }, 12],
  [{ move: true }, 1],
  [{ trouble: true }, 1],
];

// Seconds on a quiet machine; real sockets take longer on a busy one, and minutes under Wine.
test('in an hour with a fault every minute all signals arrive once and in order, and no timer is left', {
  timeout: 120_000 * PATIENCE,
}, async () => {
  const readLog = logToFile();
  const { clock, teacher } = wholeClass;
  const student = await wholeClass.enterStudent();
  const sentNumbers: Record<string, number[]> = { NORMAL: [], NOTE: [], LOCAL: [] };
  for (let second = 0; second < 3600; second++) {
    const isTalking = second < 3500;
    if (isTalking && second % 7 !== 5) {
      const channel = second % 3 === 0 ? 'NORMAL' : 'NOTE';
      teacher.act({ room: ROOM_ID, channel, send: { sig_no: 5, data: { n: second } } });
      sentNumbers[channel]!.push(second);
    }
    const minute = Math.floor(second / 60);
    const [misfortune, seconds] = MISFORTUNES[minute % MISFORTUNES.length]!;
    if (second % 60 === 20 && isTalking) teacher.act(misfortune);
    if (second % 60 === 20 + seconds) teacher.act({ faults: {} });
    if (second % 300 === 50) clock.jump(minute % 2 ? 3_600_000 : -3_600_000);
    if (second % 420 === 55) clock.sleep(40_000);
    await wholeClass.passSeconds(1, student);
  }
  const heardNumbers = Object.entries(student.heard).map(([channel, signals]) => [
    channel,
    signals.map(({ data }) => data?.n),
  ]);
  expect(Object.fromEntries(heardNumbers)).toEqual(sentNumbers);

  student.leave();
  await settle(50);
  const remainingCounts = { timers: clock.waitingCount, pages: student.window.listeners.size };
  expect({ ...remainingCounts, students: teacher.server.studentCount }).toEqual({
    timers: 0,
    pages: 0,
    students: 0,
  });
  expect(student.lcs.emit('LCS_ON_MESSAGE', [], { channel: 'NORMAL' })).toBe(false);
  // The signature is a credential, so it must not be in the log.
  expect(readLog()).toContain('secsign=***');
  expect(readLog()).not.toContain('leave-');
});

/** Writes all log lines to files, as the client does. Returns a function that reads them. */
function logToFile(): () => string {
  const folder = mkdtempSync(join(tmpdir(), 'lesson-log-'));
  const { log, error, warn } = console;
  const [simple, fe, http] = ['simple', 'fe', 'http'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ];
  loggerSetup(
    new LogFiles({
      simplePath: simple,
      fePath: fe,
      httpPath: http,
      includesDetails: true,
      getUserId: () => 21,
    }),
  );
  onTestFinished(() => {
    Object.assign(console, { log, error, warn });
    removeFolder(folder);
  });
  return () =>
    readdirSync(folder)
      .map(name => readFileSync(join(folder, name), 'utf8'))
      .join('');
}
