import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MovingClock } from '../../test/support/moving-clock';
import { decompress } from '../base/files/archives';
import type { Fields } from '../base/tools/urls';
import { MarkLog } from './mark-log';
import { SocketMarkPoint } from './socket-mark-point';

/** The collector's numbers. */
const SOCKET_SUCCESS = 100;
const SOCKET_FAILED = 101;
const ENTER_ROOM = 102;
const BACKGROUND = 104;
const SLEEP_MODE = 105;
const IN_ROOM = 200;
const GET_SIGNAL = 300;
const GET_MESSAGE = 1300;

interface ArrivedLog {
  query: Fields;
  records: Record<string, unknown>[];
}

let folder: string;
let clock: MovingClock;
let arrivedLogs: ArrivedLog[];
let isCollectorThere: boolean;
let uploadCount: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quality-'));
  clock = new MovingClock();
  arrivedLogs = [];
  isCollectorThere = true;
  uploadCount = 0;
});
afterEach(() => rmSync(folder, { recursive: true }));

async function collectLog(query: Fields, archivePath: string): Promise<boolean> {
  uploadCount++;
  if (!isCollectorThere) return false;
  const unpackedPath = `${archivePath}-unpacked`;
  await decompress(archivePath, unpackedPath);
  const lines = readFileSync(join(unpackedPath, 'data.json'), 'utf8').trim().split('\n');
  arrivedLogs.push({
    query: { ...query, name: basename(archivePath) },
    records: lines.map(line => JSON.parse(line)),
  });
  return true;
}

/** A run of the client; another one finds what this one has left. */
function startClient() {
  const log = new MarkLog(folder, collectLog, () => clock.now());
  let sendMark: (mark: unknown) => void = () => {};
  const recorder = new SocketMarkPoint({
    clock,
    log,
    toClassTime: moment => moment,
    client: { os: 'win' },
    sendsLogs: true,
    onPageMark: listener => {
      sendMark = listener;
    },
  });
  return { log, recorder, sendPageMark: (point: string, data: object) => sendMark({ point, data }) };
}

const classParams = { uid: 21, liveRoomID: 30, streamID: 's', pathInfo: '/10/20' };
const allRecords = () => arrivedLogs.flatMap(({ records }) => records);
/** Waits for so many logs to arrive, because they are sent in the background. */
const waitForLogs = (count: number) => expect.poll(() => arrivedLogs.length).toBe(count);

test('the connection quality is recorded every second, and sent every two minutes and after the class', async () => {
  const { recorder, sendPageMark } = startClient();
  recorder.handleSignal([{ sig_no: 1, sig_id: 1 }], { channel: 'NOTE' });
  recorder.init('ALI');
  sendPageMark('initParams', classParams);
  sendPageMark('connect', { action: ENTER_ROOM });
  recorder.updateLCSStatus(true);
  const note = { sig_no: 36003, sig_id: 4 };
  recorder.handleSignal([note, note], { channel: 'NOTE' });
  recorder.handleSignal([{ sig_no: 5, msg_id: 'm' }, { sig_no: 5 }], { channel: 'NORMAL' });
  clock.pass(61 * 980);
  recorder.updateLCSStatus(false);
  clock.pass(121_000 - 61 * 980);
  await waitForLogs(1);
  expect(arrivedLogs[0]!.query).toMatchObject({
    uid: '21',
    liveRoomID: '30',
    nodesID: '10,20,30',
    file_lines: 5,
  });
  expect(arrivedLogs[0]!.query.name).toMatch(/^21-30-\d{4}-\d\d-\d\d-\d{6}\.zip$/);
  const { records } = arrivedLogs[0]!;
  expect(records.map(({ action }) => action)).toEqual([
    ENTER_ROOM,
    GET_SIGNAL,
    GET_MESSAGE,
    IN_ROOM,
    IN_ROOM,
  ]);
  expect(records[1]).toMatchObject({ os: 'win', uid: 21, signalID: 4, msgType: 7 });
  expect(records[1]).not.toHaveProperty('pathInfo');
  expect(records[3]).toMatchObject({ inClass: Array(60).fill(3), idctag: 'ALI' });

  sendPageMark('classOver', {});
  recorder.markConnect({ action: SOCKET_FAILED });
  recorder.markExitROOM();
  await waitForLogs(2);
  expect(allRecords().at(-1)).toMatchObject({ action: IN_ROOM, inClass: [1, 1, 1] });
  expect(clock.waitingCount).toBe(0);
  await expect.poll(() => readdirSync(folder)).toEqual([]);
});

// The first class only seems to be killed: its log stays open, and Windows removes no open file.
test.skipIf(process.platform === 'win32')(
  'the next class sends the logs that a killed client has left',
  async () => {
    const firstClient = startClient();
    firstClient.recorder.init();
    firstClient.recorder.markConnect({ action: SOCKET_SUCCESS });
    firstClient.sendPageMark('initParams', classParams);
    firstClient.recorder.markConnect({ action: BACKGROUND });
    // The client was killed while it wrote a line. An earlier run was killed when it had made a folder for its log, and
    // before it moved the log there.
    appendFileSync(join(folder, 'data.json'), '{"action":105,"ui');
    mkdirSync(join(folder, '1700000000000'));

    const secondClient = startClient();
    isCollectorThere = false;
    secondClient.recorder.init();
    secondClient.sendPageMark('initParams', { ...classParams, liveRoomID: 31 });
    secondClient.recorder.markConnect({ action: SLEEP_MODE });
    secondClient.recorder.markExitROOM();
    await secondClient.log.upload();
    // Both classes' logs stay until the collector answers. The empty folder is gone.
    expect(readdirSync(folder)).toHaveLength(2);
    // There were four uploads. Each tried the first log twice, and then gave up.
    expect(uploadCount).toBe(8);

    isCollectorThere = true;
    startClient().recorder.init();
    await waitForLogs(2);
    expect(allRecords().map(({ action, liveRoomID }) => [action, liveRoomID])).toEqual([
      [SOCKET_SUCCESS, undefined],
      [BACKGROUND, 30],
      [SLEEP_MODE, 31],
    ]);
    await expect.poll(() => readdirSync(folder)).toEqual([]);
  },
);

test('the log of the next class in the same run is sent with its own room id', async () => {
  const { recorder, sendPageMark } = startClient();
  for (const liveRoomID of [30, 31]) {
    recorder.init();
    recorder.markConnect({ action: SOCKET_SUCCESS });
    sendPageMark('initParams', { ...classParams, liveRoomID });
    recorder.markConnect({ action: BACKGROUND });
    recorder.markExitROOM();
  }
  await waitForLogs(2);
  expect(arrivedLogs.map(({ query }) => query.liveRoomID)).toEqual(['30', '31']);
});

test('a class works even if its quality log cannot be written', () => {
  rmSync(folder, { recursive: true });
  appendFileSync(folder, 'a file where the folder should be');
  const { recorder } = startClient();
  recorder.init();
  recorder.markConnect({ action: SOCKET_SUCCESS });
  recorder.markExitROOM();
});
