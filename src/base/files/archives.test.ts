import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { crc32 } from 'node:zlib';
import * as tar from 'tar';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listZipNames } from './archivers';
import { compress, decompress } from './archives';

/** On the disk that everything is unpacked to. */
let freeBytes: number;
vi.mock('node:fs', async original => ({
  ...(await original<object>()),
  statfsSync: () => ({ bavail: freeBytes, bsize: 1 }),
}));

let folder: string;
beforeEach(() => {
  freeBytes = 1e12;
  folder = mkdtempSync(join(tmpdir(), 'velmora-archive-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const pathTo = (...names: string[]) => join(folder, ...names);
function writeFiles(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(pathTo(name)), { recursive: true });
    writeFileSync(pathTo(name), text);
  }
}
/** Every file below, with its text. */
function readTree(name: string): Record<string, string> {
  const files = readdirSync(pathTo(name), { recursive: true, withFileTypes: true }).filter(entry =>
    entry.isFile(),
  );
  return Object.fromEntries(
    files
      .map(entry => join(entry.parentPath, entry.name))
      .sort()
      .map(path => [path.slice(pathTo(name).length + 1).replaceAll('\\', '/'), readFileSync(path, 'utf8')]),
  );
}

const courseFiles = { 'course/index.html': '<p>', 'course/图片/a.png': 'png', 'course/b/c/d': '' };

test.each(['zip', 'sb3', 'tar', 'tgz'])('a folder packed as %s is unpacked unchanged', async kind => {
  writeFiles(courseFiles);
  mkdirSync(pathTo('course/empty'));
  symlinkSync('/etc/hostname', pathTo('course/link'));
  await compress(pathTo('course'), pathTo(`p.${kind}`), kind);
  await decompress(pathTo(`p.${kind}`), pathTo('whole'));
  expect(readTree('whole')).toEqual(courseFiles);
  expect(readdirSync(pathTo('whole/course'))).toContain('empty');

  await decompress(pathTo(`p.${kind}`), pathTo('flat'), { ignoreBase: true });
  expect(readTree('flat')).toEqual({ 'b/c/d': '', 'index.html': '<p>', '图片/a.png': 'png' });
  expect(readdirSync(folder).sort()).toEqual(['course', 'flat', `p.${kind}`, 'whole']);
});

test('gzip packs single files, but no folders', async () => {
  writeFiles({ 'signals.txt': 'data', 'folder/x': '' });
  await compress(pathTo('signals.txt'), pathTo('signals.txt.gzip'), 'gzip');
  await decompress(pathTo('signals.txt.gzip'), pathTo('out'));
  expect(readTree('out')).toEqual({ 'signals.txt': 'data' });
  await expect(compress(pathTo('folder'), pathTo('folder.gzip'), 'gzip')).rejects.toThrow();
  expect(readdirSync(folder)).not.toContain('folder.gzip');
});

test('unknown archive types are neither packed nor unpacked', async () => {
  writeFiles({ a: '1', 'p.rar': '' });
  await compress(pathTo('a'), pathTo('a.rar'), 'rar');
  await decompress(pathTo('p.rar'), pathTo('out'));
  expect(readdirSync(folder).sort()).toEqual(['a', 'p.rar']);
});

test("ignoreBase leaves out only the archive's own top folder, whatever the target already contains", async () => {
  writeFiles({
    'pack/new/x': '2',
    'pack/pack/inner': '3',
    'target/a-first/old': '1',
    'target/new/y': '1',
    'target/new/x': '1',
  });
  await compress(pathTo('pack'), pathTo('p.zip'));
  await decompress(pathTo('p.zip'), pathTo('target'), { ignoreBase: true });
  expect(readTree('target')).toEqual({ 'a-first/old': '1', 'new/x': '2', 'new/y': '1', 'pack/inner': '3' });
});

test.each(['content', '内容'])(
  'ignoreBase leaves out the top folder "%s" even if macOS has added entries beside it',
  async topFolder => {
    const macEntries = { '__MACOSX/a': '2', '.DS_Store': '3' };
    writeFiles(
      Object.fromEntries(
        Object.entries({ [`${topFolder}/x`]: '1', ...macEntries }).map(([k, v]) => [`packed/${k}`, v]),
      ),
    );
    await compress(pathTo('packed'), pathTo('p.zip'), 'zip', { ignoreBase: true });
    await decompress(pathTo('p.zip'), pathTo('out'), { ignoreBase: true });
    expect(readTree('out')).toEqual({ x: '1', ...macEntries });
  },
);

test('two archives unpacked into one folder at once both arrive', async () => {
  writeFiles({ 'a/1': '1', 'b/2': '2' });
  await Promise.all(['a', 'b'].map(name => compress(pathTo(name), pathTo(`${name}.zip`))));
  await Promise.all(['a', 'b'].map(name => decompress(pathTo(`${name}.zip`), pathTo('out'))));
  expect(readTree('out')).toEqual({ 'a/1': '1', 'b/2': '2' });
});

const UTF8_FLAG = 0x800;

/** A zip of one stored entry, with any name and mode. */
function createZip(name: string | Buffer, content: string, mode = 0o100644, flags = UTF8_FLAG): Buffer {
  const [path, data] = [Buffer.from(name as string), Buffer.from(content)];
  const commonFields = Buffer.alloc(26);
  commonFields.writeUInt16LE(20, 0);
  commonFields.writeUInt16LE(flags, 2);
  commonFields.writeUInt32LE(crc32(data), 10);
  commonFields.writeUInt32LE(data.length, 14);
  commonFields.writeUInt32LE(data.length, 18);
  commonFields.writeUInt16LE(path.length, 22);
  const fileRecord = Buffer.concat([Buffer.from('PK\x03\x04'), commonFields, path, data]);
  const folderFields = Buffer.alloc(14);
  folderFields.writeUInt32LE((mode << 16) >>> 0, 6);
  const folderRecord = Buffer.concat([Buffer.from('PK\x01\x02\x14\x03'), commonFields, folderFields, path]);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(1, 4);
  end.writeUInt16LE(1, 6);
  end.writeUInt32LE(folderRecord.length, 8);
  end.writeUInt32LE(fileRecord.length, 12);
  return Buffer.concat([fileRecord, folderRecord, Buffer.from('PK\x05\x06'), end]);
}

test.each([
  ['packed on a Chinese Windows', Buffer.from('bfcebcfe5c815c2e747874', 'hex'), '课件/乗.txt'],
  ['packed elsewhere', Buffer.from('课件/乗.txt'), '课件/乗.txt'],
])(
  'file names are read correctly from a zip that was %s and does not state their encoding',
  async (_where, name, expected) => {
    writeFileSync(pathTo('p.zip'), createZip(name, 'x', undefined, 0));
    expect(await listZipNames(pathTo('p.zip'))).toEqual([expected]);
    await decompress(pathTo('p.zip'), pathTo('target'));
    expect(readTree('target')).toEqual({ [expected]: 'x' });
  },
);

test('a file that was read-only when it was zipped can be changed after unpacking', async () => {
  writeFileSync(pathTo('p.zip'), createZip('model.json', 'x', 0o100444));
  await decompress(pathTo('p.zip'), pathTo('target'));
  expect(statSync(pathTo('target/model.json')).mode & 0o200).toBeTruthy();
});

test.each([
  ['../escaped'],
  ['a/../../escaped'],
  ['/tmp/velmora-escaped'],
  ['..\\escaped'],
  ['C:\\escaped'],
  ['C:/escaped'],
  ['link', 0o120777],
])('a zip with the entry "%s" is refused', async (name, mode?: number) => {
  writeFileSync(pathTo('evil.zip'), createZip('fine', 'x'));
  await decompress(pathTo('evil.zip'), pathTo('in/fine'));
  writeFileSync(pathTo('evil.zip'), createZip(name, '/etc', mode));
  await expect(decompress(pathTo('evil.zip'), pathTo('in/target'))).rejects.toThrow();
  expect(readTree('in')).toEqual({ 'fine/fine': 'x' });
  expect(readdirSync(folder).sort()).toEqual(['evil.zip', 'in']);
});

test.each(['../escaped', '/tmp/velmora-escaped', 'link', 'hard'])(
  'a tar with the entry "%s" is refused',
  async path => {
    const type = { link: 'SymbolicLink', hard: 'Link' }[path] ?? 'File';
    const header = new tar.Header({
      path,
      type: type as 'File',
      size: 0,
      mode: 0o644,
      linkpath: '../../../etc/hostname',
    });
    header.encode();
    writeFileSync(pathTo('evil.tar'), Buffer.concat([header.block!, Buffer.alloc(1024)]));
    await expect(decompress(pathTo('evil.tar'), pathTo('in/target'))).rejects.toThrow();
    expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['evil.tar', 'in']);
  },
);

test.each(['zip', 'tar', 'tgz'])('a %s that was cut off fails and changes nothing', async kind => {
  writeFiles({ 'a/1': 'x'.repeat(100_000), 'target/old': '1' });
  await compress(pathTo('a'), pathTo(`p.${kind}`), kind);
  const whole = readFileSync(pathTo(`p.${kind}`));
  writeFileSync(pathTo(`p.${kind}`), whole.subarray(0, whole.length / 2));
  await expect(decompress(pathTo(`p.${kind}`), pathTo('target'))).rejects.toThrow();
  expect(readTree('target')).toEqual({ old: '1' });
});

test('a zip in which a file was damaged on the disk fails and leaves nothing', async () => {
  const zip = createZip('theme.json', 'content');
  zip.fill(0, zip.indexOf('content'), zip.indexOf('content') + 4);
  writeFileSync(pathTo('p.zip'), zip);
  await expect(decompress(pathTo('p.zip'), pathTo('target'))).rejects.toThrow('damaged');
  expect(readdirSync(folder)).toEqual(['p.zip']);
});

test.each(['zip', 'tar', 'tgz', 'gzip'])('a %s that does not fit on the disk is not unpacked', async kind => {
  writeFiles({ a: '0'.repeat(100_000), 'target/old': '1' });
  await compress(pathTo('a'), pathTo(`p.${kind}`), kind);
  freeBytes = 150_000;
  await expect(decompress(pathTo(`p.${kind}`), pathTo('target'))).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(readdirSync(folder).sort()).toEqual(['a', `p.${kind}`, 'target']);
  expect(readTree('target')).toEqual({ old: '1' });
});
