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

const fileHelper = new FileHelper();
const folderHelper = new FolderHelper();
let folder: string;
let logLines: string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-文件-'));
  logLines = [];
  for (const level of ['info', 'error'] as const) {
    for (const log of [FileLog, FolderLog]) {
      vi.spyOn(log, level).mockImplementation((...text) => void logLines.push(`${level} ${text.join(' ')}`));
    }
  }
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
});

const pathTo = (...names: string[]) => join(folder, ...names);

test('data is written as JSON, and read as text, or parsed if the options name no encoding', async () => {
  expect(await fileHelper._writeFileResponse(pathTo('a'), 'abc')).toBe(true);
  expect(await fileHelper._readFile(pathTo('a'))).toBe('"abc"');
  fileHelper._writeFileSync(pathTo('b'), { x: '一' });
  expect(await fileHelper._readFile(pathTo('b'), {})).toEqual({ x: '一' });
  expect((await fileHelper._readFileSync(pathTo('b')))?.toString()).toBe('{"x":"一"}');
  await fileHelper._writeFileResponse(pathTo('c'), '一', 'utf16le');
  expect(await fileHelper._readFile(pathTo('c'), 'utf16le')).toBe('"一"');
  expect(readdirSync(folder)).toEqual(['a', 'b', 'c']);
});

test('when two writes of a file overlap, the later one wins', async () => {
  fileHelper._writeFile(pathTo('a'), 'x'.repeat(3_000_000));
  fileHelper._writeFile(pathTo('a'), 'last');
  await vi.waitFor(() => expect(logLines).toHaveLength(2), 15_000);
  expect(await fileHelper._readFile(pathTo('a'), {})).toBe('last');
});

test('failed reads and writes do not throw, but return an empty answer and log a line', async () => {
  writeFileSync(pathTo('text'), 'no json');
  expect(await fileHelper._readFile(pathTo('text'), null)).toBeNull();
  expect(await fileHelper._readFile(pathTo('missing'))).toBeNull();
  expect(await fileHelper._readFileSync(pathTo('missing'))).toBe('');
  expect(await fileHelper._writeFileResponse(pathTo('no', 'folder'), 1)).toBe(false);
  fileHelper._writeFileSync(pathTo('no', 'folder'), 1);
  expect(logLines.filter(line => line.startsWith('error')).map(line => line.split('：')[0])).toEqual([
    'error 异步读取文件错误，文件路径',
    'error 文件不存在，文件路径',
    'error 同步读取文件错误，文件路径',
    'error 文件写入失败，文件路径',
  ]);
  expect(logLines.at(-1)).toMatch(/^info 同步写入文件错误.*"code":"ENOENT"/);
});

test('every file operation refuses an empty path and logs a message of its own', () => {
  const operations = [
    fileHelper._remove,
    fileHelper._mkdir,
    fileHelper._isExit,
    fileHelper._readFile,
    fileHelper._createWriteStream,
    fileHelper._checkModifyTime,
  ] as ((path: string, more?: never) => unknown)[];
  expect(operations.map(operation => operation.call(fileHelper, ''))).toEqual(
    operations.map(() => undefined),
  );
  expect(new Set(logLines).size).toBe(operations.length);
  expect(logLines.every(line => line.startsWith('error') && line.includes('入参为空'))).toBe(true);
});

test('_isExit tells whether a path exists, and whether it is a file or a folder', () => {
  writeFileSync(pathTo('a'), '');
  const kinds = [undefined, { type: 'file' }, { type: 'dir' }] as const;
  expect(kinds.map(kind => fileHelper._isExit(pathTo('a'), kind))).toEqual([true, true, false]);
  expect(kinds.map(kind => fileHelper._isExit(pathTo('none'), kind))).toEqual([false, false, false]);
  expect(fileHelper._isExit(pathTo('a', 'below a file'))).toBe(false);
});

test('_rename replaces whatever has the new name, and refuses a name in another folder', () => {
  writeFileSync(pathTo('a'), 'new');
  mkdirSync(pathTo('old/full'), { recursive: true });
  fileHelper._rename(pathTo('a'), 'old');
  expect(readFileSync(pathTo('old'), 'utf8')).toBe('new');
  expect(() => fileHelper._rename(pathTo('old'), '../gone')).toThrow('no plain name');
  expect(() => fileHelper._rename(pathTo('missing'), 'old')).toThrow();
  expect(existsSync(pathTo('old'))).toBe(true);
  fileHelper._mkdir(pathToFileURL(pathTo('x/y')).href);
  expect(fileHelper._isExit(pathTo('x/y'), { type: 'dir' })).toBe(true);
  // On a case-insensitive disk "x" and "X" are the same folder.
  fileHelper._rename(pathTo('x'), 'X');
  expect(fileHelper._isExit(pathTo('X/y'), { type: 'dir' })).toBe(true);
});

