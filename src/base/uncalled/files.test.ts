import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { FileLog, FolderLog } from '../log/logger';
import { FileBase } from './file-base';
import { FileHelper } from './file-helper';
import { FolderHelper } from './folder-helper';
import { removePath } from './remove-path';

const files = new FileHelper();
const folders = new FolderHelper();
let folder: string;
let lines: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-文件-'));
  lines = [];
  for (const level of ['info', 'error'] as const) {
    for (const log of [FileLog, FolderLog]) {
      vi.spyOn(log, level).mockImplementation((...text) => void lines.push(`${level} ${text.join(' ')}`));
    }
  }
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
});

const at = (...names: string[]) => join(folder, ...names);

test('data is written as JSON, and read as text, or parsed if the options name no encoding', async () => {
  expect(await files._writeFileResponse(at('a'), 'abc')).toBe(true);
  expect(await files._readFile(at('a'))).toBe('"abc"');
  files._writeFileSync(at('b'), { x: '一' });
  expect(await files._readFile(at('b'), {})).toEqual({ x: '一' });
  expect((await files._readFileSync(at('b')))?.toString()).toBe('{"x":"一"}');
  await files._writeFileResponse(at('c'), '一', 'utf16le');
  expect(await files._readFile(at('c'), 'utf16le')).toBe('"一"');
  expect(readdirSync(folder)).toEqual(['a', 'b', 'c']);
});

test('when two writes of a file overlap, the later one wins', async () => {
  files._writeFile(at('a'), 'x'.repeat(3_000_000));
  files._writeFile(at('a'), 'last');
  await vi.waitFor(() => expect(lines).toHaveLength(2), 15_000);
  expect(await files._readFile(at('a'), {})).toBe('last');
});

test('failed reads and writes do not throw, but return an empty answer and log a line', async () => {
  writeFileSync(at('text'), 'no json');
  expect(await files._readFile(at('text'), null)).toBeNull();
  expect(await files._readFile(at('missing'))).toBeNull();
  expect(await files._readFileSync(at('missing'))).toBe('');
  expect(await files._writeFileResponse(at('no', 'folder'), 1)).toBe(false);
  files._writeFileSync(at('no', 'folder'), 1);
  expect(lines.filter(line => line.startsWith('error')).map(line => line.split('：')[0])).toEqual([
    'error 异步读取文件错误，文件路径',
    'error 文件不存在，文件路径',
    'error 同步读取文件错误，文件路径',
    'error 文件写入失败，文件路径',
  ]);
  expect(lines.at(-1)).toMatch(/^info 同步写入文件错误.*"code":"ENOENT"/);
});

test('every file operation refuses an empty path and logs a message of its own', () => {
  const operations = [
    files._remove,
    files._mkdir,
    files._isExit,
    files._readFile,
    files._createWriteStream,
    files._checkModifyTime,
  ] as ((path: string, more?: never) => unknown)[];
  expect(operations.map(operation => operation.call(files, ''))).toEqual(operations.map(() => undefined));
  expect(new Set(lines).size).toBe(operations.length);
  expect(lines.every(line => line.startsWith('error') && line.includes('入参为空'))).toBe(true);
});

test('_isExit tells whether a path exists, and whether it is a file or a folder', () => {
  writeFileSync(at('a'), '');
  const kinds = [undefined, { type: 'file' }, { type: 'dir' }] as const;
  expect(kinds.map(kind => files._isExit(at('a'), kind))).toEqual([true, true, false]);
  expect(kinds.map(kind => files._isExit(at('none'), kind))).toEqual([false, false, false]);
  expect(files._isExit(at('a', 'below a file'))).toBe(false);
});

test('_rename replaces whatever has the new name, and refuses a name in another folder', () => {
  writeFileSync(at('a'), 'new');
  mkdirSync(at('old/full'), { recursive: true });
  files._rename(at('a'), 'old');
  expect(readFileSync(at('old'), 'utf8')).toBe('new');
  expect(() => files._rename(at('old'), '../gone')).toThrow('no plain name');
  expect(() => files._rename(at('missing'), 'old')).toThrow();
  expect(existsSync(at('old'))).toBe(true);
  files._mkdir(pathToFileURL(at('x/y')).href);
  expect(files._isExit(at('x/y'), { type: 'dir' })).toBe(true);
  // On a case-insensitive disk "x" and "X" are the same folder.
  files._rename(at('x'), 'X');
  expect(files._isExit(at('X/y'), { type: 'dir' })).toBe(true);
});

test('folders are copied, merged and moved', async () => {
  folders._batchCreate([at('from/deep'), at('to')]);
  for (const name of ['from/a', 'from/deep/b', 'to/a', 'to/old']) writeFileSync(at(name), name);
  folders._copy(at('missing'), at('x'));
  folders._copy(at('from'), at('copy'));
  expect(readFileSync(at('copy/deep/b'), 'utf8')).toBe('from/deep/b');
  expect(folders._isBatchExit([at('x'), at('copy')])).toBe(false);

  expect(await folders._merge(at('from'), at('to'))).toBe(true);
  expect([folders._list(at('to')), readFileSync(at('to/a'), 'utf8')]).toEqual([
    ['a', 'deep', 'old'],
    'from/a',
  ]);

  expect([await folders._move(at('from'), at('to')), await folders._move(at('from'), at('to'))]).toEqual([
    true,
    false,
  ]);
  expect(folders._list(at('to'))).toEqual(['a', 'deep']);
});

test('a folder move that is not possible leaves the target unchanged', async () => {
  mkdirSync(at('to/inner'), { recursive: true });
  for (const from of ['missing', 'to', 'to/inner']) {
    expect(await folders._move(at(from), at('to'))).toBe(false);
  }
  expect(existsSync(at('to/inner'))).toBe(true);
});

test('a buffered writer keeps the latest lines until its file is open, and then writes them', async () => {
  const writer = new FileBase(at('deep/lines.log'));
  for (let line = 1; line <= 200; line++) writer.stroeMessage(`${line}`);
  expect(writer.messageTable).toHaveLength(149);
  await vi.waitFor(() => expect(writer.fileReady).toBe(true));
  writer.stroeMessage('201');
  await vi.waitFor(() => {
    const written = readFileSync(at('deep/lines.log'), 'utf8').split('\n');
    expect([written.length, written[0], written.at(-2)]).toEqual([150, '53', '201']);
  });
  writer.streamClose();
});

test('JudgeAndReturnAnExitPath creates missing folders, and returns an empty text if that fails', async () => {
  expect(await FileBase.JudgeAndReturnAnExitPath(at('a/./b/c'))).toBe(at('a/b/c'));
  expect(existsSync(at('a/b/c'))).toBe(true);
  writeFileSync(at('file'), '');
  expect(await FileBase.JudgeAndReturnAnExitPath(at('file/below'))).toBe('');
});

test('removePath removes folders only', async () => {
  mkdirSync(at('to'));
  writeFileSync(at('to/a'), '');
  expect([await removePath(at('to/a')), await removePath(at('to')), existsSync(at('to'))]).toEqual([
    false,
    true,
    false,
  ]);
});
