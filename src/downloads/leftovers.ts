/** Frees disk space: deletes packages that are no longer used, and what interrupted runs have left unfinished. */
import { readdir, stat } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { removeFolder } from '../base/files/whole-folders';
import { rm } from '../shell/tools/held-files';

const DAY = 86_400_000;
/**
 * Days after which an unfinished folder is deleted. Unpacking and deleting a package take only minutes, but the clock
 * may be changed meanwhile.
 */
const HALF_MADE = 1;
const ENDINGS = ['.unpacking', '.gone'];
/** Packages lie in the folder of their lesson, those of a question one deeper. */
const DEPTH = 3;

export interface Leftovers {
  /** Holds zips and partial files. */
  zips: string;
  /** Holds a folder for each lesson, named by its number, and others, which stay. */
  lessons: string;
  /** Zips that are still in use, and folders in which something is. */
  used: readonly string[];
  /** So many days after the last change a zip or a lesson is old. */
  days: number;
}

export async function clearLeftovers({ zips, lessons, used, days }: Leftovers): Promise<void> {
  for (const path of await listed(zips, { recursive: true })) {
    if (!used.includes(path) && (await isOlder(path, days, 'file')))
      await rm(path, { force: true }).catch(() => {});
  }
  for (const path of await listed(lessons)) {
    const isUsed = used.some(folder => folder.startsWith(path + sep));
    const isLesson = /^\d+$/.test(basename(path));
    // A folder that another program has locked stays until the next time.
    if (isLesson && !isUsed && (await isOlder(path, days, 'folder')))
      await removeFolder(path).catch(() => {});
  }
  await clearHalfMade(lessons, DEPTH);
}

async function clearHalfMade(folder: string, depth: number): Promise<void> {
  for (const path of await listed(folder)) {
    if (!ENDINGS.some(ending => path.endsWith(ending))) {
      if (depth > 1) await clearHalfMade(path, depth - 1);
    } else if (await isOlder(path, HALF_MADE, 'folder')) {
      await rm(path, { recursive: true, force: true }).catch(() => {});
    }
  }
}

const listed = async (folder: string, options?: { recursive: boolean }): Promise<string[]> =>
  (await readdir(folder, options).catch(() => [])).map(name => join(folder, name));

async function isOlder(path: string, days: number, kind: 'file' | 'folder'): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  if (!found || found.isDirectory() !== (kind === 'folder')) return false;
  return found.mtimeMs + days * DAY < Date.now();
}