test('folders are copied, merged and moved', async () => {
  folderHelper._batchCreate([pathTo('from/deep'), pathTo('to')]);
  for (const name of ['from/a', 'from/deep/b', 'to/a', 'to/old']) writeFileSync(pathTo(name), name);
  folderHelper._copy(pathTo('missing'), pathTo('x'));
  folderHelper._copy(pathTo('from'), pathTo('copy'));
  expect(readFileSync(pathTo('copy/deep/b'), 'utf8')).toBe('from/deep/b');
  expect(folderHelper._isBatchExit([pathTo('x'), pathTo('copy')])).toBe(false);

  expect(await folderHelper._merge(pathTo('from'), pathTo('to'))).toBe(true);
  expect([folderHelper._list(pathTo('to')), readFileSync(pathTo('to/a'), 'utf8')]).toEqual([
    ['a', 'deep', 'old'],
    'from/a',
  ]);

  expect([
    await folderHelper._move(pathTo('from'), pathTo('to')),
    await folderHelper._move(pathTo('from'), pathTo('to')),
  ]).toEqual([true, false]);
  expect(folderHelper._list(pathTo('to'))).toEqual(['a', 'deep']);
});

test('a folder move that is not possible leaves the target unchanged', async () => {
  mkdirSync(pathTo('to/inner'), { recursive: true });
  for (const from of ['missing', 'to', 'to/inner']) {
    expect(await folderHelper._move(pathTo(from), pathTo('to'))).toBe(false);
  }
  expect(existsSync(pathTo('to/inner'))).toBe(true);
});

test('a buffered writer keeps the latest lines until its file is open, and then writes them', async () => {
  const writer = new FileBase(pathTo('deep/lines.log'));
  for (let line = 1; line <= 200; line++) writer.stroeMessage(`${line}`);
  expect(writer.messageTable).toHaveLength(149);
  await vi.waitFor(() => expect(writer.fileReady).toBe(true));
  writer.stroeMessage('201');
  await vi.waitFor(() => {
    const written = readFileSync(pathTo('deep/lines.log'), 'utf8').split('\n');
    expect([written.length, written[0], written.at(-2)]).toEqual([150, '53', '201']);
  });
  writer.streamClose();
});

test('JudgeAndReturnAnExitPath creates missing folders, and returns an empty text if that fails', async () => {
  expect(await FileBase.JudgeAndReturnAnExitPath(pathTo('a/./b/c'))).toBe(pathTo('a/b/c'));
  expect(existsSync(pathTo('a/b/c'))).toBe(true);
  writeFileSync(pathTo('file'), '');
  expect(await FileBase.JudgeAndReturnAnExitPath(pathTo('file/below'))).toBe('');
});

test('copyDirToAnotherDir copies all files but the one that fails', async () => {
  mkdirSync(pathTo('from/deep'), { recursive: true });
  for (const name of ['a', 'b', 'c']) writeFileSync(pathTo('from/deep', name), name);
  // A file can't replace a folder.
  mkdirSync(pathTo('to/deep/b'), { recursive: true });
  await FileBase.copyDirToAnotherDir(pathTo('from'), pathTo('to'));
  expect(readdirSync(pathTo('to/deep'))).toEqual(['a', 'b', 'c']);
});

test('copyDirToAnotherDir ends even if it copies a folder into itself', async () => {
  mkdirSync(pathTo('from/copies'), { recursive: true });
  writeFileSync(pathTo('from/a'), '');
  await FileBase.copyDirToAnotherDir(pathTo('from'), pathTo('from/copies/1'));
  expect(readdirSync(pathTo('from/copies/1'))).toEqual(['a']);
});

test('removePath removes folders only', async () => {
  mkdirSync(pathTo('to'));
  writeFileSync(pathTo('to/a'), '');
  expect([
    await removePath(pathTo('to/a')),
    await removePath(pathTo('to')),
    existsSync(pathTo('to')),
  ]).toEqual([false, true, false]);
});
