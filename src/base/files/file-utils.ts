import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isWindows } from '../tools/environment';
import { pathStrFormat } from '../tools/path-format';

interface Playlist {
  content: string;
  filename: string;
}

const freeOf = async (folder: string): Promise<number | undefined> => {
  const drive = await statfs(folder).catch(() => null);
  return drive ? Math.floor((drive.bavail * drive.bsize) / 1024 / 1024) : undefined;
};

/** Free megabytes on the drive of a path, which needn't exist yet; `unknown` when there is no such drive. */
export async function freeMegabytes(path: string, unknown = 0): Promise<number> {
  for (let folder = pathStrFormat(path); folder; folder = dirname(folder)) {
    const free = await freeOf(folder);
    if (free !== undefined || folder === dirname(folder)) return free ?? unknown;
  }
  return unknown;
}

/** File functions that courseware and pages call by these names. */
export const fileUtils = {
  /** Free megabytes of each drive, by names such as "C:\". Other systems than Windows have one entry, named "mac". */
  async GetDiskList(): Promise<Record<string, { available: number }>> {
    const letters = isWindows ? [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'] : [];
    const roots = isWindows ? letters.map(letter => `${letter}:\\`) : ['/'];
    const found = await Promise.all(
      roots.map(async root => [isWindows ? root : 'mac', await freeOf(root)] as const),
    );
    return Object.fromEntries(
      found.flatMap(([name, available]) => (available === undefined ? [] : [[name, { available }]])),
    );
  },

  /** Playlists of downloaded lessons are stored as Base64 text, so that other players don't recognise them. */
  m3u8Encode: ({ content }: Playlist): string => Buffer.from(content).toString('base64'),
  m3u8Decode: ({ content }: Playlist): string => Buffer.from(content, 'base64').toString(),
};
