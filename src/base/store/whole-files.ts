/**
 * Writes files that are never half-written. The content goes to a temporary file beside the real one, is flushed to the
 * disk, and is then renamed into place. So after a kill or a power cut the file has its old content or its new one.
 */
import { closeSync, fsyncSync, openSync, writeFileSync } from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { rename, renameSync, rm } from '../../shell/tools/held-files';
import { KeyedQueue } from '../tools/keyed-queue';

/** Large content can come in pieces. These are written one by one, so that joining them doesn't block the thread. */
export type FileContent = string | Uint8Array | readonly Uint8Array[];

const isPieces = (data: FileContent): data is readonly Uint8Array[] => Array.isArray(data);

export async function writeDurably(path: string, data: FileContent): Promise<void> {
  const file = await open(path, 'w');
  try {
    if (isPieces(data)) for (const piece of data) await file.writeFile(piece);
    else await file.writeFile(data);
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Numbers the temporary files. It starts again with every run, so that files left by a killed run are overwritten. */
let temporaryFileCount = 0;
const temporaryPathOf = (path: string) => `${path}.${++temporaryFileCount}.new`;

/** Queues the writes to the same file. Otherwise a long text, which takes longer, could replace a newer short one. */
const writeQueue = new KeyedQueue();

export function writeWhole(path: string, data: FileContent): Promise<void> {
  return writeQueue.run(path, async () => {
    const temporaryPath = temporaryPathOf(path);
    try {
      await writeDurably(temporaryPath, data);
      await rename(temporaryPath, path);
    } catch (error) {
      await rm(temporaryPath, { force: true });
      throw error;
    }
  });
}

export function writeWholeSync(path: string, data: FileContent, temporaryPath = temporaryPathOf(path)): void {
  const descriptor = openSync(temporaryPath, 'w');
  try {
    writeFileSync(descriptor, isPieces(data) ? Buffer.concat(data) : data);
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
  renameSync(temporaryPath, path);
}

export const readJSON = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, 'utf8'));
