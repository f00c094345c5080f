import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { REPORT_FUNCTION } from '../src/base/files/program-trial';
import { localData } from '../src/base/store/local-data';
import { application, desktop } from '../src/shell';
import { ShellError } from '../src/shell/tools/errors';
import { recoverFromLostBrowser, showFatalError } from './fatal-error';

vi.unmock('../src/shell');

const { shownTexts, system } = vi.hoisted(() => ({
  shownTexts: [] as string[],
  system: { isWindows: false },
}));
vi.mock('../src/base/tools/environment', async original => ({
  ...(await original<object>()),
  get isWindows() {
    return system.isWindows;
  },
}));
vi.mock('../src/shell/desktop/dialogs', async original => ({
  ...(await original<object>()),
  showErrorBoxSync: (_title: string, text: string) => shownTexts.push(text),
}));

let folder: string;

beforeEach(() => {
  shownTexts.length = 0;
  system.isWindows = false;
  folder = mkdtempSync(join(tmpdir(), 'velmora-fatal-'));
  vi.spyOn(desktop, 'showErrorBox').mockImplementation(async (_title, text) => void shownTexts.push(text));
  vi.spyOn(application, 'getPath').mockImplementation(() => join(folder, 'data'));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('the error box names the cause, and a new version is blamed only for its own faults', () => {
  const reportOutcome = vi.fn();
  vi.stubGlobal(REPORT_FUNCTION, reportOutcome);
  showFatalError(new ShellError('engine', 'did not start'));
  showFatalError(Object.assign(new Error('the store'), { code: 'EBUSY' }));
  showFatalError(new Error('anything'));
  expect(shownTexts).toEqual(
    ['浏览器无法启动', '正被其他程序占用', '数据异常'].map(text => expect.stringContaining(text)),
  );
  expect(reportOutcome.mock.calls).toEqual([['no home'], ['excused']]);
  vi.unstubAllGlobals();
});

test('the error box also appears if the test file in the data folder cannot be deleted', () => {
  mkdirSync(join(folder, 'data/write-test'), { recursive: true });
  showFatalError(new Error('anything'));
  expect(shownTexts).toEqual([expect.stringContaining('无法保存数据')]);
});

test('on Windows the error box only opens when the client exits, since it would close with the client', () => {
  system.isWindows = true;
  const once = vi.spyOn(process, 'once').mockReturnThis();
  showFatalError(new Error('anything'));
  expect(shownTexts).toEqual([]);
  for (const [event, listener] of once.mock.calls) if (event === 'exit') listener();
  expect(shownTexts).toEqual([expect.stringContaining('数据异常')]);
});

test('the client restarts after its browser has crashed, but shows an error after the next crash', () => {
  const relaunch = vi.spyOn(application, 'relaunch').mockReturnValue();
  let lostAt: unknown;
  vi.spyOn(localData, 'get').mockImplementation(() => lostAt);
  vi.spyOn(localData, 'set').mockImplementation((_key, value) => {
    lostAt = value;
  });
  recoverFromLostBrowser();
  expect([relaunch.mock.calls.length, shownTexts.length]).toEqual([1, 0]);
  recoverFromLostBrowser();
  expect(relaunch).toHaveBeenCalledOnce();
  expect(shownTexts).toEqual([expect.stringContaining('浏览器无法启动')]);
});

test('a client that the student closes does not restart when its browser crashes on the way', () => {
  vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true);
  const relaunch = vi.spyOn(application, 'relaunch').mockReturnValue();
  expect(recoverFromLostBrowser()).toBe(false);
  expect([relaunch.mock.calls.length, shownTexts.length]).toEqual([0, 0]);
});
