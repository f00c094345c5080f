import { statfsSync } from 'node:fs';

/** Bytes that stay free on the disk, for settings, logs and other programs. */
const ALWAYS_FREE_BYTES = 64 * 1024 * 1024;

/**
 * Keeps an archive from filling the disk: even a small one can unpack to more than any disk holds. Returns a function
 * to be called with the size of each piece before that is written. It throws when the piece would need space that has to
 * stay free.
 */
export function createSpaceReserver(folder: string): (size: number) => void {
  const { bavail, bsize } = statfsSync(folder);
  const freeBytes = bavail * bsize;
  // On an almost full disk, half of the free space may be used, so that small packages can still be unpacked.
  let availableBytes = freeBytes - Math.min(ALWAYS_FREE_BYTES, freeBytes / 2);
  return size => {
    availableBytes -= size;
    if (availableBytes >= 0) return;
    throw Object.assign(new Error('ENOSPC: the archive holds more than the disk has room for'), {
      code: 'ENOSPC',
    });
  };
}
