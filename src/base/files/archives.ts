/** Packing and unpacking. An archive appears whole or not at all; nothing is unpacked outside its target folder. */
import { mkdir, readdir } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { rename, rm } from '../../shell/tools/held-files';
import { KeyedQueue } from '../tools/keyed-queue';
import type { ArchiveKind, Archiver } from './archivers';
import { fileKind, findAlphabeticallyFirst } from './file-system';

/** Loads the archivers when there is an archive to open: their libraries are large, and a start needs none. */
async function archiverOf(kind: string): Promise<Archiver | undefined> {
  const { archivers } = await import('./archivers');
  return Object.hasOwn(archivers, kind) ? archivers[kind as ArchiveKind] : undefined;
}

/**
 * Packs a file or a folder. With `ignoreBase` a folder's contents are packed without the folder itself. An unknown kind
 * of archive does nothing.
 */
export async function compress(
  source: string,
  target: string,
  kind: string = 'zip',
  { ignoreBase = false }: Pick<DecompressOptions, 'ignoreBase'> = {},
): Promise<void> {
  const archiver = await archiverOf(kind);
  if (!archiver) return;
  const temporaryPath = `${target}.new`;
  try {
    await archiver.pack(source, temporaryPath, ignoreBase);
    await rename(temporaryPath, target);
  } catch (error) {
    await rm(temporaryPath, { force: true });
    throw error;
  }
}

export interface DecompressOptions {
  /** Unpacks what the archive's top folder holds, without the folder. */
  ignoreBase?: boolean;
  /** With `ignoreBase`: an archive that has this file at its top has no top folder. */
  topFile?: string;
  /** Needed if the extension of the archive's name doesn't tell the kind. */
  kind?: ArchiveKind;
}

/** One queue for each target folder, since archives for the same target use the same temporary folder beside it. */
const unpackingQueue = new KeyedQueue();

/** Unpacks over what the target folder holds. An unknown kind of archive does nothing. */
export async function decompress(
  source: string,
  target: string,
  options: DecompressOptions = {},
): Promise<void> {
  const archiver = await archiverOf(options.kind ?? extname(source).slice(1));
  if (!archiver) return;
  await unpackingQueue.run(target, () => unpackOver(archiver, source, target, options));
}

async function unpackOver(
  archiver: Archiver,
  source: string,
  target: string,
  { ignoreBase, topFile }: DecompressOptions,
): Promise<void> {
  const temporaryFolder = `${target.replace(/[\\/]+$/, '')}.unpacking`;
  await rm(temporaryFolder, { recursive: true, force: true });
  try {
    await mkdir(temporaryFolder, { recursive: true });
    await archiver.unpack(source, temporaryFolder);
    const topFolder = ignoreBase ? await findTopFolder(temporaryFolder, topFile) : undefined;
    await mergeFolder(temporaryFolder, target, topFolder);
    if (topFolder) await mergeFolder(join(temporaryFolder, topFolder), target);
  } finally {
    await rm(temporaryFolder, { recursive: true, force: true });
  }
}

async function findTopFolder(folder: string, topFile?: string): Promise<string | undefined> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (entries.some(({ name }) => name === topFile)) return undefined;
  const firstName = findAlphabeticallyFirst(entries.map(({ name }) => name));
  return entries.find(({ name }) => name === firstName)?.isDirectory() ? firstName : undefined;
}

/** Moves a folder's entries over those of another; folders of the same name are joined. */
export async function mergeFolder(from: string, to: string, exceptName?: string): Promise<void> {
  await mkdir(to, { recursive: true });
  for (const entry of await readdir(from, { withFileTypes: true })) {
    if (entry.name === exceptName) continue;
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    const targetKind = fileKind(target);
    if (entry.isDirectory() && targetKind === 'dir') {
      await mergeFolder(source, target);
    } else {
      if (targetKind) await rm(target, { recursive: true });
      await rename(source, target);
    }
  }
}
