import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { checkArchive, lastUnpacked, removeOlder, unpackArchive, writeArchive } from './resource-archive';

let folder: string;
let archive: string;
let programs: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'archive '));
  archive = join(folder, 'app.asar');
  programs = join(folder, '程序');
  mkdirSync(join(folder, 'built/static'), { recursive: true });
  await pack('first');
});
afterEach(() => rm(folder, { recursive: true }));

async function pack(text: string) {
  writeFileSync(join(folder, 'built/main.js'), text);
  writeFileSync(join(folder, 'built/static/图.svg'), '');
  await writeArchive(archive, join(folder, 'built'), ['main.js', 'static/图.svg']);
}

const mainOf = (program: string) => readFileSync(join(program, 'main.js'), 'utf8');

test('each archive is unpacked once into a folder of its own, and older folders can be removed', async () => {
  const first = unpackArchive(archive, programs);
  expect(readdirSync(join(first, 'static'))).toEqual(['图.svg']);
  expect(unpackArchive(archive, programs)).toBe(first);
  await pack('second');
  const second = unpackArchive(archive, programs);
  expect([mainOf(first), mainOf(second)]).toEqual(['first', 'second']);
  utimesSync(join(first, 'archive.json'), 1, 1);
  expect(lastUnpacked(programs)).toBe(second);
  await removeOlder(first);
  expect(readdirSync(programs)).toHaveLength(2);
  await removeOlder(second);
  expect(readdirSync(programs)).toEqual([basename(second)]);
});

test('an archive is unpacked again if one of its unpacked files is truncated', () => {
  truncateSync(join(unpackArchive(archive, programs), 'main.js'), 2);
  expect(lastUnpacked(programs)).toBeUndefined();
  expect(mainOf(unpackArchive(archive, programs))).toBe('first');
});

test.each([
  ['a changed file', (bytes: Buffer) => bytes.fill(0, bytes.length - 2), 'main.js is damaged'],
  ['a missing end', (bytes: Buffer) => bytes.subarray(0, -3), 'cut off'],
  ['extra data at its end', (bytes: Buffer) => Buffer.concat([bytes, bytes]), 'longer'],
  ['only a part of its header', (bytes: Buffer) => bytes.subarray(0, 9), 'cut off'],
  ['no content', () => Buffer.alloc(0), 'cut off'],
])(
  'an archive with %s is refused, and the program unpacked before it can still be used',
  async (_what, spoil, reason) => {
    const last = unpackArchive(archive, programs);
    await pack('second');
    writeFileSync(archive, spoil(readFileSync(archive)));
    expect(() => checkArchive(archive)).toThrow(reason);
    expect(() => unpackArchive(archive, programs)).toThrow(reason);
    expect(lastUnpacked(programs)).toBe(last);
  },
);

test('removeOlder keeps folders that contain no unpacked archive', async () => {
  mkdirSync(join(programs, 'service'), { recursive: true });
  await removeOlder(join(programs, 'app'));
  expect(readdirSync(programs)).toEqual(['service']);
});
