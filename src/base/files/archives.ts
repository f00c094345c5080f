/** Packing and unpacking. An archive appears whole or not at all; nothing is unpacked outside its target folder. */
import { createReadStream, createWriteStream, Stats } from 'node:fs';
import { lstat, mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, extname, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip, createGzip } from 'node:zlib';
import * as tar from 'tar';
import { openPromise } from 'yauzl';
import { ZipFile } from 'yazl';
import { rename, rm } from '../../shell/tools/held-files';
import { FolderLog } from '../log/logger';
import { failureText } from '../tools/failures';
import { Turns } from '../tools/keyed-queue';
import { existenceKind } from './file-system';
import { unzip } from './unzip';
import { nameOfEntry } from './zip-names';

export type ArchiveKind = 'tar' | 'gzip' | 'tgz' | 'zip' | 'sb3';

interface Archiver {
  pack(source: string, archive: string, ignoreBase: boolean): Promise<void>;
  unpack(archive: string, folder: string): Promise<void>;
}

const zip: Archiver = { pack: packZip, unpack: unzip };

const archivers: Readonly<Record<ArchiveKind, Archiver>> = {
  tar: { pack: packTar, unpack: unpackTar },
  gzip: { pack: packGzip, unpack: unpackGzip },
  tgz: { pack: (...given) => packTar(...given, true), unpack: unpackTar },
  zip,
  sb3: zip,
};

const archiverOf = (kind: string) =>
  Object.hasOwn(archivers, kind) ? archivers[kind as ArchiveKind] : undefined;

