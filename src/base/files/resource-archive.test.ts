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
import { checkArchive, lastLaidOut, layOut, removeOlder, writeArchive } from './resource-archive';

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

test('an archive is laid out once, and each has its own folder', async () => {
  const first = layOut(archive, programs);
  expect(readdirSync(join(first, 'static'))).toEqual(['图.svg']);
  expect(layOut(archive, programs)).toBe(first);
  await pack('second');
  const second = layOut(archive, programs);
  expect([mainOf(first), mainOf(second)]).toEqual(['first', 'second']);
  utimesSync(join(first, 'archive.json'), 1, 1);
  expect(lastLaidOut(programs)).toBe(second);
  await removeOlder(first);
  expect(readdirSync(programs)).toHaveLength(2);
  await removeOlder(second);
  expect(readdirSync(programs)).toEqual([basename(second)]);
});

test('a file that is gone or cut off is laid out again', () => {
  truncateSync(join(layOut(archive, programs), 'main.js'), 2);
  expect(lastLaidOut(programs)).toBeUndefined();
  expect(mainOf(layOut(archive, programs))).toBe('first');
});

test.each([
  ['a changed file', (bytes: Buffer) => bytes.fill(0, bytes.length - 2), 'main.js is damaged'],
  ['a missing end', (bytes: Buffer) => bytes.subarray(0, -3), 'cut off'],
  ['more than its files', (bytes: Buffer) => Buffer.concat([bytes, bytes]), 'longer'],
  ['a part of its header', (bytes: Buffer) => bytes.subarray(0, 9), 'cut off'],
  ['nothing', () => Buffer.alloc(0), 'cut off'],
])(
  'an archive with %s is refused, and the program before it is still there',
  async (_what, spoil, reason) => {
    const last = layOut(archive, programs);
    await pack('second');
    writeFileSync(archive, spoil(readFileSync(archive)));
    expect(() => checkArchive(archive)).toThrow(reason);
    expect(() => layOut(archive, programs)).toThrow(reason);
    expect(lastLaidOut(programs)).toBe(last);
  },
);

test('folders of other names stay', async () => {
  mkdirSync(join(programs, 'service'), { recursive: true });
  await removeOlder(join(programs, 'app'));
  expect(readdirSync(programs)).toEqual(['service']);
});
