import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { mkdir, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { LocalStorage } from '../store/local-storage';
import { Md5File } from './file-hash';
import { listByTime, makeFolder, movePath } from './file-system';
import { FileOperation } from './line-files';
import { copyFile } from './tree-copies';

vi.mock('node:fs/promises', { spy: true });

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-文件-'));
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
});

const pathTo = (...names: string[]) => join(folder, ...names);

test('listByTime sorts entries by the time of their last change', async () => {
  for (const [name, time] of Object.entries({ b: 3, a: 1, c: 2 })) {
    writeFileSync(pathTo(name), '');
    utimesSync(pathTo(name), time, time);
  }
  mkdirSync(pathTo('sub'));
  const listNames = async (...options: ['dir' | 'file', boolean?]) =>
    (await listByTime(folder, ...options)).map(({ path }) => path.slice(folder.length + 1));
  expect([await listNames('file'), await listNames('file', true), await listNames('dir')]).toEqual([
    ['a', 'c', 'b'],
    ['b', 'c', 'a'],
    ['sub'],
  ]);
  expect(await listByTime(pathTo('missing'))).toEqual([]);
});

test('a folder that is there counts as made even if the system refuses, as Windows does for a whole drive', async () => {
  const refusal = new Error('EPERM');
  vi.mocked(mkdir).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
  await makeFolder(folder);
  await expect(makeFolder(pathTo('missing'))).rejects.toBe(refusal);
});

test('copying the children of a folder stops at the first one that exists, unless it may overwrite', async () => {
  for (const name of ['from/a', 'from/b', 'from/c', 'to/b']) {
    mkdirSync(join(pathTo(name), '..'), { recursive: true });
    writeFileSync(pathTo(name), name);
  }
  await expect(copyFile(pathTo('from'), pathTo('to'))).rejects.toThrow();
  expect(readdirSync(pathTo('to'))).toEqual(['a', 'b']);
  await copyFile(pathTo('from'), pathTo('to'), { overwrite: true });
  expect([readdirSync(pathTo('to')), readFileSync(pathTo('to/b'), 'utf8')]).toEqual([
    ['a', 'b', 'c'],
    'from/b',
  ]);
});

const OTHER_DISK = '/dev/shm';

test.skipIf(!existsSync(OTHER_DISK))('a file that moves to another disk is flushed there', async () => {
  const from = mkdtempSync(join(OTHER_DISK, 'velmora-'));
  writeFileSync(join(from, 'film'), 'film');
  const file = await open(join(from, 'film'));
  const flush = vi.spyOn(Object.getPrototypeOf(file), 'sync');
  await file.close();
  await movePath(join(from, 'film'), pathTo('film'));
  expect([readFileSync(pathTo('film'), 'utf8'), readdirSync(from)]).toEqual(['film', []]);
  expect(flush).toHaveBeenCalledOnce();
  removeFolder(from);
});

test('a line is in its file as soon as FileOperation.write returns', async () => {
  writeFileSync(pathTo('marks'), 'old');
  const file = new FileOperation(pathTo('marks'), true);
  file.write('一', true);
  file.write('b');
  expect(readFileSync(pathTo('marks'), 'utf8').split(/\r?\n/)).toEqual(['一', 'b']);
  await file.zip(pathTo('marks.zip'));
  file.remove();
  expect(readdirSync(folder)).toEqual(['marks.zip']);
});

test('createMd5 returns the digest of a file, and "error" for a folder or a missing file', async () => {
  writeFileSync(pathTo('empty'), '');
  const digestOf = async (path: string) => {
    const { result, md5 } = await Md5File.createMd5(path);
    return [result, md5];
  };
  expect(await digestOf(pathTo('empty'))).toEqual([1, 'd41d8cd98f00b204e9800998ecf8427e']);
  expect([await digestOf(folder), await digestOf(pathTo('missing'))]).toEqual([
    [0, 'error'],
    [0, 'error'],
  ]);
});

test('the offline snapshot keeps only known keys, in the given order', async () => {
  const snapshot = new LocalStorage(pathTo('cache/snapshot.json'));
  expect(await snapshot.readFile()).toBeUndefined();
  const entries = ['classUser', 'other', 'versionName'].map(key => ({ key, val: key }));
  await snapshot.createFile(entries);
  expect(await snapshot.readFile()).toEqual([entries[0], entries[2]]);
});
