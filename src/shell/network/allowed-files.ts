import { realpath } from 'node:fs/promises';
import nodePath, { resolve } from 'node:path';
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
      const requestedPath = fileURLToPath(address.replace(/[?#].*$/s, ''));
      // A folder on a network drive may never answer. So all of them are read only if the path is in none by
      // its name.
      const matchingFolders = [...this.folders].filter(folder => isInside(folder, requestedPath));
      const roots = await readRealPaths(matchingFolders.length > 0 ? matchingFolders : this.folders);
      // The path itself is not looked up on the disk before this check: it may name another machine, and Windows
      // would sign in there with the student's account.
      if (matchingFolders.length === 0 && !roots.some(root => isInside(root, requestedPath))) return null;
      const path = await realpath(requestedPath);
      if (roots.some(root => isInside(root, path))) return path;
      // A link may lead from one allowed folder into another.
      if ((await readRealPaths(this.folders)).some(root => isInside(root, path))) return path;
    } catch {
      // Not a path of this system, or nothing there.
    }
    return null;
  }
}

/** The real paths of the folders. They are read each time, because a folder may be created after it was allowed. */
async function readRealPaths(folders: Iterable<string>): Promise<string[]> {
  const realPaths = await Promise.all([...folders].map(folder => realpath(folder).catch(() => [])));
  return realPaths.flat();
}

export function isInside(folder: string, path: string, { relative, isAbsolute, sep } = nodePath): boolean {
  const relativePath = relative(folder, path);
  // There is no relative path from one Windows drive to another: `relative` then returns the whole path.
  return relativePath !== '..' && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath);
}
