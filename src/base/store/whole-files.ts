/**
 * Files that are never half-written: written beside, on the disk itself before they are renamed into place. After a
 * kill or a power cut there is the old content or the new.
 */
import { closeSync, fsyncSync, openSync, writeFileSync } from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { rename, renameSync, rm } from '../../shell/tools/held-files';
import { Turns } from '../tools/keyed-queue';

/** A large one that comes in pieces is written piece by piece: nobody has to wait while it is put together. */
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

/** Names beside a file; they start again with every run, so what a killed one has left is overwritten. */
let besides = 0;
const besideOf = (path: string) => `${path}.${++besides}.new`;

/** A short text is on the disk sooner than a long one: without turns the older could replace the newer. */
const turns = new Turns();

export function writeWhole(path: string, data: FileContent): Promise<void> {
  return turns.take(path, async () => {
    const beside = besideOf(path);
    try {
      await writeDurably(beside, data);
      await rename(beside, path);
    } catch (error) {
      await rm(beside, { force: true });
      throw error;
    }
  });
}

export function writeWholeSync(path: string, data: FileContent, beside = besideOf(path)): void {
  const file = openSync(beside, 'w');
  try {
    writeFileSync(file, isPieces(data) ? Buffer.concat(data) : data);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(beside, path);
}

export const readJSON = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, 'utf8'));
