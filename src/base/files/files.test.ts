import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { LocalStorage } from '../store/local-storage';
import { Md5File } from './file-hash';
import { listByTime, movePath } from './file-system';
import { FileOperation } from './line-files';
import { copyFile } from './tree-copies';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-文件-'));
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
});

const at = (...names: string[]) => join(folder, ...names);

test('listByTime sorts entries by the time of their last change', async () => {
  for (const [name, time] of Object.entries({ b: 3, a: 1, c: 2 })) {
    writeFileSync(at(name), '');
    utimesSync(at(name), time, time);
  }
  mkdirSync(at('sub'));
  const names = async (...more: ['dir' | 'file', boolean?]) =>
    (await listByTime(folder, ...more)).map(({ path }) => path.slice(folder.length + 1));
  expect([await names('file'), await names('file', true), await names('dir')]).toEqual([
    ['a', 'c', 'b'],
    ['b', 'c', 'a'],
    ['sub'],
  ]);
  expect(await listByTime(at('missing'))).toEqual([]);
});

test('copying the children of a folder stops at the first one that exists, unless it may overwrite', async () => {
  for (const name of ['from/a', 'from/b', 'from/c', 'to/b']) {
    mkdirSync(join(at(name), '..'), { recursive: true });
    writeFileSync(at(name), name);
  }
  await expect(copyFile(at('from'), at('to'))).rejects.toThrow();
  expect(readdirSync(at('to'))).toEqual(['a', 'b']);
  await copyFile(at('from'), at('to'), { overwrite: true });
  expect([readdirSync(at('to')), readFileSync(at('to/b'), 'utf8')]).toEqual([['a', 'b', 'c'], 'from/b']);
});

const OTHER_DISK = '/dev/shm';

test.skipIf(!existsSync(OTHER_DISK))('a file that moves to another disk is flushed there', async () => {
  const from = mkdtempSync(join(OTHER_DISK, 'velmora-'));
  writeFileSync(join(from, 'film'), 'film');
  const file = await open(join(from, 'film'));
  const flush = vi.spyOn(Object.getPrototypeOf(file), 'sync');
  await file.close();
  await movePath(join(from, 'film'), at('film'));
  expect([readFileSync(at('film'), 'utf8'), readdirSync(from)]).toEqual(['film', []]);
  expect(flush).toHaveBeenCalledOnce();
  removeFolder(from);
});

test('a line is in its file as soon as FileOperation.write returns', async () => {
  writeFileSync(at('marks'), 'old');
  const file = new FileOperation(at('marks'), true);
  file.write('一', true);
  file.write('b');
  expect(readFileSync(at('marks'), 'utf8').split(/\r?\n/)).toEqual(['一', 'b']);
  await file.zip(at('marks.zip'));
  file.remove();
  expect(readdirSync(folder)).toEqual(['marks.zip']);
});

test('createMd5 returns the digest of a file, and "error" for a folder or a missing file', async () => {
  writeFileSync(at('empty'), '');
  const md5 = async (path: string) => {
    const { result, md5 } = await Md5File.createMd5(path);
    return [result, md5];
  };
  expect(await md5(at('empty'))).toEqual([1, 'd41d8cd98f00b204e9800998ecf8427e']);
  expect([await md5(folder), await md5(at('missing'))]).toEqual([
    [0, 'error'],
    [0, 'error'],
  ]);
});

test('the offline snapshot keeps only known keys, in the given order', async () => {
  const snapshot = new LocalStorage(at('cache/snapshot.json'));
  expect(await snapshot.readFile()).toBeUndefined();
  const entries = ['classUser', 'other', 'versionName'].map(key => ({ key, val: key }));
  await snapshot.createFile(entries);
  expect(await snapshot.readFile()).toEqual([entries[0], entries[2]]);
});
