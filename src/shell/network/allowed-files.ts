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
      const asked = fileURLToPath(address.replace(/[?#].*$/s, ''));
      const roots = await this.roots();
      // Only now the disk: Windows would sign in at another machine that a path names, with the student's account.
      if (![...this.folders, ...roots].some(folder => isInside(folder, asked))) return null;
      const path = await realpath(asked);
      if (roots.some(root => isInside(root, path))) return path;
    } catch {
      // Not a path of this system, or nothing there.
    }
    return null;
  }

  /** Where the folders really lie; one may appear after it was allowed. */
  private async roots(): Promise<string[]> {
    const found = await Promise.all([...this.folders].map(folder => realpath(folder).catch(() => [])));
    return found.flat();
  }
}

export function isInside(folder: string, path: string, { relative, isAbsolute, sep } = system): boolean {
  const way = relative(folder, path);
  // No way leads from one Windows drive to another: the answer is then the whole path.
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
