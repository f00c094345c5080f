import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { clocks, peer } from '../../../service/peers/time';
import { Service } from '../../../service/server';
import { UpdateSystemTimeLog } from '../log/logger';
import { appState, STATE } from '../store/state-hub';
import { UpdateNtpDate } from './clock-check';
import { getNtpTime } from './ntp';
import { dateOf, ServerOffset } from './server-offset';

const TWO_HOURS_MS = 7_200_000;
const startTime = Date.UTC(2026, 2, 1);

beforeEach(() => {
  for (const level of ['info', 'error'] as const) {
    vi.spyOn(UpdateSystemTimeLog, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the server offset is updated once a minute at most, but at once when the local clock has jumped', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: startTime });
  const offsets: number[] = [];
  const serverOffset = new ServerOffset(diff => offsets.push(diff));
  const answerAt = (seconds: number, serverSeconds: number) => {
    vi.setSystemTime(startTime + seconds * 1000);
    serverOffset._syncServerTime(new Date(startTime + serverSeconds * 1000).toUTCString());
  };
  answerAt(0, 5);
  answerAt(30, 99);
  answerAt(61, 60);
  serverOffset._syncServerTime(undefined);
  serverOffset._syncServerTime('no date');
  answerAt(61 - 7200, 62);
  answerAt(63 + 7200, 63);
  expect(offsets).toEqual([5000, -1000, 7201_000, -7200_000]);
});

test.each([
  ['leaves the original date', startTime - 10_800_000],
  ['writes the current date', startTime],
])('an answer from a cache that %s tells the current time', (_, date) => {
  vi.useFakeTimers({ toFake: ['Date'], now: startTime });
  expect(dateOf({ date: new Date(date).toUTCString(), age: '10800' })).toBe(
    new Date(startTime).toUTCString(),
  );
});

interface SourceAnswers {
  /** What each site does: fail, or tell a date or none. */
  sites: ('fail' | string | undefined)[];
  ntp?: Date;
}

async function check({ sites, ntp }: SourceAnswers) {
  appState.reset([STATE.APP.NTP_DIFF_TIME, STATE.APP.DIFF_TIME_STATUS]);
  const sources = {
    fetchSiteDate: vi.fn(async (url: string) => {
      const answer = sites[Number(url)];
      if (answer === 'fail') throw new Error(`no ${url}`);
      return answer;
    }),
    fetchNtpTime: vi.fn(async () => {
      if (ntp) return ntp;
      throw new Error('no NTP');
    }),
    notify: vi.fn(),
  };
  await new UpdateNtpDate(['0', '1', '2'], sources)._getNetWorkTime('0');
  return {
    siteRequests: sources.fetchSiteDate.mock.calls.length,
    ntpRequests: sources.fetchNtpTime.mock.calls.length,
    notices: sources.notify.mock.calls.length,
    diff: appState.getState(STATE.APP.NTP_DIFF_TIME),
    status: appState.getState(STATE.APP.DIFF_TIME_STATUS),
  };
}

const dateAfter = (ms: number) => new Date(startTime + ms);

test.each<[string, SourceAnswers, Partial<Awaited<ReturnType<typeof check>>>]>([
  [
    'the first site sends the time, so no other is asked',
    { sites: [dateAfter(3000).toUTCString()] },
    { siteRequests: 1, ntpRequests: 0, diff: 3000 },
  ],
  [
    'the first site sends no valid date, so the difference is unknown',
    { sites: [undefined, 'x'] },
    { siteRequests: 1, ntpRequests: 0, diff: 0, status: 'unknown' },
  ],
  [
    'two sites fail, so the third one is asked',
    { sites: ['fail', 'fail', dateAfter(-1000).toUTCString()] },
    { siteRequests: 3, diff: -1000 },
  ],
  [
    'all sites fail, so a time server is asked',
    { sites: ['fail', 'fail', 'fail'], ntp: dateAfter(7) },
    { siteRequests: 3, ntpRequests: 1, diff: 7 },
  ],
  [
    'neither a site nor a time server answers, so the difference is unknown',
    { sites: ['fail', 'fail', 'fail'] },
    { ntpRequests: 1, diff: 0, status: 'unknown' },
  ],
  [
    'a difference of exactly two hours shows no notice',
    { sites: [dateAfter(TWO_HOURS_MS).toUTCString()] },
    { notices: 0, status: 'unknown' },
  ],
  [
    'a difference of more than two hours shows a notice',
    { sites: ['fail', 'fail', 'fail'], ntp: dateAfter(-TWO_HOURS_MS - 1) },
    { notices: 1, status: '1', diff: -TWO_HOURS_MS - 1 },
  ],
])('clock check: %s', async (_name, answers, expected) => {
  vi.useFakeTimers({ toFake: ['Date'], now: startTime });
  expect(await check(answers)).toMatchObject(expected);
});

let service: Service;
beforeAll(async () => {
  service = await new Service([peer]).start();
});
afterAll(() => service.close());

test('getNtpTime returns the time of a server that answers, and fails if none does in time', async () => {
  const server = new URL(service.origin).host;
  clocks.ahead = 3_600_000;
  const time = await getNtpTime([server, '127.0.0.1:1'], 6, 500);
  expect(Math.abs(time.getTime() - Date.now() - 3_600_000)).toBeLessThan(1000);
  clocks.ntpSilent = true;
  await expect(getNtpTime([server], 6, 50)).rejects.toThrow('no answer');
});
