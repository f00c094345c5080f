/**
 * Zips and the folders they are unpacked into. Work on the same zip or folder is done one after the other.
 */
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { mergeFolder } from '../base/files/archives';
import { fileKind } from '../base/files/file-system';
import { KeyedQueue } from '../base/tools/keyed-queue';
import { rm } from '../shell/tools/held-files';
import { heavyWork } from './heavy-work';

const packageQueue = new KeyedQueue();
/** The zips that were unpacked into each shared folder since the client started. */
const zipsInSharedFolders = new Map<string, Set<string>>();

const withoutLastSlash = (folder: string) => folder.replace(/[\\/]+$/, '');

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
  const targetFolder = withoutLastSlash(folder);
  const temporaryFolder = `${targetFolder}.unpacking`;
  return packageQueue.run(targetFolder, async () => {
    await rm(temporaryFolder, { recursive: true, force: true });
    try {
      await mkdir(temporaryFolder, { recursive: true });
      await heavyWork.run('unpack', { archivePath: zipPath, folder: temporaryFolder });
      await mkdir(dirname(targetFolder), { recursive: true });
      if (isShared) {
        if (!fileKind(targetFolder)) zipsInSharedFolders.delete(targetFolder);
        await mergeFolder(temporaryFolder, targetFolder);
        const unpackedZips = zipsInSharedFolders.get(targetFolder) ?? new Set();
        zipsInSharedFolders.set(targetFolder, unpackedZips.add(zipPath));
      } else await heavyWork.run('replace', { from: temporaryFolder, to: targetFolder });
    } finally {
      await rm(temporaryFolder, { recursive: true, force: true });
    }
  });
}

/**
 * Whether a zip is unpacked. A shared folder may be there without its files, because zips that are fetched ahead of class stay
 * packed. What an earlier run of the client has put there isn't known, so it counts as missing.
 */
export const isUnpacked = (
  zipPath: string,
  folder: string,
  { isShared = false }: { isShared?: boolean } = {},
): boolean =>
  fileKind(folder) === 'dir' &&
  (!isShared || Boolean(zipsInSharedFolders.get(withoutLastSlash(folder))?.has(zipPath)));
