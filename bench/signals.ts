/** What the class connection costs: from the server's frame to whoever listens in the client. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { WebSocket } from 'ws';
import { LogFiles, loggerSetup } from '../src/base/log/log-files';
import { computerTime } from '../src/signalling/clock';
import type { RoomConnection } from '../src/signalling/protocol';
import type { ClassSignal } from '../src/vocabulary';
import { studentInClass } from '../test/support/student-in-class';
import { moment } from './class-teacher';

/** Milliseconds; signals; megabytes; percent of a core. */
export const LIMITS = { median: 1, slowest: 5, lost: 0, growth: 10, rest: 0.5 };

export interface Burst {
  room: number;
  perSecond: number;
  count: number;
}

const ROOM = 9001;
const TALK: Burst = { room: ROOM, perSecond: 100, count: 500 };
const FLOOD: Burst = { room: ROOM, perSecond: 10_000, count: 100_000 };
/** Longer than the client takes to ask for what is missing. */
const SILENCE = 12_000;
const REST_MS = 6000;
const REST_PERIODS = 4;

/** One in a hundred is slower than the slowest. */
function spread(delays: number[]) {
  const ordered = delays.toSorted((a, b) => a - b);
  const at = (share: number) => ordered[Math.floor(ordered.length * share)]!;
  return { median: at(0.5), slowest: at(0.99) };
}

export async function measureSignals() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-signals-'));
  const server = fork(fileURLToPath(new URL('class-teacher.ts', import.meta.url)), {
    execArgv: ['--import', 'tsx'],
  });
  const restoreConsole = logToFiles(folder);
  try {
    const [origin] = (await once(server, 'message')) as [string];
    const { late, growth, lost } = await busyClass(server, origin, folder);
    return { ...late, growth, lost, rest: await restingClass(origin, folder) };
  } finally {
    restoreConsole();
    server.kill();
    rmSync(folder, { recursive: true });
  }
}

/** As in the real client, every line of the log goes to a file. */
function logToFiles(folder: string): () => void {
  const { log, error, warn } = console;
  const file = (name: string) => join(folder, name);
  const files = { simple: file('simple.log'), fe: file('fe.log'), http: file('http.log') };
  loggerSetup(new LogFiles({ ...files, everything: false, userId: () => 21 }));
  return () => Object.assign(console, { log, error, warn });
}

async function enter(origin: string, folder: string) {
  const lcsConfig: RoomConnection[] = await (
    await fetch(`${origin}/class/lcs-config?liveRoomId=${ROOM}`)
  ).json();
  const facts = { uid: 21, options: {}, classData: { liveRoomId: ROOM, lcsConfig } };
  const clock = { ...computerTime, serverNow: () => Date.now() };
  const student = studentInClass({ clock, logFolder: join(folder, 'marks'), facts });
  await student.enter({ liveRoomId: ROOM, enableSocketChannel6: true });
  // The video is ahead, so that no signal has to wait for it.
  student.window.say('syncMediaTimeStamp', { timeStamp: Date.now() + 3_600_000, createTime: Date.now() });
  student.window.say('registerEvent', { cbKey: 5, containerID: 1, containerType: 'browserView' });
  return { student, line: lcsConfig[0]!.longConnSign };
}

async function busyClass(server: ChildProcess, origin: string, folder: string) {
  const { student, line } = await enter(origin, folder);
  const { wsHost, wsPort } = line.idc!.idcList![0]!;
  const bare = new WebSocket(`ws://${wsHost}:${wsPort}/elive?secsign=${line.connSign}`, 'push');
  await once(bare, 'open');

  const delays = { ours: [] as number[], bare: [] as number[] };
  bare.on('message', frame => {
    const { msg_data } = JSON.parse(String(frame));
    if (msg_data) delays.bare.push(moment() - JSON.parse(JSON.parse(msg_data).data).at);
  });
  let heard = 0;
  let measure = true;
  student.signals.on('SP_ON_MESSAGE', (signals: ClassSignal[]) => {
    heard += signals.length;
    if (measure) for (const { data } of signals) delays.ours.push(moment() - Number(data!.at));
  });

  await send(server, TALK, () => heard);
  measure = false;
  bare.terminate();
  const late = { ours: spread(delays.ours), bare: spread(delays.bare) };

  // The first half fills what remembers the latest signals.
  heard = 0;
  const half = { ...FLOOD, count: FLOOD.count / 2 };
  await send(server, half, () => heard);
  const before = memory();
  student.window.sent.length = student.traces.length = 0;
  await send(server, half, () => heard - half.count);
  student.window.sent.length = student.traces.length = 0;
  const growth = memory() - before;
  student.leave();
  return { late, growth, lost: FLOOD.count - heard };
}

/** Sends, and waits until all have been heard or nothing comes any more. */
async function send(server: ChildProcess, burst: Burst, heard: () => number): Promise<void> {
  server.send(burst);
  let latest = { count: 0, at: moment() };
  while (heard() < burst.count && moment() - latest.at < SILENCE) {
    if (heard() > latest.count) latest = { count: heard(), at: moment() };
    await new Promise(resolve => setTimeout(resolve, 20));
  }
}

function memory(): number {
  setFlagsFromString('--expose_gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed / 1024 / 1024;
}

/** Percent of a core while nobody says anything. Other programs only add, so the best of several periods counts. */
async function restingClass(origin: string, folder: string): Promise<number> {
  const { student } = await enter(origin, folder);
  const periods: number[] = [];
  for (let period = 0; period < REST_PERIODS; period++) {
    const before = performance.eventLoopUtilization();
    await new Promise(resolve => setTimeout(resolve, REST_MS));
    periods.push(performance.eventLoopUtilization(before).active);
  }
  student.leave();
  return (Math.min(...periods) / REST_MS) * 100;
}
