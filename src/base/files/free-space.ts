import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isWindows } from '../tools/environment';
import { pathStrFormat } from '../tools/path-format';

const readFreeMegabytes = async (folder: string): Promise<number | undefined> => {
  const stats = await statfs(folder).catch(() => null);
  return stats ? Math.floor((stats.bavail * stats.bsize) / 1024 / 1024) : undefined;
};

/** Free megabytes on the drive of a path, which needn't exist yet. Returns `fallback` if there is no such drive. */
export async function freeMegabytes(path: string, fallback = 0): Promise<number> {
  for (let folder = pathStrFormat(path); folder; folder = dirname(folder)) {
    const freeMB = await readFreeMegabytes(folder);
    if (freeMB !== undefined || folder === dirname(folder)) return freeMB ?? fallback;
  }
  return fallback;
}

/** Free megabytes of each drive, by names such as "C:\". Other systems than Windows have one entry, named "mac". */
export async function GetDiskList(): Promise<Record<string, { available: number }>> {
  const letters = isWindows ? [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'] : [];
  const roots = isWindows ? letters.map(letter => `${letter}:\\`) : ['/'];
  const drives = await Promise.all(
    roots.map(async root => [isWindows ? root : 'mac', await readFreeMegabytes(root)] as const),
  );
  return Object.fromEntries(
    drives.flatMap(([name, available]) => (available === undefined ? [] : [[name, { available }]])),
  );
}
