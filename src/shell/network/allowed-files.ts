import { realpath } from 'node:fs/promises';
import system, { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Limits pages to the files of allowed folders, which symbolic links can't leave either. */
export class AllowedFiles {
  private readonly folders = new Set<string>();

  allow(folder: string): void {
    this.folders.add(resolve(folder));
  }

  /** The file behind a `file:` address, or nothing when it does not exist or lies elsewhere. */
  async find(address: string): Promise<string | null> {
    try {
      const asked = fileURLToPath(address.replace(/[?#].*$/s, ''));
      // A folder on a network drive may never answer, so others are asked only if the file isn't in one of these.
      const named = [...this.folders].filter(folder => isInside(folder, asked));
      const roots = await realFolders(named.length > 0 ? named : this.folders);
      // The path itself is not looked up on the disk before this check: it may name another machine, and Windows
      // would sign in there with the student's account.
      if (named.length === 0 && !roots.some(root => isInside(root, asked))) return null;
      const path = await realpath(asked);
      if (roots.some(root => isInside(root, path))) return path;
      // A link may lead from one allowed folder into another.
      if ((await realFolders(this.folders)).some(root => isInside(root, path))) return path;
    } catch {
      // Not a path of this system, or nothing there.
    }
    return null;
  }
}

/** The real paths of the folders. They are read each time, because a folder may be created after it was allowed. */
async function realFolders(folders: Iterable<string>): Promise<string[]> {
  const found = await Promise.all([...folders].map(folder => realpath(folder).catch(() => [])));
  return found.flat();
}

export function isInside(folder: string, path: string, { relative, isAbsolute, sep } = system): boolean {
  const way = relative(folder, path);
  // There is no relative path from one Windows drive to another: `relative` then returns the whole path.
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
