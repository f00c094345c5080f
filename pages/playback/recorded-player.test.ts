import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../test/support/page-globals';
import type { PlugInElement, PlugInOptions } from './plug-ins/plug-in';
import { PpapiRecordPlayer } from './recorded-player';

stubPage();
const heartbeat = await import('./send-play-time');

/** Noted stretches of watching, "from-to" in seconds. */
let watchedSpans: string[];
vi.mock('./client-log', () => ({
  writeClientLog: ({ data: { bt, et } }: { data: { bt: number; et: number } }) =>
    watchedSpans.push(`${bt / 1000}-${et / 1000}`),
}));

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  watchedSpans = [];
});
afterEach(() => {
  heartbeat.stop();
  vi.useRealTimers();
});

function createPlayerPage(type: 'default' | 'tss' = 'default') {
  const sentRequests: { method: string; parameters: Record<string, unknown> }[] = [];
  const reports: string[] = [];
  let handler: PlugInOptions['handler'];
  const player = new PpapiRecordPlayer({
    embed: options => {
      handler = options.handler;
      return { postMessage: (message: never) => void sentRequests.push(message) } as unknown as PlugInElement;
    },
    host: { invokeMethod: name => reports.push(name, ...watchedSpans) },
    heartbeat,
    screenConfig: { screenSwitch: type === 'tss' ? 1 : 0 },
  });
  const events = { networkError: () => reports.push('failure') };
  const sendEvent = (parameters: object, callback = 'callback') =>
    handler!({ data: JSON.stringify({ callback, parameters }) } as MessageEvent<string>);
  return {
    player,
    sentRequests,
    reports,
    sendEvent,
    create: () => player.createPlayer({ type, events }),
  };
}

test('nothing is sent before there is a player, and a seek to the first 14 seconds goes to second 15', () => {
  const { player, sentRequests, create } = createPlayerPage();
  expect([player.play(), player.seek(20), player.setPlaySpeed('1.5X')]).toEqual([false, false, false]);
  expect(create()).toBe(create());
  for (const second of [0, 14, 14.5, 15]) player.seek(second);
  player.setPlaySpeed('0.8X');
  expect(sentRequests.map(({ parameters }) => Object.values(parameters)[0])).toEqual([15, 15, 14.5, 15, 0.8]);
});

test('five seconds of buffering are reported as one failure, and a shorter wait is not reported', () => {
  const { reports, sendEvent, create } = createPlayerPage();
  create();
  const wait = () => sendEvent({ type: 'OnBuffering' });
  wait();
  vi.advanceTimersByTime(2000);
  wait();
  vi.advanceTimersByTime(3000);
  wait();
  vi.advanceTimersByTime(10_000);
  expect(reports).toEqual(['failure']);
  sendEvent({ type: 'OnPlayerStart' });
  wait();
  vi.advanceTimersByTime(4000);
  sendEvent({ type: 'OnPlayerStart' });
  vi.advanceTimersByTime(70_000);
  expect(reports).toEqual(['failure']);
});

test('a recording that does not open is reported even if the student seeks meanwhile, five seconds after that', () => {
  const { player, reports, sendEvent, create } = createPlayerPage();
  create();
  sendEvent({ type: 'OnBuffering' });
  vi.advanceTimersByTime(4000);
  player.seek(60);
  vi.advanceTimersByTime(4000);
  expect(reports).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(reports).toEqual(['failure']);
});

test.each([
  ['does not open', { code: 1 }, 'abnormalHandler'],
  ['breaks off', { type: 'OnError', code: 10_001 }, 'callback'],
])('a recording that %s while it buffers reports no network failure as well', (_how, failure, callback) => {
  const { reports, sendEvent, create } = createPlayerPage();
  create();
  sendEvent({ type: 'OnBuffering' });
  sendEvent(failure, callback);
  vi.advanceTimersByTime(10_000);
  expect(reports).toEqual([]);
});

const PAUSED = 'OnPlayerPause';
const RESUMED = 'OnPlayerResume';
const STARTED = 'OnPlayerStart';
const WAITING = 'OnBuffering';
const EXIT_SECOND = 170;
test.each<[string, [second: number, type: string][], string[]]>([
  ['every three minutes', [[400, PAUSED]], ['0-180', '0-360', '0-400']],
  [
    'before and after a jump',
    [
      [50, WAITING],
      [54, STARTED],
    ],
    ['0-54', '54-170'],
  ],
  [
    'without pauses',
    [
      [10, PAUSED],
      [100, RESUMED],
      [120, PAUSED],
    ],
    ['0-10', '100-120'],
  ],
  [
    'with at most a minute of a long stall',
    [
      [20, WAITING],
      [150, STARTED],
    ],
    ['0-80', '150-170'],
  ],
  ['only until a failure', [[30, 'OnError']], ['0-30']],
])('watched time is logged %s', (_what, events, spans) => {
  const { player, sendEvent, create } = createPlayerPage();
  create();
  sendEvent({ type: STARTED });
  for (const [second, type] of events) {
    vi.advanceTimersByTime(second * 1000 - Date.now());
    sendEvent({ type });
  }
  vi.advanceTimersByTime(Math.max(0, EXIT_SECOND * 1000 - Date.now()));
  player.exit();
  expect(watchedSpans).toEqual(spans);
});

test('only the page with a place for the teacher sends that place; VideoShowExit comes after the last log entry', () => {
  const startOptions = { url: '/a.m3u8', pos: 0, urlList: '[]' };
  const withoutTeacher = createPlayerPage();
  withoutTeacher.create();
  withoutTeacher.player.reStart(startOptions);
  expect(withoutTeacher.sentRequests.at(-1)!.parameters).not.toHaveProperty('stream_w');
  const withTeacher = createPlayerPage('tss');
  withTeacher.create();
  withTeacher.player.reStart(startOptions);
  expect(withTeacher.sentRequests.map(({ method }) => method)).toEqual([
    'set_mode',
    'set_mode',
    'start_player',
  ]);
  expect(withTeacher.sentRequests.at(-1)!.parameters).toMatchObject({
    stream_w: 960,
    head_x: 960,
    head_h: 240,
  });
  withTeacher.sendEvent({ type: STARTED });
  vi.advanceTimersByTime(5000);
  withTeacher.player.exit();
  expect(withTeacher.reports).toEqual(['VideoShowExit', '0-5']);
});
