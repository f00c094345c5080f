import { mkdirSync, mkdtempSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { layOut, removeOthers, writeArchive } from './resource-archive';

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
  await removeOthers(second);
  expect(readdirSync(programs)).toEqual([second.slice(programs.length + 1)]);
});

test('a file that is gone or cut off is laid out again', () => {
  truncateSync(join(layOut(archive, programs), 'main.js'), 2);
  expect(mainOf(layOut(archive, programs))).toBe('first');
});

test('a damaged archive leaves nothing that counts as laid out', () => {
  const bytes = readFileSync(archive);
  writeFileSync(archive, bytes.fill(0, bytes.length - 2));
  expect(() => layOut(archive, programs)).toThrow('main.js is damaged');
  writeFileSync(archive, bytes.subarray(0, -3));
  expect(() => layOut(archive, programs)).toThrow('cut off');
});

test('folders of other names stay', async () => {
  mkdirSync(join(programs, 'service'), { recursive: true });
  await removeOthers(join(programs, 'app'));
  expect(readdirSync(programs)).toEqual(['service']);
});
