import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { application } from '../../shell';

/** Points the updater of macOS at the folder of an installer. It reads the file as it is when that fails. */
export async function modifyUpdateConfig(url: string): Promise<void> {
  const file = join(application.getPath('resources'), 'app-update.yml');
  try {
    // Its library is large, and needed here alone.
    const { withAddress } = await import('./feed-text');
    await writeFile(file, withAddress(await readFile(file, 'utf8'), url));
  } catch (error) {
    console.error('app-update.yml', error);
  }
}
