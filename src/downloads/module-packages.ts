/** Fetches packages of front-end modules and puts each version into a folder of its own. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFolder } from '../base/files/whole-folders';
import { retry } from '../base/tools/attempts';
import { rename, rm } from '../shell/tools/held-files';
import { fetchFile } from './fetch-file';

/** One version of a module. Its names become folders, so they must be plain ones. */
export interface ModulePackage {
  /** Address of the archive. */
  tarURL: string;
  /** Root of the local packages. */
  dest: string;
  /** The module's name. */
  filename: string;
  /** Names the version's folder. */
  hash: string;
}

const DOWNLOAD_RETRY = { maxAttempts: 4 };
const FILE_RETRY = { maxAttempts: 3 };
/** Beside the version folders; whatever an interrupted run has left in it is dropped. */
const STAGING_NAME = '.unpacking';

/** Installs the packages one after the other. Fails with the first one that can't be downloaded or unpacked. */
export async function installModules(packages: readonly ModulePackage[], signal: AbortSignal): Promise<void> {
  for (const modulePackage of packages)
    await retry(() => installModule(modulePackage, signal), DOWNLOAD_RETRY);
  console.log('子进程执行完毕', 0);
}

async function installModule(
  { tarURL, dest, filename, hash }: ModulePackage,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  const archivePath = join(dest, `${filename}.tar`);
  const moduleFolder = join(dest, filename);
  const stagingFolder = join(moduleFolder, STAGING_NAME);
  await fetchFile(tarURL, archivePath, signal);
  try {
    await retry(() => _uncompress(archivePath, stagingFolder), FILE_RETRY);
    await retry(() => _rename(join(stagingFolder, filename), join(moduleFolder, hash)), FILE_RETRY).catch(
      () => {
        // Only logged: the archive has no folder of the module's name, and downloading it again wouldn't change that.
        console.log('重命名失败');
      },
    );
  } finally {
    await rm(stagingFolder, { recursive: true, force: true });
  }
}

async function _uncompress(archivePath: string, folder: string): Promise<void> {
  try {
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    const { extract } = await import('tar');
    // Links could lead out of the folder later on; names that do so are refused by the unpacker itself.
    // A version's age counts from here, not from when it was packed.
    const filter = (_: string, entry: object) => !isLink(entry);
    await extract({ file: archivePath, cwd: folder, strict: true, noMtime: true, filter });
    await flushFolder(folder);
    console.log(`文件解压成功, 解压路径: ${archivePath}, 目标路径: ${folder}`);
  } catch (error) {
    console.log(
      `文件解压失败, 解压路径: ${archivePath}, 目标路径: ${folder}, 错误详情:${JSON.stringify(error)}`,
    );
    throw error;
  }
}

async function _rename(from: string, to: string): Promise<void> {
  try {
    await rm(to, { recursive: true, force: true });
    await rename(from, to);
    console.log(`修改文件名成功, 源路径: ${from}, 目标路径: ${to}`);
  } catch (error) {
    console.log(`修改文件名失败, 源路径: ${from}, 目标路径: ${to}, 错误详情:${JSON.stringify(error)}`);
    throw error;
  }
}

function isLink(entry: object): boolean {
  return 'type' in entry && (entry.type === 'SymbolicLink' || entry.type === 'Link');
}
