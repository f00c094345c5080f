/**
 * Zips and the folders they are unpacked into. Work on the same zip or folder is done one after the other.
 */
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { mergeFolder } from '../base/files/archives';
import { KeyedQueue } from '../base/tools/keyed-queue';
import { rm } from '../shell/tools/held-files';
import { heavyWork } from './heavy-work';

const packageQueue = new KeyedQueue();

/** Does work on a zip and its contents. Other callers that need the same zip wait, and then find it there. */
export const withPackageLock = <T>(zipPath: string, work: () => Promise<T>): Promise<T> =>
  packageQueue.run(zipPath, work);

/**
 * Unpacks a zip. The package's folder appears only when it is complete, so that nobody finds half a package, not even
 * after a crash. A folder that is shared keeps what other packages have put there.
 */
export function unpackPackage(
  zipPath: string,
  folder: string,
  { isShared = false }: { isShared?: boolean } = {},
): Promise<void> {
  const targetFolder = folder.replace(/[\\/]+$/, '');
  const temporaryFolder = `${targetFolder}.unpacking`;
  return packageQueue.run(targetFolder, async () => {
    await rm(temporaryFolder, { recursive: true, force: true });
    try {
      await mkdir(temporaryFolder, { recursive: true });
      await heavyWork.run('unpack', { archivePath: zipPath, folder: temporaryFolder });
      await mkdir(dirname(targetFolder), { recursive: true });
      if (isShared) await mergeFolder(temporaryFolder, targetFolder);
      else await heavyWork.run('replace', { from: temporaryFolder, to: targetFolder });
    } finally {
      await rm(temporaryFolder, { recursive: true, force: true });
    }
  });
}
