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
let programsFolder: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'archive '));
  archive = join(folder, 'app.asar');
  programsFolder = join(folder, '程序');
  mkdirSync(join(folder, 'built/static'), { recursive: true });
  await pack('first');
});
afterEach(() => rm(folder, { recursive: true }));

async function pack(text: string) {
  writeFileSync(join(folder, 'built/main.js'), text);
  writeFileSync(join(folder, 'built/static/图.svg'), '');
  await writeArchive(archive, join(folder, 'built'), ['main.js', 'static/图.svg']);
}

const zeroContent = (path: string) => writeFileSync(path, Buffer.alloc(statSync(path).size));
const mainScriptOf = (program: string) => readFileSync(join(program, 'main.js'), 'utf8');

test('each archive is unpacked once into a folder of its own, and older folders can be removed', async () => {
  const firstProgram = unpackArchive(archive, programsFolder);
  expect(readdirSync(join(firstProgram, 'static'))).toEqual(['图.svg']);
  expect(unpackArchive(archive, programsFolder)).toBe(firstProgram);
  await pack('second');
  const secondProgram = unpackArchive(archive, programsFolder);
  expect([mainScriptOf(firstProgram), mainScriptOf(secondProgram)]).toEqual(['first', 'second']);
  utimesSync(join(firstProgram, 'archive.json'), 1, 1);
  expect(fallbackProgram(programsFolder)).toBe(secondProgram);
  await removeProgramsOlderThan(firstProgram);
  expect(readdirSync(programsFolder)).toHaveLength(2);
  await removeProgramsOlderThan(secondProgram);
  expect(readdirSync(programsFolder)).toEqual([basename(secondProgram)]);
});

test.each<[what: string, damage: (program: string) => void]>([
  ['one of its unpacked files is truncated', program => truncateSync(join(program, 'main.js'), 2)],
  ['its list has lost its content', program => zeroContent(join(program, 'archive.json'))],
])('an archive is unpacked again if %s', (_what, damage) => {
  damage(unpackArchive(archive, programsFolder));
  expect(fallbackProgram(programsFolder)).toBeUndefined();
  expect(mainScriptOf(unpackArchive(archive, programsFolder))).toBe('first');
});

test('a file that the disk can no longer read is deleted, and so unpacked again', async () => {
  const program = unpackArchive(archive, programsFolder);
  const realFs = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.mocked(readFileSync).mockImplementation((path, options) => {
    if (path !== join(program, 'main.js')) return realFs.readFileSync(path, options);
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
    const lastProgram = unpackArchive(archive, programsFolder);
    await pack('second');
    writeFileSync(archive, spoil(readFileSync(archive)));
    expect(() => checkArchive(archive)).toThrow(reason);
    expect(() => unpackArchive(archive, programsFolder)).toThrow(reason);
    expect(fallbackProgram(programsFolder)).toBe(lastProgram);
  },
);

test('removeProgramsOlderThan keeps folders that contain no unpacked archive', async () => {
  mkdirSync(join(programsFolder, 'service'), { recursive: true });
  await removeProgramsOlderThan(join(programsFolder, 'app'));
  expect(readdirSync(programsFolder)).toEqual(['service']);
});
