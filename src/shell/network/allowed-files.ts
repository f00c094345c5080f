import { realpath } from 'node:fs/promises';
import system, { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The gate before the disk: pages see files of these folders only, wherever links lead. */
export class AllowedFiles {
  private readonly folders = new Set<string>();

  allow(folder: string): void {
    this.folders.add(resolve(folder));
  }

  /** The file behind a `file:` address, or nothing when it does not exist or lies elsewhere. */
  async find(address: string): Promise<string | null> {
    try {
      const path = await realpath(fileURLToPath(address.replace(/[?#].*$/s, '')));
      for (const folder of this.folders) {
        // A folder may appear after it was allowed.
        const root = await realpath(folder).catch(() => null);
        if (root !== null && isInside(root, path)) return path;
      }
    } catch {
      // Not a path of this system, or nothing there.
    }
    return null;
  }
}

export function isInside(folder: string, path: string, { relative, isAbsolute, sep } = system): boolean {
  const way = relative(folder, path);
  // No way leads from one Windows drive to another: the answer is then the whole path.
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
