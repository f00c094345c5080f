/**
 * Removes and replaces folders that count as complete if they exist. Deleting takes time, and a client that is killed
 * meanwhile must not leave half a folder under its name. So a folder gets another name first, and is deleted under
 * that.
 */
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rename, renameNewFolder, rm } from '../../shell/tools/held-files';

const REMOVED_SUFFIX = '.gone';

export async function removeFolder(folder: string): Promise<void> {
  await deletePath(await setAside(folder));
}

const deletePath = (path: string): Promise<void> => rm(path, { recursive: true, force: true });

/**
 * For folders with thousands of files. Only renames the folder, which takes no time. The next clean-up deletes it.
 */
export const removeFolderLater = (folder: string): Promise<void> =>
  renameIfThere(folder, `${folder}.${Date.now()}${REMOVED_SUFFIX}`);

/** Puts a whole folder in the place of another one, which is deleted when the new one is there. */
export async function replaceFolder(from: string, to: string): Promise<void> {
  const asidePath = await setAside(to);
  await renameNewFolder(from, to);
  // The new folder is in place even if another program still locks a file of the old one. The next removal deletes
  // that.
  await deletePath(asidePath).catch(() => {});
}

/**
 * Flushes the files of a new folder to the disk: otherwise a power cut could leave them empty. Files that can't be opened for
 * this are skipped.
 */
export async function flushFolder(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) await flushFile(join(entry.parentPath, entry.name)).catch(() => {});
  }
}

/** Makes sure that the file is on the disk: what was unpacked may still be only in the system's memory. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}

/**
 * Deletes the folders below `parent` that `removeFolderLater` has renamed, and those that a client had not quite deleted
 * when it ended.
 */
export async function finishRemovals(parent: string, removeEntry = deletePath): Promise<void> {
  const names = await readdir(parent).catch(() => []);
  for (const name of names.filter(name => name.endsWith(REMOVED_SUFFIX)))
    await removeEntry(join(parent, name));
}

async function setAside(folder: string): Promise<string> {
  const removedPath = folder + REMOVED_SUFFIX;
  await deletePath(removedPath);
  await renameIfThere(folder, removedPath);
  return removedPath;
}

const renameIfThere = (from: string, to: string): Promise<void> =>
  rename(from, to).catch(error => {
    if (error.code !== 'ENOENT') throw error;
  });
