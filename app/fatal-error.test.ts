import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localData } from '../src/base/store/local-data';
import { application, desktop } from '../src/shell';
import { ShellError } from '../src/shell/tools/errors';
import { recoverFromLostBrowser, showFatalError } from './fatal-error';

const { said, system } = vi.hoisted(() => ({ said: [] as string[], system: { isWindows: false } }));
vi.mock('../src/base/tools/environment', async original => ({
  ...(await original<object>()),
  get isWindows() {
    return system.isWindows;
  },
}));
vi.mock('../src/shell/desktop/dialogs', async original => ({
  ...(await original<object>()),
  showErrorBoxSync: (_title: string, text: string) => said.push(text),
}));

let folder: string;

beforeEach(() => {
  said.length = 0;
  system.isWindows = false;
  folder = mkdtempSync(join(tmpdir(), 'velmora-fatal-'));
  vi.spyOn(desktop, 'showErrorBox').mockImplementation(async (_title, text) => void said.push(text));
  vi.spyOn(application, 'getPath').mockImplementation(() => join(folder, 'data'));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('the student learns what can be done about it', () => {
  showFatalError(new ShellError('engine', 'did not start'));
  showFatalError(Object.assign(new Error('the store'), { code: 'EBUSY' }));
  showFatalError(new Error('anything'));
  expect(said).toEqual(
    ['浏览器无法启动', '正被其他程序占用', '数据异常'].map(text => expect.stringContaining(text)),
  );
});

test('he learns it also where the file that tries his data folder can not be deleted', () => {
  mkdirSync(join(folder, 'data/write-test'), { recursive: true });
  showFatalError(new Error('anything'));
  expect(said).toEqual([expect.stringContaining('数据异常')]);
});

test('on Windows, where it would end with the client, the box is the last that the client does', () => {
  system.isWindows = true;
  const once = vi.spyOn(process, 'once').mockReturnThis();
  showFatalError(new Error('anything'));
  expect(said).toEqual([]);
  for (const [event, listener] of once.mock.calls) if (event === 'exit') listener();
  expect(said).toEqual([expect.stringContaining('数据异常')]);
});

test('the client starts again after its browser has died, but not over and over', () => {
  const relaunch = vi.spyOn(application, 'relaunch').mockReturnValue();
  let lostAt: unknown;
  vi.spyOn(localData, 'get').mockImplementation(() => lostAt);
  vi.spyOn(localData, 'set').mockImplementation((_key, value) => {
    lostAt = value;
  });
  recoverFromLostBrowser();
  expect([relaunch.mock.calls.length, said.length]).toEqual([1, 0]);
  recoverFromLostBrowser();
  expect([relaunch.mock.calls.length, said.length]).toEqual([1, 1]);
});
