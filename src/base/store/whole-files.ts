/**
 * Files that are never half-written: written beside, on the disk itself before they are renamed into place. After a
 * kill or a power cut there is the old content or the new.
 */
import { closeSync, fsyncSync, openSync, writeFileSync } from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { rename, renameSync, rm } from '../tools/held-files';
import { Turns } from '../tools/keyed-queue';

export type FileContent = string | Uint8Array;

export async function writeDurably(path: string, data: FileContent): Promise<void> {
  const file = await open(path, 'w');
  try {
    await file.writeFile(data);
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
    writeFileSync(file, data);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(beside, path);
}

export const readJSON = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, 'utf8'));
