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
  findFallbackProgram,
  removeDamagedFiles,
  removeProgramsOlderThan,
  unpackArchive,
  writeArchive,
} from './resource-archive';

vi.mock('node:fs', { spy: true });

let folder: string;
let archivePath: string;
let parentFolder: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'archive '));
  archivePath = join(folder, 'app.asar');
  parentFolder = join(folder, '程序');
  mkdirSync(join(folder, 'built/static'), { recursive: true });
  await pack('first');
});
afterEach(() => rm(folder, { recursive: true }));

async function pack(text: string) {
  writeFileSync(join(folder, 'built/main.js'), text);
  writeFileSync(join(folder, 'built/static/图.svg'), '');
  await writeArchive(archivePath, join(folder, 'built'), ['main.js', 'static/图.svg']);
}

const fillWithZeros = (path: string) => writeFileSync(path, Buffer.alloc(statSync(path).size));
const mainScriptOf = (programFolder: string) => readFileSync(join(programFolder, 'main.js'), 'utf8');

test('each archive is unpacked once into a folder of its own, and older folders can be removed', async () => {
  const firstFolder = unpackArchive(archivePath, parentFolder);
  expect(readdirSync(join(firstFolder, 'static'))).toEqual(['图.svg']);
  expect(unpackArchive(archivePath, parentFolder)).toBe(firstFolder);
  await pack('second');
  const secondFolder = unpackArchive(archivePath, parentFolder);
  expect([mainScriptOf(firstFolder), mainScriptOf(secondFolder)]).toEqual(['first', 'second']);
  utimesSync(join(firstFolder, 'archive.json'), 1, 1);
  expect(findFallbackProgram(parentFolder)).toBe(secondFolder);
  await removeProgramsOlderThan(firstFolder);
  expect(readdirSync(parentFolder)).toHaveLength(2);
  await removeProgramsOlderThan(secondFolder);
  expect(readdirSync(parentFolder)).toEqual([basename(secondFolder)]);
});

test.each<[what: string, damage: (programFolder: string) => void]>([
  [
    'one of its unpacked files is truncated',
    programFolder => truncateSync(join(programFolder, 'main.js'), 2),
  ],
  ['its list has lost its content', programFolder => fillWithZeros(join(programFolder, 'archive.json'))],
])('an archive is unpacked again if %s', (_what, damage) => {
  damage(unpackArchive(archivePath, parentFolder));
  expect(findFallbackProgram(parentFolder)).toBeUndefined();
  expect(mainScriptOf(unpackArchive(archivePath, parentFolder))).toBe('first');
});

test('a file that the disk can no longer read is deleted, and so unpacked again', async () => {
  const programFolder = unpackArchive(archivePath, parentFolder);
  const realFs = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.mocked(readFileSync).mockImplementation((path, options) => {
    if (path !== join(programFolder, 'main.js')) return realFs.readFileSync(path, options);
    throw Object.assign(new Error('a bad sector'), { code: 'EIO' });
  });
  removeDamagedFiles(programFolder);
  vi.mocked(readFileSync).mockReset();
  expect(readdirSync(programFolder)).not.toContain('main.js');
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
    const lastFolder = unpackArchive(archivePath, parentFolder);
    await pack('second');
    writeFileSync(archivePath, spoil(readFileSync(archivePath)));
    expect(() => checkArchive(archivePath)).toThrow(reason);
    expect(() => unpackArchive(archivePath, parentFolder)).toThrow(reason);
    expect(findFallbackProgram(parentFolder)).toBe(lastFolder);
  },
);

test('removeProgramsOlderThan keeps folders that contain no unpacked archive', async () => {
  mkdirSync(join(parentFolder, 'service'), { recursive: true });
  await removeProgramsOlderThan(join(parentFolder, 'app'));
  expect(readdirSync(parentFolder)).toEqual(['service']);
});
