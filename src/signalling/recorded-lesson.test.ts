import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Student, WholeClass } from '../../test/support/whole-class';
import { SignalStore } from './recorded-signals';

let folder: string;
let wholeClass: WholeClass;
let student: Student | undefined;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'recorded-'));
  wholeClass = await new WholeClass().start();
});
afterEach(async () => {
  student?.leave();
  student = undefined;
  await wholeClass.close();
  rmSync(folder, { recursive: true });
});

const signal = (n: number, interactId = n) => ({ sig_no: 5, sig_uid: `s${n}`, data: { n, interactId } });

function writeRecording(...lines: (object | string)[]): string {
  const path = join(folder, 'merge_signal.txt');
  writeFileSync(
    path,
    lines.map(line => (typeof line === 'string' ? line : JSON.stringify(line))).join('\r\n'),
  );
  return path;
}

const recordedLine = (n: number) => ({ time_produce: n * 100, signal_type: 0, signal_data: signal(n) });
/** The answer to a page that asks for all signals can't be written with it. */
const DEEP_JSON = `{"time_produce":150,"signal_data":${'{"a":'.repeat(9999)}0${'}'.repeat(10_000)}`;
const lineWithList = { time_produce: 300, signal_type: 1, signal_list: [signal(3), signal(4)] };
const lineOfVersion1 = (n: number) => `${n * 100} ${JSON.stringify(signal(n))}`;

test.each([
  ['1 without a header is read', [lineOfVersion1(1), lineOfVersion1(2)], [1, 2]],
  ['1 with a header is read', [{ version: 1 }, lineOfVersion1(1), lineOfVersion1(2)], [1, 2]],
  ['2 is read', [{ version: 2 }, recordedLine(1), recordedLine(2)], [1, 2]],
  ['3 is read', [{ version: 3 }, recordedLine(1), recordedLine(2)], [1, 2]],
  [
    '4 is read without its lists, which are for AI classes',
    [{ version: 4 }, lineWithList, recordedLine(1)],
    [1],
  ],
  [
    '4 is read except for a truncated line',
    [{ version: 4 }, recordedLine(1), '{"time_pro', recordedLine(2)],
    [1, 2],
  ],
  [
    '4 is read except for what nests too deep',
    [{ version: 4 }, recordedLine(1), DEEP_JSON, recordedLine(2)],
    [1, 2],
  ],
  ['5, which is unknown, gives no signals', [{ version: 5 }, recordedLine(1)], []],
])('a recording of version %s', (_version, lines, expected) => {
  const store = new SignalStore(writeRecording(...lines));
  expect(store.getAllSignals().map(({ data }) => data.data?.n)).toEqual(expected);
});

test('recorded signals can be found by the id of their interaction', () => {
  const lines = [recordedLine(1), { ...lineWithList, signal_data: signal(8) }, recordedLine(2)];
  const store = new SignalStore(writeRecording({ version: 4 }, ...lines), 'interactID');
  expect([1, '4', 9].map(id => store.getSignalByInteractID(id)?.data?.n)).toEqual([1, 4, undefined]);
  expect(store.getAllOriginSignals()).toEqual([signal(1), signal(3), signal(4), signal(2)]);
});

test('a recorded lesson plays its signals along with the video, except those that its course excludes', async () => {
  writeRecording({ version: 4 }, ...[1, 2, 3, 4, 5, 6].map(recordedLine), {
    time_produce: 450,
    signal_data: { sig_no: 77 },
  });
  mkdirSync(join(folder, 'pictures'));
  const map = { cdnDomain: 'https://pictures.test', prefix: '/a/', count: 3 };
  writeFileSync(join(folder, 'pictures/playback_thumbnail_map.json'), JSON.stringify(map));
  student = await wholeClass.enterStudent({
    enableSocketChannel6: false,
    enableLocalSignalPlayer: true,
    sourceConfig: { 10: { path: folder }, 16: { path: join(folder, 'pictures') } },
    courseConfig: { signo_filter_blacklist: { '77': {} } },
  });
  const { window, heard } = student;
  window.say('registerEvent', { cbKey: 5 }, 3);
  const moves: [string, number | null, number[]][] = [
    ['SignalPlayerUpdate', 200, [1]],
    ['SignalPlayerUpdate', 350, [2, 3]],
    ['SignalPlayerSeek', 500, []],
    ['SignalPlayerUpdate', null, []],
    ['SignalPlayerUpdate', 600, [5]],
    ['SignalPlayerUpdate', 100, []],
    ['SignalPlayerUpdate', 500, [1, 2, 3, 4]],
  ];
  for (const [event, position, expected] of moves) {
    heard.LOCAL!.length = 0;
    window.say(event, position);
    expect(heard.LOCAL!.map(({ data }) => data?.n)).toEqual(expected);
  }
  expect(window.sentMessages.map(({ event }) => event)).toEqual(Array(8).fill('signalCallEvent'));

  window.sentMessages.length = 0;
  window.say('SignalPlayerGetData', {}, 12);
  window.say('SignalPlayerGetVideoThumbnail', {}, 12);
  const target = { targetId: 12, targetType: 'browserView' };
  const allSignals = [1, 2, 3, 4, 5, 6].map(n => ({ startTime: n * 100, data: signal(n) }));
  expect(window.sentMessages).toEqual([
    { event: 'SignalPlayerReturnData', data: { type: 'SignalPlayerGetData', data: allSignals }, target },
    {
      event: 'SignalPlayerReturnData',
      data: {
        type: 'SignalPlayerGetVideoThumbnail',
        data: { ...map, prefix: 'https://pictures.test/a/' },
      },
      target,
    },
  ]);
});
