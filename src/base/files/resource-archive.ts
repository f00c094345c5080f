/**
 * The client's resource archive: the header's length in four bytes, the header, which lists the files as JSON text, and
 * their contents in that order. The header holds the digest of every file, so its own digest stands for the archive.
 */
import { createHash } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  statSync,
} from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { readTextSync, rm, rmSync } from '../../shell/tools/held-files';
import { writeWholeSync } from '../store/whole-files';
import { standingOf } from './program-trial';

interface ArchivedFile {
  /** From the archive's root, with slashes. */
  path: string;
  size: number;
  sha256: string;
}

interface OpenArchive {
  /** As it is stored. */
  header: string;
  /** Fails at the first file that isn't what the header says. */
  files(): Iterable<[path: string, content: Buffer]>;
}

const LENGTH = 4;
/** The header's name in the folder of a program. It is written last, so a folder that has it was whole once. */
const LIST = 'archive.json';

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

/** Returns the header's text. Fails when a file is missing or damaged. */
export const checkArchive = (archive: string): string =>
  withArchive(archive, ({ header, files }) => {
    for (const _file of files());
    return header;
  });

/** Returns one file of the archive. */
export const readArchived = (archive: string, wanted: string): Buffer =>
  withArchive(archive, ({ files }) => {
    for (const [path, content] of files()) if (path === wanted) return content;
    throw new Error(`${wanted} is not in the archive`);
  });

/**
 * Returns the folder below `parent` that holds the archive's files. Missing files are added one by one, so that two
 * clients can do this at the same time, and one client can do it while another runs from the folder.
 */
export const unpackArchive = (archive: string, parent: string): string =>
  withArchive(archive, open => {
    const folder = join(parent, nameOf(open.header));
    if (!isWhole(folder)) addMissingFiles(folder, open);
    return folder;
  });

function addMissingFiles(folder: string, { header, files }: OpenArchive): void {
  try {
    for (const [path, content] of files()) add(join(folder, path), content);
    add(join(folder, LIST), header);
  } catch (error) {
    // Frees the disk again. A folder that has its list stays: another client may be running from it.
    if (!existsSync(join(folder, LIST))) rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  if (!isWhole(folder)) throw new Error(`${folder} was changed while it was made`);
}

/**
 * The program below `parent` to go back to. Of those whose files are complete, it is the one that did best on trial,
 * and of equals the newest. Its archive isn't needed.
 */
export function lastUnpacked(parent: string, except?: string): string | undefined {
  const names = existsSync(parent) ? readdirSync(parent).filter(isName) : [];
  const programs = names.map(name => join(parent, name)).filter(it => it !== except && isWhole(it));
  const order = (one: string, other: string) =>
    standingOf(other) - standingOf(one) || timeOf(other) - timeOf(one);
  return programs.sort(order)[0];
}

/**
 * Deletes the files of a program that have changed since they were unpacked. Returns true if there were any, or if a
 * file can't be read, because a virus scanner has removed or locked it.
 */
export function removeDamaged(program: string): boolean {
  try {
    const files = listOf(readTextSync(join(program, LIST)));
    const damaged = files.filter(({ path, sha256 }) => !isIntact(join(program, path), sha256));
    for (const { path } of damaged) rmSync(join(program, path));
    return damaged.length > 0;
  } catch (error) {
    console.error('a file of the program is out of reach:', error);
    return true;
  }
}

/** Deletes older programs. Only for the running client, which alone can know that they aren't in use. */
export async function removeOlder(program: string): Promise<void> {
  const own = basename(program);
  if (!isName(own)) return;
  const others = (await readdir(dirname(program))).filter(name => name !== own && isName(name));
  // A newer program stays: it is about to be started.
  const older = others.map(name => join(dirname(program), name)).filter(it => timeOf(it) < timeOf(program));
  for (const folder of older) await rm(folder, { recursive: true, force: true });
}

function withArchive<T>(archive: string, use: (open: OpenArchive) => T): T {
  const file = openSync(archive, 'r');
  try {
    const { size } = fstatSync(file);
    const header = readNext(file, readNext(file, LENGTH, size).readUInt32LE(), size).toString();
    const files = function* (): Iterable<[string, Buffer]> {
      for (const entry of listOf(header)) {
        const content = readNext(file, entry.size, size);
        if (digest(content) !== entry.sha256) throw new Error(`${entry.path} is damaged in the archive`);
        yield [entry.path, content];
      }
      if (readSync(file, Buffer.alloc(1)) > 0)
        throw new Error('the resource archive is longer than its files');
    };
    return use({ header, files });
  } finally {
    closeSync(file);
  }
}

/** Reads the next bytes. Checks `length` first, since a damaged one could ask for more memory than there is. */
function readNext(file: number, length: number, size: number): Buffer {
  const bytes = length <= size ? Buffer.alloc(length) : undefined;
  if (!bytes || readSync(file, bytes) !== length) throw new Error('the resource archive is cut off');
  return bytes;
}

const listOf = (header: string): ArchivedFile[] => JSON.parse(header).files;
const digest = (content: Buffer | string): string => createHash('sha256').update(content).digest('hex');
const nameOf = (header: string): string => digest(header).slice(0, 32);
const isName = (name: string): boolean => /^[\da-f]{32}$/.test(name);
const timeOf = (program: string): number =>
  statSync(join(program, LIST), { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Whether all files are there. A virus scanner or a clean-up tool may have removed some, or may lock the list. */
function isWhole(folder: string): boolean {
  try {
    const header = readTextSync(join(folder, LIST));
    const isThere = ({ path, size }: ArchivedFile) => statSync(join(folder, path)).size === size;
    return nameOf(header) === basename(folder) && listOf(header).every(isThere);
  } catch {
    return false;
  }
}

function add(path: string, content: Buffer | string): void {
  if (isThere(path, Buffer.from(content))) return;
  mkdirSync(dirname(path), { recursive: true });
  writeWholeSync(path, content, `${path}.${process.pid}.new`);
}

/**
 * Whether the file has this content. Its size isn't enough, since a damaged disk may have lost only the content. A file that
 * a virus scanner has locked counts as right, because it was written a moment ago.
 */
function isThere(path: string, content: Buffer): boolean {
  if (statSync(path, { throwIfNoEntry: false })?.size !== content.length) return false;
  try {
    return isIntact(path, digest(content));
  } catch {
    return true;
  }
}

/** Whether a file has its content, and the disk can still read it. Fails if a virus scanner has removed or locked it. */
function isIntact(path: string, sha256: string): boolean {
  try {
    return digest(readFileSync(path)) === sha256;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EIO') return false;
    throw error;
  }
}
