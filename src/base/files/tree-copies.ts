import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type CopyOptions, copyPath, fileKind } from './file-system';

/** Copies a file, or each child of a folder; the first failure ends it. */
export async function copyFile(source: string, target: string, options: CopyOptions = {}): Promise<void> {
  if (fileKind(source) === 'file') return copyPath(source, target, options);
  for (const name of await readdir(source)) {
    try {
      await copyPath(join(source, name), join(target, name), options);
    } catch (error) {
      console.log('复制失败', error, `${source}_${target}`);
      throw error;
    }
  }
}
