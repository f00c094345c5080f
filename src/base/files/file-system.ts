/** Makes, copies, moves, renames and removes files and folders. These functions log nothing, and throw when they fail. */
import {
  constants,
  copyFileSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  type Stats,
  statSync,
  symlinkSync,
} from 'node:fs';
import { access, cp, mkdir, readdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import { rename, renameSync, rm, rmSync } from '../../shell/tools/held-files';
import type { FolderTimes } from '../../vocabulary/contracts/second-generation';
import { flushFile } from './whole-folders';

export type FileKind = 'file' | 'dir' | 'other';

/**
 * `throwIfNoEntry` covers only the usual error for a missing path. A path below a file fails with ENOTDIR, and one on a
 * Windows drive whose card was taken out with UNKNOWN. Both count as missing too.
 */
function statOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch (error) {
    if (['ENOTDIR', 'UNKNOWN'].includes((error as NodeJS.ErrnoException).code!)) return undefined;
    throw error;
  }
}

export function fileKind(path: string): FileKind | false {
  const stats = statOf(path);
  if (!stats) return false;
  if (stats.isDirectory()) return 'dir';
  return stats.isFile() ? 'file' : 'other';
}

/** Asynchronous, so that a silent network drive doesn't stop the client. */
export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/**
 * Makes a folder and those above it. Use this for folders that a student picks: Windows refuses to make a whole drive,
 * such as a memory stick, although it is there.
 */
export async function makeFolder(path: string, mode?: number): Promise<void> {
  try {
    await mkdir(path, { recursive: true, mode });
  } catch (error) {
    const stats = await stat(path).catch(() => undefined);
    if (!stats?.isDirectory()) throw error;
  }
}

/** What a Mac adds to folders and archives. */
const MAC_EXTRAS = ['.DS_Store', '__MACOSX'];

/** The first entry of a package, in the order in which Windows lists files: without regard to case. */
export const findAlphabeticallyFirst = (names: readonly string[]): string | undefined =>
  names.filter(name => !MAC_EXTRAS.includes(name)).toSorted(compareIgnoringCase)[0];

const compareIgnoringCase = (a: string, b: string): number => (a.toUpperCase() < b.toUpperCase() ? -1 : 1);

/** Lists the folders or files of a folder by the time of their last change, oldest first. Empty if that fails. */
export async function listByTime(
  parent: string,
  type: 'dir' | 'file' = 'dir',
  isDescending = false,
): Promise<FolderTimes[]> {
  try {
    const entries = await readdir(parent, { withFileTypes: true });
    const matchingEntries = entries.filter(entry => (type === 'dir' ? entry.isDirectory() : entry.isFile()));
    const folderTimes = await Promise.all(matchingEntries.map(({ name }) => timesOf(join(parent, name))));
    return folderTimes.sort((a, b) =>
      isDescending ? b.modifyTime - a.modifyTime : a.modifyTime - b.modifyTime,
    );
  } catch {
    return [];
  }
}

async function timesOf(path: string): Promise<FolderTimes> {
  const { atimeMs, mtimeMs } = await stat(path);
  return { accessTime: atimeMs, modifyTime: mtimeMs, path };
}

export interface CopyOptions {
  /** Without this option the copy fails when a file already exists. */
  overwrite?: boolean;
}

export const copyPath = (from: string, to: string, { overwrite = false }: CopyOptions = {}) =>
  cp(from, to, {
    recursive: true,
    force: overwrite,
    errorOnExist: !overwrite,
    verbatimSymlinks: true,
    // Copy-on-write, where the disk supports it, takes no time and no space.
    mode: constants.COPYFILE_FICLONE,
  });

/** Not with `cpSync`: on Windows, that of Node 22 ends the client when a path has Chinese letters. */
export function copyPathSync(from: string, to: string, { overwrite = false }: CopyOptions = {}): void {
  const entry = lstatSync(from);
  if (entry.isDirectory()) {
    const names = readdirSync(from);
    mkdirSync(to, { recursive: true });
    for (const name of names) copyPathSync(join(from, name), join(to, name), { overwrite });
    return;
  }
  mkdirSync(dirname(to), { recursive: true });
  if (entry.isSymbolicLink()) symlinkSync(readlinkSync(from), to);
  else copyFileSync(from, to, constants.COPYFILE_FICLONE | (overwrite ? 0 : constants.COPYFILE_EXCL));
}

/** Moves a file or folder, also to another disk, and replaces what is at `to`. */
export async function movePath(from: string, to: string): Promise<void> {
  if (!fileKind(from)) throw new Error(`nothing to move at "${from}"`);
  const relativePath = relative(to, from);
  if (!relativePath.startsWith('..') && !isAbsolute(relativePath))
    throw new Error(`"${from}" lies in what it would replace`);
  await rm(to, { recursive: true, force: true });
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyPath(from, to, { overwrite: true });
    // Flushed to the disk, because the original is deleted next: after a power cut, both could be lost. Folders can't be
    // flushed in this way.
    await flushFile(to).catch(() => {});
    await rm(from, { recursive: true, force: true });
  }
}

/** Gives a file or folder another name in its folder, replacing an entry of that name. */
export function renameInPlace(path: string, name: string): void {
  if (basename(name) !== name) throw new Error(`"${name}" is no plain name`);
  const target = join(dirname(path), name);
  if (fileKind(path) && fileKind(target) === 'dir' && !isSameEntry(path, target)) removePaths(target);
  renameSync(path, target);
}

/** On a case-insensitive disk, a new name that differs only in case belongs to the same entry. */
const isSameEntry = (a: string, b: string): boolean => realpathSync.native(a) === realpathSync.native(b);

/** Files and whole folders; missing ones are no failure. */
export function removePaths(paths: string | readonly string[]): void {
  for (const path of [paths].flat()) rmSync(path, { recursive: true, force: true });
}