/** Packs a file, or a folder under its own name or, with `ignoreBase`, only what it holds. An unknown kind does nothing. */
export async function compress(
  source: string,
  target: string,
  ext: string = 'zip',
  { ignoreBase = false }: Pick<DecompressOptions, 'ignoreBase'> = {},
): Promise<void> {
  const archiver = archiverOf(ext);
  if (!archiver) return;
  const beside = `${target}.new`;
  try {
    await archiver.pack(source, beside, ignoreBase);
    await rename(beside, target);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

export interface DecompressOptions {
  /** Unpacks what the archive's top folder holds, without the folder. */
  ignoreBase?: boolean;
  /** Where the name's extension doesn't tell. */
  kind?: ArchiveKind;
}

/** By target folder: those who unpack into the same one share the folder beside it. */
const turns = new Turns();

/** Unpacks over what the target folder holds. An unknown kind of archive does nothing. */
export async function decompress(
  source: string,
  target: string,
  options: DecompressOptions = {},
): Promise<void> {
  const archiver = archiverOf(options.kind ?? extname(source).slice(1));
  if (!archiver) return;
  await turns.take(target, () => unpackOver(archiver, source, target, options.ignoreBase));
}

async function unpackOver(
  archiver: Archiver,
  source: string,
  target: string,
  ignoreBase = false,
): Promise<void> {
  const beside = `${target.replace(/[\\/]+$/, '')}.unpacking`;
  await rm(beside, { recursive: true, force: true });
  try {
    await mkdir(beside, { recursive: true });
    await archiver.unpack(source, beside);
    const top = ignoreBase ? await topFolder(beside) : undefined;
    await layOver(beside, target, top);
    if (top) await layOver(join(beside, top), target);
  } finally {
    await rm(beside, { recursive: true, force: true });
  }
}

/** The first entry in case-insensitive order of names. */
async function topFolder(folder: string): Promise<string | undefined> {
  const order = (name: string) => name.toLowerCase();
  const entries = await readdir(folder, { withFileTypes: true });
  const first = entries.sort((a, b) => (order(a.name) < order(b.name) ? -1 : 1))[0];
  return first?.isDirectory() ? first.name : undefined;
}

/** Moves a folder's entries over those of another; folders of the same name are joined. */
export async function layOver(from: string, to: string, except?: string): Promise<void> {
  await mkdir(to, { recursive: true });
  for (const entry of await readdir(from, { withFileTypes: true })) {
    if (entry.name === except) continue;
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    const present = existenceKind(target);
    if (entry.isDirectory() && present === 'dir') {
      await layOver(source, target);
    } else {
      if (present) await rm(target, { recursive: true });
      await rename(source, target);
    }
  }
}

async function packTar(source: string, archive: string, ignoreBase: boolean, gzip = false): Promise<void> {
  const filter = (_path: string, entry: object) => !(entry instanceof Stats && entry.isSymbolicLink());
  const [cwd, name] = ignoreBase ? [source, '.'] : [dirname(source), basename(source)];
  // "./" since a name that begins with "@" would mean an archive to take over.
  await tar.create({ file: archive, cwd, gzip, filter, portable: true }, [`./${name}`]);
}

/** Links could lead out of the folder, and no package of the service has any: an archive with one is refused. */
async function unpackTar(archive: string, folder: string): Promise<void> {
  let link = '';
  const filter = (path: string, entry: object) => {
    if ('type' in entry && entry.type === 'SymbolicLink') link = path;
    return !link;
  };
  await tar.extract({ file: archive, cwd: folder, strict: true, filter });
  if (link) throw new Error(`"${link}" is a link, which archives may not hold`);
}

async function packGzip(source: string, archive: string): Promise<void> {
  await pipeline(createReadStream(source), createGzip(), createWriteStream(archive));
}

async function unpackGzip(archive: string, folder: string): Promise<void> {
  const target = join(folder, basename(archive, extname(archive)));
  await pipeline(createReadStream(archive), createGunzip(), createWriteStream(target));
}

async function packZip(source: string, archive: string, ignoreBase: boolean): Promise<void> {
  const entries = await listTree(source, ignoreBase ? '' : basename(source));
  const file = new ZipFile();
  // The library tells its failures apart from the stream that it fills.
  file.on('error', error => file.outputStream.emit('error', error));
  for (const { path, name, isFolder, mtime, mode } of entries) {
    if (isFolder) file.addEmptyDirectory(name, { mtime, mode });
    // Read as a stream instead of as a file of known size: logs grow while they are packed.
    else file.addReadStreamLazy(name, { mtime, mode }, give => give(null, createReadStream(path)));
  }
  file.end();
  await pipeline(file.outputStream, createWriteStream(archive));
}

interface TreeEntry {
  path: string;
  /** In the archive. */
  name: string;
  isFolder: boolean;
  mtime: Date;
  mode: number;
}

/** Files and folders; links are left out, as no archive may hold them. */
async function listTree(path: string, name: string): Promise<TreeEntry[]> {
  const found = await lstat(path);
  const entry = { path, name, isFolder: found.isDirectory(), mtime: found.mtime, mode: found.mode };
  if (!entry.isFolder) return found.isFile() ? [entry] : [];
  const children = await Promise.all(
    (await readdir(path)).map(child => listTree(join(path, child), posix.join(name, child))),
  );
  return [name ? entry : [], children].flat(2);
}

export async function namesInZip(archive: string): Promise<string[]> {
  const names: string[] = [];
  const zip = await openPromise(archive, { decodeStrings: false });
  for await (const entry of zip.eachEntry()) names.push(nameOfEntry(entry));
  return names;
}

/** Packs folders for callers who want no outcome. */
export class ZipHelper {
  /** Into a file of the folder's name with ".zip", beside the folder. */
  async zip(target: string, done?: () => void): Promise<void> {
    try {
      FolderLog.info('添加', target);
      await compress(target, `${target}.zip`, 'zip', { ignoreBase: true });
      FolderLog.info('文件写入到Zip包,开始执行回调');
      done?.();
    } catch (error) {
      FolderLog.info(`文件压缩执行错误， 错误详情: ${failureText(error)}`);
    }
  }

  unzip(_target: string): never {
    throw new Error('Method not implemented.');
  }
}

export const zipHelper = new ZipHelper();
