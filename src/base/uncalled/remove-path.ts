import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rm } from '../../shell/tools/held-files';
import { fileKind } from '../files/file-system';

/** Returns true when the whole folder was removed. If one of its entries can't be removed, the others still are. */
export async function removePath(dir: string): Promise<boolean> {
  if (fileKind(dir) !== 'dir') return false;
  try {
    await rm(dir, { recursive: true });
    return true;
  } catch (error) {
    console.log('移除文件夹失败，尝试移除子文件', error);
    for (const name of await readdir(dir).catch(() => [])) await removeEntry(join(dir, name));
    return false;
  }
}

async function removeEntry(path: string): Promise<void> {
  try {
    await rm(path, { recursive: true });
    console.log('移除', path);
  } catch (error) {
    console.log('删除失败', error, path);
  }
}
