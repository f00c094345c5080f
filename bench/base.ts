/** What the foundation costs whoever calls it, in microseconds for each call. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LogFiles, loggerSetup } from '../src/base/log/log-files';
import { IpcLog } from '../src/base/log/logger';
import { LocalData } from '../src/base/store/local-data';
import { StateManager } from '../src/base/store/state-hub';

/** Microseconds. */
export const LIMIT = 10;

const ROUNDS = 20;
const CALLS = 5000;

/** The median over all rounds. */
function timeOfOne(call: (index: number) => void): number {
  const rounds = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    for (let index = 0; index < CALLS; index++) call(index);
    return ((performance.now() - start) * 1000) / CALLS;
  });
  return rounds.sort((a, b) => a - b)[ROUNDS / 2]!;
}

function inFolder<T>(work: (folder: string) => T): T {
  const folder = mkdtempSync(join(tmpdir(), 'bench-base-'));
  try {
    return work(folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** A state write with ten subscribers, half of them to all that the key lies in. */
export function measureStateWrite(): number {
  const hub = new StateManager();
  let heard = 0;
  for (let listener = 0; listener < 5; listener++) {
    hub.onStateChange('room.lessonId', () => heard++);
    hub.onStateChange('room.', () => heard++);
  }
  return timeOfOne(index => hub.setState('room.lessonId', index));
}

/** A line in the simple log, from the logger's method to the system. */
export function measureLogCall(): number {
  return inFolder(folder => {
    const { log, error, warn } = console;
    const file = (name: string) => join(folder, name);
    loggerSetup(
      new LogFiles({
        simple: file('simple.log'),
        fe: file('fe.log'),
        http: file('http.log'),
        everything: false,
        userId: () => 2417,
      }),
    );
    try {
      return timeOfOne(index =>
        IpcLog.info('请求完成', { index, url: 'https://page.test/a/b', status: 200 }),
      );
    } finally {
      Object.assign(console, { log, error, warn });
    }
  });
}

/** A record out of a store with a few hundred others. */
export function measureStoreRead(): number {
  return inFolder(folder => {
    const store = new LocalData(join(folder, 'config.json'));
    for (let key = 0; key < 300; key++) store.set(`key${key}`, { uid: key, name: '学生', list: [1, 2, 3] });
    const time = timeOfOne(index => store.get(`key${index % 300}`));
    store.flushSync();
    return time;
  });
}
