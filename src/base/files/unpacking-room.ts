import { statfsSync } from 'node:fs';

/** For the settings, the logs and the rest of the computer. */
const RESERVE = 64 * 1024 * 1024;

/**
 * A small archive can hold more than any disk. Before a piece is written its size goes to the function that this
 * answers, which fails when only the reserve is left.
 */
export function roomIn(folder: string): (size: number) => void {
  const { bavail, bsize } = statfsSync(folder);
  const free = bavail * bsize;
  // What little an almost full disk still has is enough for a small package.
  let room = free - Math.min(RESERVE, free / 2);
  return size => {
    room -= size;
    if (room >= 0) return;
    throw Object.assign(new Error('ENOSPC: the archive holds more than the disk has room for'), {
      code: 'ENOSPC',
    });
  };
}
