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
import { namesInZip } from './archivers';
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

const at = (...names: string[]) => join(folder, ...names);
function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), text);
  }
}
/** Every file below, with its text. */
function read(name: string): Record<string, string> {
  const files = readdirSync(at(name), { recursive: true, withFileTypes: true }).filter(entry =>
    entry.isFile(),
  );
  return Object.fromEntries(
    files
      .map(entry => join(entry.parentPath, entry.name))
      .sort()
      .map(path => [path.slice(at(name).length + 1).replaceAll('\\', '/'), readFileSync(path, 'utf8')]),
  );
}

const course = { 'course/index.html': '<p>', 'course/图片/a.png': 'png', 'course/b/c/d': '' };

test.each(['zip', 'sb3', 'tar', 'tgz'])('a folder packed as %s is unpacked unchanged', async kind => {
  write(course);
  mkdirSync(at('course/empty'));
  symlinkSync('/etc/hostname', at('course/link'));
  await compress(at('course'), at(`p.${kind}`), kind);
  await decompress(at(`p.${kind}`), at('whole'));
  expect(read('whole')).toEqual(course);
  expect(readdirSync(at('whole/course'))).toContain('empty');

  await decompress(at(`p.${kind}`), at('flat'), { ignoreBase: true });
  expect(read('flat')).toEqual({ 'b/c/d': '', 'index.html': '<p>', '图片/a.png': 'png' });
  expect(readdirSync(folder).sort()).toEqual(['course', 'flat', `p.${kind}`, 'whole']);
});

test('gzip packs single files, but no folders', async () => {
  write({ 'signals.txt': 'data', 'folder/x': '' });
  await compress(at('signals.txt'), at('signals.txt.gzip'), 'gzip');
  await decompress(at('signals.txt.gzip'), at('out'));
  expect(read('out')).toEqual({ 'signals.txt': 'data' });
  await expect(compress(at('folder'), at('folder.gzip'), 'gzip')).rejects.toThrow();
  expect(readdirSync(folder)).not.toContain('folder.gzip');
});

test('unknown archive types are neither packed nor unpacked', async () => {
  write({ a: '1', 'p.rar': '' });
  await compress(at('a'), at('a.rar'), 'rar');
  await decompress(at('p.rar'), at('out'));
  expect(readdirSync(folder).sort()).toEqual(['a', 'p.rar']);
});

test("ignoreBase leaves out only the archive's own top folder, whatever the target already contains", async () => {
  write({
    'pack/new/x': '2',
    'pack/pack/inner': '3',
    'target/a-first/old': '1',
    'target/new/y': '1',
    'target/new/x': '1',
  });
  await compress(at('pack'), at('p.zip'));
  await decompress(at('p.zip'), at('target'), { ignoreBase: true });
  expect(read('target')).toEqual({ 'a-first/old': '1', 'new/x': '2', 'new/y': '1', 'pack/inner': '3' });
});

test.each(['content', '内容'])(
  'ignoreBase leaves out the top folder "%s" even if macOS has added entries beside it',
  async top => {
    const added = { '__MACOSX/a': '2', '.DS_Store': '3' };
    write(
      Object.fromEntries(Object.entries({ [`${top}/x`]: '1', ...added }).map(([k, v]) => [`packed/${k}`, v])),
    );
    await compress(at('packed'), at('p.zip'), 'zip', { ignoreBase: true });
    await decompress(at('p.zip'), at('out'), { ignoreBase: true });
    expect(read('out')).toEqual({ x: '1', ...added });
  },
);

test('two archives unpacked into one folder at once both arrive', async () => {
  write({ 'a/1': '1', 'b/2': '2' });
  await Promise.all(['a', 'b'].map(name => compress(at(name), at(`${name}.zip`))));
  await Promise.all(['a', 'b'].map(name => decompress(at(`${name}.zip`), at('out'))));
  expect(read('out')).toEqual({ 'a/1': '1', 'b/2': '2' });
});

const SAYS_UTF8 = 0x800;

