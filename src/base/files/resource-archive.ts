/**
 * The client's resource archive: the header's length in four bytes, the header, which lists the files as JSON text, and
 * their contents in that order. The header holds the digest of every file, so its own digest stands for the archive.
 */
import { createHash } from 'node:crypto';
import { closeSync, mkdirSync, openSync, readSync, statSync, writeFileSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameSync, rm, rmSync } from '../../shell/tools/held-files';

interface ArchivedFile {
  /** From the archive's root, with slashes. */
  path: string;
  size: number;
  sha256: string;
}

const LENGTH = 4;

export async function writeArchive(archive: string, folder: string, paths: string[]): Promise<void> {
  const contents = await Promise.all(paths.map(path => readFile(join(folder, path))));
  const files = contents.map(
    (content, at): ArchivedFile => ({ path: paths[at]!, size: content.length, sha256: digest(content) }),
  );
  const header = Buffer.from(JSON.stringify({ files }));
  const length = Buffer.alloc(LENGTH);
  length.writeUInt32LE(header.length);
  await writeFile(archive, Buffer.concat([length, header, ...contents]));
}

/** Answers the folder below `parent` that holds the archive's files: whole, or made now and then moved into place. */
export function layOut(archive: string, parent: string): string {
  const file = openSync(archive, 'r');
  try {
    const read = (size: number) => readNext(file, size);
    const header = read(read(LENGTH).readUInt32LE());
    const { files } = JSON.parse(header.toString()) as { files: ArchivedFile[] };
    const folder = join(parent, digest(header).slice(0, 32));
    if (files.every(entry => isThere(folder, entry))) return folder;
    const draft = `${folder}-${process.pid}`;
    for (const entry of files) writeEntry(draft, entry, read(entry.size));
    rmSync(folder, { recursive: true, force: true });
    renameSync(draft, folder);
    return folder;
  } finally {
    closeSync(file);
  }
}

/** Deletes what other archives left beside this folder. Nobody but the running client can know that it isn't in use. */
export async function removeOthers(folder: string): Promise<void> {
  const isLaidOut = (name: string) => /^[\da-f]{32}(-\d+)?$/.test(name);
  const own = basename(folder);
  if (!isLaidOut(own)) return;
  const others = (await readdir(dirname(folder))).filter(name => name !== own && isLaidOut(name));
  for (const name of others) await rm(join(dirname(folder), name), { recursive: true, force: true });
}

function readNext(file: number, size: number): Buffer {
  const bytes = Buffer.alloc(size);
  if (readSync(file, bytes) !== size) throw new Error('the resource archive is cut off');
  return bytes;
}

/** A scanner or a cleaner may have taken a file away. */
function isThere(folder: string, { path, size }: ArchivedFile): boolean {
  return statSync(join(folder, path), { throwIfNoEntry: false })?.size === size;
}

function writeEntry(folder: string, { path, sha256 }: ArchivedFile, content: Buffer): void {
  if (digest(content) !== sha256) throw new Error(`${path} is damaged in the resource archive`);
  const target = join(folder, path);
  mkdirSync(dirname(target), { recursive: true });
  // Else a power failure could leave a file of the right size without its content.
  writeFileSync(target, content, { flush: true });
}

const digest = (content: Buffer): string => createHash('sha256').update(content).digest('hex');
