import { existsSync, mkdtempSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeShell } from '../../../test/support/fake-shell';
import { removeFolder } from '../../../test/support/remove-folder';
import { appState, STATE } from '../../base/store/state-hub';
import type { ProcessMetric } from '../../shell/types';
import { Events } from '../../vocabulary/emitter';
import { PerfAnalysisManager, startPerfAnalysis } from './perf-log';

const METRIC: ProcessMetric = {
  pid: 7,
  type: 'Tab',
  cpu: 12.5,
  workingSetKB: 900,
  peakWorkingSetKB: 1000,
  privateMemoryKB: 1,
};
const SIZE_LIMIT = 20_971_520;

let logPath: string;
let shell: Events<{ ready: []; 'before-quit': [] }>;
let measure: () => Promise<ProcessMetric[]>;
const openPath = vi.fn(async () => '');
const readLines = () =>
  readFileSync(logPath, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line));

beforeEach(() => {
  vi.useFakeTimers();
  logPath = join(mkdtempSync(join(tmpdir(), 'velmora-performance-')), 'performance.log');
  measure = async () => [METRIC];
  shell = new Events();
  const [on, once] = [shell.on.bind(shell), shell.once.bind(shell)];
  Object.assign(fakeShell.application, { isReady: false, on, once, metrics: () => measure() });
  Object.assign(fakeShell.desktop, { openPath });
});
afterEach(() => {
  vi.useRealTimers();
  removeFolder(dirname(logPath));
});

test('a measurement writes a line every two seconds, and at its end the courseware of each process', async () => {
  const manager = new PerfAnalysisManager({}, logPath);
  expect([manager.start(), manager.start()]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(4100);
  appState.setState(STATE.PERFORMANCE.PID_SOURCETYPE_MAP, new Map([[7, '106']]));
  manager.stop();
  const [first, second, last] = readLines();
  expect([first.type, second.type]).toEqual(['DATA', 'DATA']);
  expect(first.metrics).toEqual([
    {
      pid: 7,
      type: 'Tab',
      cpu: { percentCPUUsage: 12.5 },
      memory: { workingSetSize: 900, peakWorkingSetSize: 1000 },
    },
  ]);
  expect(last).toMatchObject({ type: 'CONFIG', configStatus: 'available', config: [[7, '106']] });
  expect(openPath).toHaveBeenCalledWith(logPath);
});

test('a measurement that is still under way when the client quits adds nothing after the last line', async () => {
  appState.setState(STATE.PERFORMANCE.PID_SOURCETYPE_MAP, new Map());
  let answerMetrics = (_metrics: ProcessMetric[]) => {};
  measure = () => new Promise(resolve => (answerMetrics = resolve));
  const manager = new PerfAnalysisManager({}, logPath);
  manager.start();
  await vi.advanceTimersByTimeAsync(2100);
  shell.emit('before-quit');
  answerMetrics([METRIC]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(readLines()).toMatchObject([{ type: 'CONFIG', configStatus: 'empty', config: null }]);
});

test.each([
  [SIZE_LIMIT, true],
  [SIZE_LIMIT + 1, false],
])('a log of %i bytes is kept: %s', (size, isKept) => {
  writeFileSync(logPath, '');
  truncateSync(logPath, size);
  const manager = new PerfAnalysisManager({}, logPath);
  manager.start();
  expect(readFileSync(logPath).length === size).toBe(isKept);
  manager.stop();
});

test('openLog returns false if there is no log', async () => {
  expect(await new PerfAnalysisManager({}, logPath).openLog()).toBe(false);
  expect(existsSync(logPath)).toBe(false);
});

test('a reset ends the run, and the next manager takes its own settings', async () => {
  const firstManager = PerfAnalysisManager.getInstance();
  firstManager.start();
  PerfAnalysisManager.resetInstance();
  expect([firstManager.isActive(), shell.has('before-quit')]).toEqual([false, false]);
  const manager = PerfAnalysisManager.getInstance({ interval: 100 });
  expect(PerfAnalysisManager.getInstance({ interval: 5 })).toBe(manager);
  expect(manager.getConfig()).toEqual({ interval: 100, maxFileSize: SIZE_LIMIT });
});

test('a run that is asked for early starts when the shell is ready, unless it was ended before', () => {
  const manager = PerfAnalysisManager.getInstance();
  startPerfAnalysis()();
  shell.emit('ready');
  expect(manager.isActive()).toBe(false);
  const stop = startPerfAnalysis();
  shell.emit('ready');
  expect(manager.isActive()).toBe(true);
  stop();
  expect(manager.isActive()).toBe(false);
});
