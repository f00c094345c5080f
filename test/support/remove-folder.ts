import { rmSync } from 'node:fs';

/**
 * Removes a folder in which a test may have left a file open, as a log is until its process ends. On Windows such a
 * folder can't be removed, and stays until the system clears its temporary files.
 */
export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true });
  } catch (error) {
    if (process.platform !== 'win32') throw error;
  }
}
