import { rmSync } from 'node:fs';

/**
 * For folders in which a test may have left a file open, as a log is until its process ends. Windows keeps those, and
 * they go with the system's other temporary files.
 */
export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true });
  } catch (error) {
    if (process.platform !== 'win32') throw error;
  }
}
