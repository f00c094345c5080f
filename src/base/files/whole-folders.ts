/**
 * Folders that count as complete when they are there. Deleting takes time, and a client that is killed meanwhile must
 * not leave a part under the folder's name: they go under another one.
 */
import { rename, rm } from '../../shell/tools/held-files';

export async function removeFolder(folder: string): Promise<void> {
  await rm(await setAside(folder), { recursive: true, force: true });
}

/** Puts a whole folder in the place of another one, which is deleted when the new one is there. */
export async function replaceFolder(from: string, to: string): Promise<void> {
  const aside = await setAside(to);
  await rename(from, to);
  await rm(aside, { recursive: true, force: true });
}

async function setAside(folder: string): Promise<string> {
  const aside = `${folder}.gone`;
  await rm(aside, { recursive: true, force: true });
  await rename(folder, aside).catch(error => {
    if (error.code !== 'ENOENT') throw error;
  });
  return aside;
}
