import { statfsSync } from 'node:fs';

/** Bytes that stay free on the disk, for settings, logs and other programs. */
const RESERVE = 64 * 1024 * 1024;

/**
 * Keeps an archive from filling the disk: even a small one can unpack to more than any disk holds. Returns a function
 * to be called with the size of each piece before that is written. It throws when only the reserve would be left.
 */
export function roomIn(folder: string): (size: number) => void {
  const { bavail, bsize } = statfsSync(folder);
  const free = bavail * bsize;
  // On an almost full disk the reserve is only half of the free space, so that small packages can still be unpacked.
  let room = free - Math.min(RESERVE, free / 2);
  return size => {
    room -= size;
    if (room >= 0) return;
    throw Object.assign(new Error('ENOSPC: the archive holds more than the disk has room for'), {
      code: 'ENOSPC',
    });
  };
}
