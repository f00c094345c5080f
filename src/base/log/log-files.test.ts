import fs, { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { EOL, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { LOG_PATHS, LogFiles, type LogSettings, loggerSetup } from './log-files';
import { IpcLog } from './logger';
import { RollingFile } from './rolling-file';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-log-'));
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 1, 8, 15, 2) });
});
afterEach(() => {
  vi.useRealTimers();
  removeFolder(folder);
});

const createLogFiles = (settings: Partial<LogSettings> = {}) =>
  new LogFiles({
    simplePath: join(folder, 'log/simple.log'),
    fePath: join(folder, 'log/fe.log'),
    httpPath: join(folder, 'log/http.log'),
    includesDetails: false,
    getUserId: () => '0',
    ...settings,
  });
const linesOf = (name: string) =>
  readFileSync(join(folder, 'log', name), 'utf8')
    .split(EOL)
    .slice(0, -1);

test('log files are named after the start time of the run and what they contain', () => {
  const names = Object.values(LOG_PATHS).map(({ location }) => location.match(/[^\\/]+$/)![0]);
  expect(names.map(name => name.replace(/^\d{4}-\d\d-\d\d-\d{6}/, '*'))).toEqual([
    '*simple.log',
    '*fe.log',
    '*http.log',
  ]);
});

test('each log category is written to its own file, in the layout of that file', () => {
  const files = createLogFiles();
  files.write('IPC', 'INFO', ['v1', '在线']);
  files.write('IpcManager', 'MARK', []);
  files.write('HTTP', 'ERROR', [{ a: '"引号"\n' }, 5, undefined, [true]]);
  files.write('FE', 'INFO', ['【课前页 BW】 你好']);
  expect(linesOf('simple.log')).toEqual([
    '[2026-03-01 08:15:02] [INFO][IPC][__] - "v1","在线"',
    '[2026-03-01 08:15:02] [MARK][IpcManager][__] - ',
  ]);
  expect(linesOf('http.log')).toEqual([
    '[2026-03-01 08:15:02] [ERROR][HTTP][__] - {"a":"\\"引号\\"\\n"},5,null,[true]',
  ]);
  expect(linesOf('fe.log')).toEqual(['[2026-03-01 08:15:02] [INFO][FE] - "【课前页 BW】 你好"']);
});

test('DEBUG and TRACE lines are written only if the settings include details, with the current time and user', () => {
  createLogFiles().write('IPC', 'DEBUG', ['dropped']);
  let uid = 0;
  const print = vi.fn();
  const files = createLogFiles({ includesDetails: true, getUserId: () => uid, print });
  files.write('IPC', 'TRACE', []);
  uid = 2417;
  vi.setSystemTime(new Date(2026, 2, 1, 0, 0, 9));
  files.write('IPC', 'DEBUG', ['x']);
  expect(linesOf('simple.log')).toEqual([
    '[2026-03-01 08:15:02] [TRACE][IPC][__] - ',
    '[2026-03-01 00:00:09] [DEBUG][IPC][2417] - "x"',
  ]);
  expect(print.mock.calls.flat()).toEqual(linesOf('simple.log'));
});

test('a log line contains only the beginning of a long value, with its secrets masked', () => {
  createLogFiles().write('IPC', 'INFO', [{ token: 'secret', board: 'x'.repeat(5_000_000) }]);
  const [line] = linesOf('simple.log');
  expect(line).toMatch(/"token":"\*\*\*","board":"x+… \(5000\d+\)$/);
  expect(line!.length).toBeLessThan(11_000);
});

test('an error is logged with code, message, stack and cause, and a circular value still makes a line', () => {
  const files = createLogFiles();
  const circular: Record<string, unknown> = { name: 'round' };
  circular.self = circular;
  const error = new Error('no disk', { cause: new Error('quota') });
  files.write('IPC', 'ERROR', ['failed', Object.assign(error, { code: 'ENOSPC' })]);
  files.write('IPC', 'INFO', [circular, 5n]);
  const [errorLine, circularLine] = linesOf('simple.log');
  expect(errorLine).toContain('- "failed",{"code":"ENOSPC","message":"no disk","stack":"Error: no disk');
  expect(errorLine).toContain('"cause":{"message":"quota"');
  expect(circularLine).toContain('round');
});

test('a log file is rotated at 3 MiB, and five older ones are kept', () => {
  const file = new RollingFile(join(folder, 'log/simple.log'));
  file.open();
  const text = 'x'.repeat(1024 * 1024);
  for (let line = 0; line < 3 * 7 + 1; line++) file.write(`${line},${text}${EOL}`);
  const names = readdirSync(join(folder, 'log')).filter(name => name.includes('simple.log'));
  expect(names.sort()).toEqual(['simple.log', ...[1, 2, 3, 4, 5].map(backup => `simple.log.${backup}`)]);
  expect(linesOf('simple.log')[0]).toMatch(/^21,/);
  expect(linesOf('simple.log.1')[0]).toMatch(/^18,/);
  expect(linesOf('simple.log.5')[0]).toMatch(/^6,/);
});

test('log files that another program holds stay, and the others are rotated', () => {
  const path = join(folder, 'simple.log');
  for (const backup of [1, 2, 3, 4, 5]) writeFileSync(`${path}.${backup}`, String(backup));
  const backups = () => [1, 2, 3, 4, 5].map(backup => readFileSync(`${path}.${backup}`, 'utf8'));
  const { renameSync } = fs;
  let heldPath = path;
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (from === heldPath || to === heldPath) throw new Error('EBUSY');
    renameSync(from, to);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const file = new RollingFile(path);
  const text = 'x'.repeat(3 * 1024 * 1024);
  for (const line of [text, 'y', 'z']) file.write(line);
  expect(fs.renameSync).toHaveBeenCalledOnce();
  expect(backups()).toEqual(['1', '2', '3', '4', '5']);
  heldPath = `${path}.5`;
  file.write(text);
  expect(backups()).toEqual([`${text}yz${text}`, '1', '2', '3', '5']);
  // The latest log finds its place later.
  heldPath = `${path}.1`;
  for (const line of [`${text}latest`, text]) file.write(line);
  heldPath = '';
  file.write(text);
  expect(backups()).toEqual([`${text}${text}`, `${text}latest`, `${text}yz${text}`, '1', '2']);
});

test('logging does not throw while its folder cannot be written, and continues when it can', async () => {
  writeFileSync(join(folder, 'log'), '');
  const files = createLogFiles();
  files.write('IPC', 'INFO', ['lost']);
  rmSync(join(folder, 'log'));
  await vi.waitFor(() => {
    files.write('IPC', 'INFO', ['back']);
    expect(existsSync(join(folder, 'log/simple.log'))).toBe(true);
  }, 3000);
  expect(linesOf('simple.log')[0]).toContain('"back"');
});

test('the console writes lines of loggers, errors and warnings to the log files, and prints all others', () => {
  const { log, error, warn } = console;
  try {
    loggerSetup(createLogFiles());
    IpcLog.info('from a logger');
    IpcLog.debug('no file for details');
    console.log('Other', 'INFO', 'from anyone');
    console.log('plain', 'line');
    IpcLog.warn('only printed');
    console.error('a request failed:', new Error('gone').message);
    console.warn('slow');
  } finally {
    Object.assign(console, { log, error, warn });
  }
  expect(linesOf('simple.log').map(line => line.slice(22))).toEqual([
    '[INFO][IPC][__] - "from a logger"',
    '[INFO][Other][__] - "from anyone"',
    '[ERROR][Console][__] - "a request failed:","gone"',
    '[INFO][Console][__] - "slow"',
  ]);
});
