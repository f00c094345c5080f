/** Packs and unpacks archives, with one `Archiver` for each kind. */
import { createReadStream, createWriteStream, Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, extname, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip, createGzip } from 'node:zlib';
import * as tar from 'tar';
import { openPromise } from 'yauzl';
import { ZipFile } from 'yazl';
import { createSpaceReserver } from './disk-space-guard';
import { unzip } from './unzip';
import { nameOfEntry } from './zip-names';

export type ArchiveKind = 'tar' | 'gzip' | 'tgz' | 'zip' | 'sb3';

export interface Archiver {
  pack(source: string, archivePath: string, ignoreBase: boolean): Promise<void>;
  unpack(archivePath: string, folder: string): Promise<void>;
}

const zip: Archiver = { pack: packZip, unpack: unzip };

export const archivers: Readonly<Record<ArchiveKind, Archiver>> = {
  tar: { pack: packTar, unpack: unpackTar },
  gzip: { pack: packGzip, unpack: unpackGzip },
  tgz: { pack: (...args) => packTar(...args, true), unpack: unpackTar },
  zip,
  sb3: zip,
};

async function packTar(
  source: string,
  archivePath: string,
  ignoreBase: boolean,
  gzip = false,
): Promise<void> {
  const filter = (_path: string, entry: object) => !(entry instanceof Stats && entry.isSymbolicLink());
  const [cwd, name] = ignoreBase ? [source, '.'] : [dirname(source), basename(source)];
  // "./", because the library takes a name that begins with "@" for another archive, whose entries it copies.
  await tar.create({ file: archivePath, cwd, gzip, filter, portable: true }, [`./${name}`]);
}

/** Refuses an archive with a symbolic link: it could lead out of the folder, and packages of the service have none. */
async function unpackTar(archivePath: string, folder: string): Promise<void> {
  const reserveSpace = createSpaceReserver(folder);
  let refusal: unknown;
  const filter = (path: string, entry: tar.ReadEntry | Stats) => {
    try {
      if ('type' in entry && entry.type === 'SymbolicLink')
        throw new Error(`"${path}" is a link, which archives may not hold`);
      reserveSpace(entry.size);
    } catch (error) {
      refusal ??= error;
    }
    return !refusal;
  };
  await tar.extract({ file: archivePath, cwd: folder, strict: true, filter });
  if (refusal) throw refusal;
}

async function packGzip(source: string, archivePath: string): Promise<void> {
  await pipeline(createReadStream(source), createGzip(), createWriteStream(archivePath));
}

async function unpackGzip(archivePath: string, folder: string): Promise<void> {
  const target = join(folder, basename(archivePath, extname(archivePath)));
  const reserveSpace = createSpaceReserver(folder);
  const checkSpace = async function* (pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      reserveSpace(piece.length);
      yield piece;
    }
  };
  await pipeline(createReadStream(archivePath), createGunzip(), checkSpace, createWriteStream(target));
}

async function packZip(source: string, archivePath: string, ignoreBase: boolean): Promise<void> {
  const entries = await listTree(source, ignoreBase ? '' : basename(source));
  const zipFile = new ZipFile();
  // The library reports errors on the `ZipFile`, not on its output stream.
  zipFile.on('error', error => zipFile.outputStream.emit('error', error));
  for (const { path, name, isFolder, mtime, mode } of entries) {
    if (isFolder) zipFile.addEmptyDirectory(name, { mtime, mode });
    // Read as a stream instead of as a file of known size: logs grow while they are packed.
    else zipFile.addReadStreamLazy(name, { mtime, mode }, callback => callback(null, createReadStream(path)));
  }
  zipFile.end();
  await pipeline(zipFile.outputStream, createWriteStream(archivePath));
}

interface TreeEntry {
  path: string;
  /** Path in the archive. */
  name: string;
  isFolder: boolean;
  mtime: Date;
  mode: number;
}

/** Files and folders; links are left out, as no archive may hold them. */
async function listTree(path: string, name: string): Promise<TreeEntry[]> {
  const stats = await lstat(path);
  const entry = { path, name, isFolder: stats.isDirectory(), mtime: stats.mtime, mode: stats.mode };
  if (!entry.isFolder) return stats.isFile() ? [entry] : [];
  const children = await Promise.all(
    (await readdir(path)).map(child => listTree(join(path, child), posix.join(name, child))),
  );
  return [name ? entry : [], children].flat(2);
}

export async function listZipNames(archivePath: string): Promise<string[]> {
  const names: string[] = [];
  const zipFile = await openPromise(archivePath, { decodeStrings: false });
  for await (const entry of zipFile.eachEntry()) names.push(nameOfEntry(entry));
  return names;
}