/** A zip of one stored entry, with any name and mode. */
function zipOf(name: string | Buffer, content: string, mode = 0o100644, flags = SAYS_UTF8): Buffer {
  const [path, data] = [Buffer.from(name as string), Buffer.from(content)];
  const common = Buffer.alloc(26);
  common.writeUInt16LE(20, 0);
  common.writeUInt16LE(flags, 2);
  common.writeUInt32LE(crc32(data), 10);
  common.writeUInt32LE(data.length, 14);
  common.writeUInt32LE(data.length, 18);
  common.writeUInt16LE(path.length, 22);
  const local = Buffer.concat([Buffer.from('PK\x03\x04'), common, path, data]);
  const rest = Buffer.alloc(14);
  rest.writeUInt32LE((mode << 16) >>> 0, 6);
  const central = Buffer.concat([Buffer.from('PK\x01\x02\x14\x03'), common, rest, path]);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(1, 4);
  end.writeUInt16LE(1, 6);
  end.writeUInt32LE(central.length, 8);
  end.writeUInt32LE(local.length, 12);
  return Buffer.concat([local, central, Buffer.from('PK\x05\x06'), end]);
}

test.each([
  ['packed on a Chinese Windows', Buffer.from('bfcebcfe5c815c2e747874', 'hex'), '课件/乗.txt'],
  ['packed elsewhere', Buffer.from('课件/乗.txt'), '课件/乗.txt'],
])(
  'file names are read correctly from a zip that was %s and does not state their encoding',
  async (_where, name, expected) => {
    writeFileSync(at('p.zip'), zipOf(name, 'x', undefined, 0));
    expect(await namesInZip(at('p.zip'))).toEqual([expected]);
    await decompress(at('p.zip'), at('target'));
    expect(read('target')).toEqual({ [expected]: 'x' });
  },
);

test('a file that was read-only when it was zipped can be changed after unpacking', async () => {
  writeFileSync(at('p.zip'), zipOf('model.json', 'x', 0o100444));
  await decompress(at('p.zip'), at('target'));
  expect(statSync(at('target/model.json')).mode & 0o200).toBeTruthy();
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
  writeFileSync(at('evil.zip'), zipOf('fine', 'x'));
  await decompress(at('evil.zip'), at('in/fine'));
  writeFileSync(at('evil.zip'), zipOf(name, '/etc', mode));
  await expect(decompress(at('evil.zip'), at('in/target'))).rejects.toThrow();
  expect(read('in')).toEqual({ 'fine/fine': 'x' });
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
    writeFileSync(at('evil.tar'), Buffer.concat([header.block!, Buffer.alloc(1024)]));
    await expect(decompress(at('evil.tar'), at('in/target'))).rejects.toThrow();
    expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['evil.tar', 'in']);
  },
);

test.each(['zip', 'tar', 'tgz'])('a %s that was cut off fails and changes nothing', async kind => {
  write({ 'a/1': 'x'.repeat(100_000), 'target/old': '1' });
  await compress(at('a'), at(`p.${kind}`), kind);
  const whole = readFileSync(at(`p.${kind}`));
  writeFileSync(at(`p.${kind}`), whole.subarray(0, whole.length / 2));
  await expect(decompress(at(`p.${kind}`), at('target'))).rejects.toThrow();
  expect(read('target')).toEqual({ old: '1' });
});

test('a zip in which a file was damaged on the disk fails and leaves nothing', async () => {
  const zip = zipOf('theme.json', 'content');
  zip.fill(0, zip.indexOf('content'), zip.indexOf('content') + 4);
  writeFileSync(at('p.zip'), zip);
  await expect(decompress(at('p.zip'), at('target'))).rejects.toThrow('damaged');
  expect(readdirSync(folder)).toEqual(['p.zip']);
});

test.each(['zip', 'tar', 'tgz', 'gzip'])('a %s that does not fit on the disk is not unpacked', async kind => {
  write({ a: '0'.repeat(100_000), 'target/old': '1' });
  await compress(at('a'), at(`p.${kind}`), kind);
  freeBytes = 150_000;
  await expect(decompress(at(`p.${kind}`), at('target'))).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(readdirSync(folder).sort()).toEqual(['a', `p.${kind}`, 'target']);
  expect(read('target')).toEqual({ old: '1' });
});
