/**
 * Folders that count as complete when they are there. Deleting takes time, and a client that is killed meanwhile must
 * not leave a part under the folder's name: they go under another one.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rename, renameNewFolder, rm } from '../../shell/tools/held-files';

const ASIDE = '.gone';

export async function removeFolder(folder: string): Promise<void> {
  await remove(await setAside(folder));
}

const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true });

/** For thousands of files that nobody can wait for: the folder has gone at once, and `endRemovals` deletes it. */
export const dismissFolder = (folder: string): Promise<void> =>
  renameIfThere(folder, `${folder}.${Date.now()}${ASIDE}`);

/** Puts a whole folder in the place of another one, which is deleted when the new one is there. */
export async function replaceFolder(from: string, to: string): Promise<void> {
  const aside = await setAside(to);
  await renameNewFolder(from, to);
  // The new one is good, whoever still holds a file of the old one. It goes with the next.
  await remove(aside).catch(() => {});
}

/** Deletes what was dismissed, and what a client was still deleting from this folder when it ended. */
export async function endRemovals(parent: string, by = remove): Promise<void> {
  const names = await readdir(parent).catch(() => []);
  for (const name of names.filter(each => each.endsWith(ASIDE))) await by(join(parent, name));
}

async function setAside(folder: string): Promise<string> {
  const aside = folder + ASIDE;
  await remove(aside);
  await renameIfThere(folder, aside);
  return aside;
}

const renameIfThere = (from: string, to: string): Promise<void> =>
  rename(from, to).catch(error => {
    if (error.code !== 'ENOENT') throw error;
  });
