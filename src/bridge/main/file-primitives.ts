/**
 * Plain file functions for pages: they take a path as the page wrote it and tell the outcome in a record.
 * A file's address is accepted wherever a path is.
 */

import { readdir, readFile, stat } from 'node:fs/promises';
import { join, parse, resolve } from 'node:path';
import { type FileKind, makeFolder } from '../../base/files/file-system';
import { messageOf } from '../../base/tools/failures';
import { pathStrFormat } from '../../base/tools/path-format';
import { rm } from '../../shell/tools/held-files';
import { changeInOrder, readInOrder, saveInOrder, waitForChanges } from './file-changes';

export interface FolderEntry {
  name: string;
  type: 'file' | 'dir' | 'symlink';
  /** Bytes; of a folder all that lies under it. */
  size: number;
  path: string;
}

/** Fails for an empty path, which would mean the folder that the client runs in. */
function requirePath(path: string): string {
  if (!path || typeof path !== 'string') throw new TypeError('a path was expected');
  return pathStrFormat(path);
}

/** Also fails for a whole drive. Students can choose one for their notes, and all else on it has to stay. */
function requireDeletable(path: string): string {
  const ownPath = requirePath(path);
  if (!parse(resolve(ownPath)).base) throw new Error('a whole drive is never emptied');
  return ownPath;
}

export async function fileReader(path: string, options?: { encoding?: BufferEncoding } | null) {
  if (!path) return { status: 1, message: 'filePath not found', content: '' };
  try {
    const encoding = options?.encoding ?? 'utf8';
    const content = await readInOrder(path, () =>
      readFile(requirePath(path.replaceAll('\\', '/')), { encoding }),
    );
    return { status: 0, message: '', content };
  } catch (error) {
    return { status: 1, message: messageOf(error), content: '' };
  }
}

/** The folder is made when it isn't there. */
export async function fileWriter(
  path: string,
  content: string | Uint8Array,
  options?: { encoding?: BufferEncoding },
) {
  try {
    await saveInOrder(requirePath(path), content, options);
    return { result: true, message: '' };
  } catch (error) {
    return { result: false, message: messageOf(error) };
  }
}

/** A file, or a folder with all that is in it. */
export async function fileDelete(path: string) {
  try {
    const remove = () => rm(requireDeletable(path), { recursive: true, force: true });
    await changeInOrder(path, remove, { withContent: true });
    return { result: true, path };
  } catch (err) {
    return { result: false, path, err: messageOf(err) };
  }
}

/** Finds what is at the path: a file, a folder, something else or nothing. With `type`, tells only whether it is that. */
export async function exists(path: string, options?: { type?: FileKind } | null) {
  if (!path) return { result: '', path };
  const kind = await kindOf(path);
  return { result: options?.type ? kind === options.type : kind };
}

async function kindOf(path: string): Promise<FileKind | false> {
  try {
    await waitForChanges(path);
    const stats = await stat(requirePath(path));
    if (stats.isFile()) return 'file';
    return stats.isDirectory() ? 'dir' : 'other';
  } catch {
    return false;
  }
}

export async function dir(path: string, options?: { empty?: boolean; mode?: number } | null) {
  const isEmptied = Boolean(options?.empty);
  const make = async () => {
    await makeFolder(requirePath(path), options?.mode);
    if (isEmptied) await emptyFolder(requireDeletable(path));
  };
  try {
    await changeInOrder(path, make, { withContent: isEmptied });
    return { result: true };
  } catch (err) {
    return { result: false, err: messageOf(err) };
  }
}

/** The folder itself stays: it may be a link to another drive. */
async function emptyFolder(folder: string): Promise<void> {
  const names = await readdir(folder);
  await Promise.all(names.map(name => rm(join(folder, name), { recursive: true, force: true })));
}

/** The names in a folder. Faster than `listDir`, which has to read everything below a lesson's folder for its sizes. */
export async function listNames(path: string): Promise<string[]> {
  await waitForChanges(path, { withContent: true });
  return path ? readdir(pathStrFormat(path)).catch(() => []) : [];
}

export async function listDir(path: string, options?: { fullPath?: boolean } | null): Promise<FolderEntry[]> {
  // Nothing lies at an empty path, which would be read as the folder that the client runs in.
  const folder = path && pathStrFormat(path);
  await waitForChanges(path, { withContent: true });
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return Promise.all(
    entries.map(async entry => ({
      name: entry.name,
      type: entry.isSymbolicLink() ? 'symlink' : entry.isDirectory() ? 'dir' : 'file',
      size: await sizeOf(join(folder, entry.name), entry.isDirectory()),
      path: options?.fullPath ? join(path, entry.name) : `./${entry.name}`,
    })),
  );
}

async function sizeOf(path: string, isFolder: boolean): Promise<number> {
  if (!isFolder) return (await stat(path).catch(() => null))?.size ?? 0;
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter(entry => entry.isDirectory());
  const files = entries.filter(entry => !entry.isDirectory());
  const sizes = await Promise.all(files.map(({ name }) => sizeOf(join(path, name), false)));
  // One after the other: the files of a whole lesson at once would keep the client from everything else.
  for (const { name } of folders) sizes.push(await sizeOf(join(path, name), true));
  return sizes.reduce((sum, size) => sum + size, 0);
}
