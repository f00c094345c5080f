import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  checkArchive,
  fallbackProgram,
  removeDamaged,
  removeProgramsOlderThan,
  unpackArchive,
  writeArchive,
} from './resource-archive';

vi.mock('node:fs', { spy: true });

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

const lose = (path: string) => writeFileSync(path, Buffer.alloc(statSync(path).size));
const mainOf = (program: string) => readFileSync(join(program, 'main.js'), 'utf8');

test('each archive is unpacked once into a folder of its own, and older folders can be removed', async () => {
  const first = unpackArchive(archive, programs);
  expect(readdirSync(join(first, 'static'))).toEqual(['图.svg']);
  expect(unpackArchive(archive, programs)).toBe(first);
  await pack('second');
  const second = unpackArchive(archive, programs);
  expect([mainOf(first), mainOf(second)]).toEqual(['first', 'second']);
  utimesSync(join(first, 'archive.json'), 1, 1);
  expect(fallbackProgram(programs)).toBe(second);
  await removeProgramsOlderThan(first);
  expect(readdirSync(programs)).toHaveLength(2);
  await removeProgramsOlderThan(second);
  expect(readdirSync(programs)).toEqual([basename(second)]);
});

test.each<[what: string, damage: (program: string) => void]>([
  ['one of its unpacked files is truncated', program => truncateSync(join(program, 'main.js'), 2)],
  ['its list has lost its content', program => lose(join(program, 'archive.json'))],
])('an archive is unpacked again if %s', (_what, damage) => {
  damage(unpackArchive(archive, programs));
  expect(fallbackProgram(programs)).toBeUndefined();
  expect(mainOf(unpackArchive(archive, programs))).toBe('first');
});

test('a file that the disk can no longer read is deleted, and so unpacked again', async () => {
  const program = unpackArchive(archive, programs);
  const real = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.mocked(readFileSync).mockImplementation((path, options) => {
    if (path !== join(program, 'main.js')) return real.readFileSync(path, options);
    throw Object.assign(new Error('a bad sector'), { code: 'EIO' });
  });
  removeDamaged(program);
  vi.mocked(readFileSync).mockReset();
  expect(readdirSync(program)).not.toContain('main.js');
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
    expect(fallbackProgram(programs)).toBe(last);
  },
);

test('removeProgramsOlderThan keeps folders that contain no unpacked archive', async () => {
  mkdirSync(join(programs, 'service'), { recursive: true });
  await removeProgramsOlderThan(join(programs, 'app'));
  expect(readdirSync(programs)).toEqual(['service']);
});
