/** Zips and the folders they are unpacked into. Whoever writes one has it for himself until he is done. */
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { layOver } from '../base/files/archives';
import { Turns } from '../base/tools/keyed-queue';
import { rm } from '../shell/tools/held-files';
import { heavyWork } from './heavy-work';

const turns = new Turns();

/** For work on a zip and on what comes out of it. Others who want the same zip wait, and then find it there. */
export const withPackage = <T>(zip: string, work: () => Promise<T>): Promise<T> => turns.take(zip, work);

/** The folder is there when all of it is: nobody meets a half-unpacked package, not even after a crash. */
export function unpackPackage(
  zip: string,
  folder: string,
  { isShared = false }: { isShared?: boolean } = {},
): Promise<void> {
  const target = folder.replace(/[\\/]+$/, '');
  const beside = `${target}.unpacking`;
  return turns.take(target, async () => {
    await rm(beside, { recursive: true, force: true });
    try {
      await mkdir(beside, { recursive: true });
      await heavyWork.run('unpack', { archive: zip, folder: beside });
      await mkdir(dirname(target), { recursive: true });
      if (isShared) await layOver(beside, target);
      else await heavyWork.run('replace', { from: beside, to: target });
    } finally {
      await rm(beside, { recursive: true, force: true });
    }
  });
}
