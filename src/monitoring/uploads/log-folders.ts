import { cp, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

const MAX_FOLDER_BYTES = 60 * 1024 * 1024;
const MAX_AGE_MS = 8 * 24 * 60 * 60 * 1000;

interface FileFacts {
  path: string;
  size: number;
  changedAt: number;
}

/** All files in and below a folder, or the path itself when it is a file. What vanishes meanwhile is left out. */
export async function filesBelow(path: string): Promise<FileFacts[]> {
  const stats = await stat(path).catch(() => undefined);
  if (!stats) return [];
  if (!stats.isDirectory()) return [{ path, size: stats.size, changedAt: stats.mtimeMs }];
  const names = await readdir(path).catch(() => []);
  return (await Promise.all(names.map(name => filesBelow(join(path, name))))).flat();
}

/** Copies what is there of `names`; anything missing is passed over. */
export async function copyEntries(names: readonly string[], from: string, to: string): Promise<void> {
  for (const name of names) {
    await cp(join(from, name), join(to, name), { recursive: true, force: true }).catch(error => {
      if (error.code !== 'ENOENT') throw error;
    });
  }
}

/** Removes the files that nobody has written since `cutoffMs`. Folders stay: running loggers may be about to use them. */
export async function removeOldFiles(paths: readonly string[], cutoffMs: number): Promise<void> {
  const files = (await Promise.all(paths.map(filesBelow))).flat();
  await removeAll(files.filter(isFromBefore(cutoffMs)));
}

/**
 * Whether a file was last written before `cutoffMs`. A file with a date in the future is from an earlier run too: the clock
 * was ahead then, and the student has corrected it since.
 */
const isFromBefore =
  (cutoffMs: number) =>
  ({ changedAt }: FileFacts): boolean =>
    changedAt < cutoffMs || Math.floor(changedAt) > Date.now();

/**
 * Limits the size of a folder. Deletes files that are older than eight days or, when the folder is too large as a
 * whole, everything that was there before this run began.
 */
export async function pruneFolder(folder: string, runStart: number): Promise<void> {
  const files = await filesBelow(folder);
  const size = files.reduce((sum, file) => sum + file.size, 0);
  const ageCutoffMs = Date.now() - MAX_AGE_MS;
  const isOld =
    size > MAX_FOLDER_BYTES ? isFromBefore(runStart) : ({ changedAt }: FileFacts) => changedAt < ageCutoffMs;
  await removeAll(files.filter(isOld));
}

async function removeAll(files: readonly FileFacts[]): Promise<void> {
  await Promise.all(files.map(({ path }) => rm(path, { force: true }).catch(() => {})));
}
