import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path, { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isPlainName } from '../base/files/plain-names';
import { findFile, pathBelow } from './local-files';

let folder: string;
let root: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-files-'));
  root = join(folder, 'root');
  await mkdir(join(root, 'sub'), { recursive: true });
  await mkdir(join(folder, 'root-other'));
  for (const name of [
    'secret',
    'root-other/a',
    'root/a b',
    'root/a%20b',
    'root/课件.js',
    'root/100%',
    'root/sub/a',
  ]) {
    await writeFile(join(folder, name), name);
  }
  await symlink(join(folder, 'secret'), join(root, 'link'));
  await symlink(folder, join(root, 'out'));
  await symlink(join(root, 'sub'), join(root, 'in'));
});
afterAll(() => rm(folder, { recursive: true }));

test.each([
  ['/sub/a', 'sub/a'],
  ['sub//a', 'sub/a'],
  ['sub/../a b', 'a b'],
  ['%E8%AF%BE%E4%BB%B6.js', '课件.js'],
  ['100%', '100%'],
  // The literal name comes first.
  ['a%20b', 'a%20b'],
  ['in/a', 'in/a'],
])('%s is found', (name, relativePath) => {
  // Wine makes no links.
  if (name === 'in/a' && !existsSync(join(root, 'in'))) return;
  expect(findFile(root, name)).toBe(join(root, relativePath));
});

test.each([
  '../secret',
  '/../secret',
  '..%2fsecret',
  '%2e%2e/secret',
  'sub/../../secret',
  '../root-other/a',
  'link',
  'out/secret',
  'sub',
  '',
  '.',
  'a%00b',
])('"%s" finds no file', name => {
  expect(findFile(root, name)).toBeNull();
});

test.each(['..\\secret', 'C:\\secret', 'sub/C:/secret', 'a:stream', 'nul', 'sub/COM1.txt', 'aux .js'])(
  'on Windows "%s" is no path below the folder',
  name => {
    expect(pathBelow('C:\\root', name, path.win32)).toBeNull();
  },
);

test.each([
  ['module-a', true],
  ['模块 1.2', true],
  ['', false],
  ['..', false],
  ['a/b', false],
  ['a\\b', false],
  ['C:', false],
  ['notes.', false],
  ['nul', false],
  ['a\nb', false],
  [undefined, false],
])('%j is a plain name for a folder: %s', (name, isPlain) => {
  expect(isPlainName(name)).toBe(isPlain);
});
