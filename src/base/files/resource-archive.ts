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
import { trialRankOf } from './program-trial';

interface ArchivedFile {
  /** From the archive's root, with slashes. */
  path: string;
  size: number;
  sha256: string;
}

interface OpenedArchive {
  /** As it is stored. */
  header: string;
  /** Fails at the first file that isn't what the header says. */
  readFiles(): Iterable<[path: string, content: Buffer]>;
}

const LENGTH_FIELD_SIZE = 4;
/** The header's name in the folder of a program. It is written last, so a folder that has it was whole once. */
const HEADER_NAME = 'archive.json';

export async function writeArchive(archivePath: string, folder: string, paths: string[]): Promise<void> {
  const contents = await Promise.all(paths.map(path => readFile(join(folder, path))));
  const files = contents.map(
    (content, index): ArchivedFile => ({
      path: paths[index]!,
      size: content.length,
      sha256: digest(content),
    }),
  );
  const header = Buffer.from(JSON.stringify({ files }));
  const lengthField = Buffer.alloc(LENGTH_FIELD_SIZE);
  lengthField.writeUInt32LE(header.length);
  await writeFile(archivePath, Buffer.concat([lengthField, header, ...contents]));
}

/** Returns the header's text. Fails when a file is missing or damaged. */
export const checkArchive = (archivePath: string): string =>
  withArchive(archivePath, ({ header, readFiles }) => {
    for (const _file of readFiles());
    return header;
  });

/** Returns one file of the archive. */
export const readArchived = (archivePath: string, requestedPath: string): Buffer =>
  withArchive(archivePath, ({ readFiles }) => {
    for (const [path, content] of readFiles()) if (path === requestedPath) return content;
    throw new Error(`${requestedPath} is not in the archive`);
  });

/**
 * Returns the folder below `parentFolder` that holds the archive's files. Missing files are added one by one, so that two
 * clients can do this at the same time, and one client can do it while another runs from the folder.
 */
export const unpackArchive = (archivePath: string, parentFolder: string): string =>
  withArchive(archivePath, openedArchive => {
    const folder = join(parentFolder, programFolderNameOf(openedArchive.header));
    if (!isComplete(folder)) addMissingFiles(folder, openedArchive);
    return folder;
  });

function addMissingFiles(folder: string, { header, readFiles }: OpenedArchive): void {
  try {
    for (const [path, content] of readFiles()) addFile(join(folder, path), content);
    addFile(join(folder, HEADER_NAME), header);
  } catch (error) {
    // Frees the disk again. A folder that has its header stays: another client may be running from it.
    if (!existsSync(join(folder, HEADER_NAME))) rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  if (!isComplete(folder)) throw new Error(`${folder} was changed while it was made`);
}

/**
 * The program below `parentFolder` to go back to. Of those whose files are complete, it is the one that did best on trial,
 * and of equals the newest. Its archive isn't needed.
 */
export function findFallbackProgram(parentFolder: string, exceptProgram?: string): string | undefined {
  const names = existsSync(parentFolder) ? readdirSync(parentFolder).filter(isProgramName) : [];
  const programFolders = names
    .map(name => join(parentFolder, name))
    .filter(programFolder => programFolder !== exceptProgram && isComplete(programFolder));
  const compareFitness = (a: string, b: string) =>
    trialRankOf(b) - trialRankOf(a) || unpackTimeOf(b) - unpackTimeOf(a);
  return programFolders.sort(compareFitness)[0];
}

/**
 * Deletes the files of a program that have changed since they were unpacked. Returns true if there were any, or if a
 * file can't be read, because a virus scanner has removed or locked it.
 */
export function removeDamagedFiles(programFolder: string): boolean {
  try {
    const files = filesOf(readTextSync(join(programFolder, HEADER_NAME)));
    const damagedFiles = files.filter(({ path, sha256 }) => !isIntact(join(programFolder, path), sha256));
    for (const { path } of damagedFiles) rmSync(join(programFolder, path));
    return damagedFiles.length > 0;
  } catch (error) {
    console.error('a file of the program is out of reach:', error);
    return true;
  }
}

/** Deletes older programs. Only for the running client, which alone can know that they aren't in use. */
export async function removeProgramsOlderThan(programFolder: string): Promise<void> {
  const currentName = basename(programFolder);
  if (!isProgramName(currentName)) return;
  const otherNames = (await readdir(dirname(programFolder))).filter(
    name => name !== currentName && isProgramName(name),
  );
  // A newer program stays: it is about to be started.
  const olderFolders = otherNames
    .map(name => join(dirname(programFolder), name))
    .filter(folder => unpackTimeOf(folder) < unpackTimeOf(programFolder));
  for (const folder of olderFolders) await rm(folder, { recursive: true, force: true });
}

function withArchive<T>(archivePath: string, use: (openedArchive: OpenedArchive) => T): T {
  const descriptor = openSync(archivePath, 'r');
  try {
    const { size } = fstatSync(descriptor);
    const header = readNext(
      descriptor,
      readNext(descriptor, LENGTH_FIELD_SIZE, size).readUInt32LE(),
      size,
    ).toString();
    const readFiles = function* (): Iterable<[string, Buffer]> {
      for (const entry of filesOf(header)) {
        const content = readNext(descriptor, entry.size, size);
        if (digest(content) !== entry.sha256) throw new Error(`${entry.path} is damaged in the archive`);
        yield [entry.path, content];
      }
      if (readSync(descriptor, Buffer.alloc(1)) > 0)
        throw new Error('the resource archive is longer than its files');
    };
    return use({ header, readFiles });
  } finally {
    closeSync(descriptor);
  }
}

/** Reads the next bytes. Checks `length` first, since a damaged one could ask for more memory than there is. */
function readNext(descriptor: number, length: number, archiveSize: number): Buffer {
  const bytes = length <= archiveSize ? Buffer.alloc(length) : undefined;
  if (!bytes || readSync(descriptor, bytes) !== length) throw new Error('the resource archive is cut off');
  return bytes;
}

const filesOf = (header: string): ArchivedFile[] => JSON.parse(header).files;
const digest = (content: Buffer | string): string => createHash('sha256').update(content).digest('hex');
const programFolderNameOf = (header: string): string => digest(header).slice(0, 32);
const isProgramName = (name: string): boolean => /^[\da-f]{32}$/.test(name);
const unpackTimeOf = (programFolder: string): number =>
  statSync(join(programFolder, HEADER_NAME), { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Whether all files are there. A virus scanner or a clean-up tool may have removed some, or may lock the list. */
function isComplete(folder: string): boolean {
  try {
    const header = readTextSync(join(folder, HEADER_NAME));
    const hasFullSize = ({ path, size }: ArchivedFile) => statSync(join(folder, path)).size === size;
    return programFolderNameOf(header) === basename(folder) && filesOf(header).every(hasFullSize);
  } catch {
    return false;
  }
}

function addFile(path: string, content: Buffer | string): void {
  if (contentEquals(path, Buffer.from(content))) return;
  mkdirSync(dirname(path), { recursive: true });
  writeWholeSync(path, content, `${path}.${process.pid}.new`);
}

/**
 * Whether the file has this content. Its size isn't enough, since a damaged disk may have lost only the content. A file that
 * a virus scanner has locked counts as right, because it was written a moment ago.
 */
function contentEquals(path: string, content: Buffer): boolean {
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
