/** Frees disk space: deletes packages that are no longer used, and what interrupted runs have left unfinished. */
import { readdir, stat, statfs } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { removeFolder } from '../base/files/whole-folders';
import { rm } from '../shell/tools/held-files';

const DAY_MS = 86_400_000;
const MEGABYTE = 1024 * 1024;
/**
 * Days after which an unfinished folder is deleted. Unpacking and deleting a package take only minutes, but the clock
 * may be changed meanwhile.
 */
const UNFINISHED_DAYS = 1;
const UNFINISHED_SUFFIXES = ['.unpacking', '.gone'];
/** Packages lie in the folder of their lesson, those of a question one deeper. */
const SEARCH_DEPTH = 3;

export interface ClearRequest {
  /** Holds zips and partial files. */
  zipsFolder: string;
  /** Holds a folder for each lesson, named by its number, and others, which stay. */
  lessonsFolder: string;
  /** Zips, lessons, and packages in lessons that are still needed. */
  usedPaths: readonly string[];
  /** Packages that haven't changed for so many days are deleted. */
  expiredDays: number;
  /** While no more than so many megabytes are free, newer packages are deleted as well. */
  neededMegabytes: number;
  /** Packages that have changed in the last so many days stay. */
  keptDays: number;
}

/** Deletes old packages, the oldest first. */
export async function clearLeftovers(request: ClearRequest): Promise<void> {
  const { zipsFolder, lessonsFolder, usedPaths, expiredDays, keptDays } = request;
  await clearUnfinished(lessonsFolder, SEARCH_DEPTH);
  const zipPaths = await listPaths(zipsFolder, 'file', true);
  const candidates = [...zipPaths, ...(await findUnusedLessons(lessonsFolder, usedPaths))];
  const ages = new Map<string, number>();
  for (const path of candidates) if (!usedPaths.includes(path)) ages.set(path, await measureAgeDays(path));
  for (const [path] of [...ages].sort(([, a], [, b]) => b - a)) {
    // Read again, because the student may have opened the lesson meanwhile.
    const ageDays = await measureAgeDays(path);
    const isDeletable =
      ageDays > expiredDays ||
      (ageDays > keptDays && (await measureFreeMegabytes(dirname(path))) <= request.neededMegabytes);
    // What another program has locked stays until the next time.
    if (isDeletable) await removeFolder(path).catch(() => {});
  }
}

/** Whole lessons, and the packages of those that have one in use. */
async function findUnusedLessons(lessonsFolder: string, usedPaths: readonly string[]): Promise<string[]> {
  const unusedPaths: string[] = [];
  for (const lessonFolder of await listPaths(lessonsFolder, 'folder')) {
    if (!/^\d+$/.test(basename(lessonFolder)) || usedPaths.includes(lessonFolder)) continue;
    const isPartlyUsed = usedPaths.some(path => path.startsWith(lessonFolder + sep));
    unusedPaths.push(...(isPartlyUsed ? await listPaths(lessonFolder, 'folder') : [lessonFolder]));
  }
  return unusedPaths;
}

async function clearUnfinished(folder: string, depth: number): Promise<void> {
  for (const path of await listPaths(folder, 'folder')) {
    if (!UNFINISHED_SUFFIXES.some(suffix => path.endsWith(suffix))) {
      if (depth > 1) await clearUnfinished(path, depth - 1);
    } else if ((await measureAgeDays(path)) > UNFINISHED_DAYS) {
      await rm(path, { recursive: true, force: true }).catch(() => {});
    }
  }
}

/** Links are left out: they may lead to what isn't a package. */
async function listPaths(folder: string, kind: 'file' | 'folder', recursive = false): Promise<string[]> {
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  return entries
    .filter(entry => (kind === 'file' ? entry.isFile() : entry.isDirectory()))
    .map(({ parentPath, name }) => join(parentPath, name));
}

/** Days since the last change; 0 if the file or folder has gone. */
async function measureAgeDays(path: string): Promise<number> {
  const stats = await stat(path).catch(() => undefined);
  return stats ? (Date.now() - stats.mtimeMs) / DAY_MS : 0;
}

/** Whole ones, as the client counts them when it decides whether a class fits. */
async function measureFreeMegabytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder);
  return Math.floor((bavail * bsize) / MEGABYTE);
}
