/** The packages on this machine: <module>/<version>/, with the module's pages directly in the version's folder. */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FolderLog, LorqLog } from '../../base/log/logger';
import { rm } from '../../shell/tools/held-files';

const DAY_MS = 86_400_000;
const EXPIRY_DAYS = 7;

interface Folder {
  name: string;
  modifiedTime: number;
}

export class PackageTree {
  constructor(readonly root: string) {}

  async listModules(): Promise<string[]> {
    return (await this.listFolders(this.root)).map(({ name }) => name);
  }

  /** Oldest first. */
  async listVersions(moduleName: string): Promise<string[]> {
    const folders = await this.listFolders(join(this.root, moduleName));
    return folders.sort((a, b) => a.modifiedTime - b.modifiedTime).map(({ name }) => name);
  }

  /** Full paths of a version's pages. */
  async listPages(moduleName: string, version: string): Promise<string[]> {
    const folder = join(this.root, moduleName, version);
    const names = await readdir(folder).catch(() => []);
    return names.filter(name => name.includes('.html')).map(name => join(folder, name));
  }

  async remove(moduleName: string, version: string): Promise<void> {
    await rm(join(this.root, moduleName, version), { recursive: true, force: true });
  }

  /** Versions that nothing has touched for more than seven whole days. */
  async deleteExpiredDirs(now = Date.now()): Promise<void> {
    for (const moduleName of await this.listModules()) {
      for (const { name, modifiedTime } of await this.listFolders(join(this.root, moduleName))) {
        const ageDays = Math.floor((now - modifiedTime) / DAY_MS);
        if (ageDays <= EXPIRY_DAYS) continue;
        LorqLog.info(`${moduleName}下${name}文件已过期，过期${ageDays}天, 准备删除`);
        await this.remove(moduleName, name);
      }
    }
  }

  private async listFolders(path: string): Promise<Folder[]> {
    try {
      const entries = await readdir(path, { withFileTypes: true });
      const folders = entries.filter(entry => entry.isDirectory());
      return await Promise.all(
        folders.map(async ({ name }) => ({ name, modifiedTime: (await stat(join(path, name))).mtimeMs })),
      );
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        FolderLog.error(`读取本地文件大小失败, path: ${path}, error: ${JSON.stringify(error)}`);
      }
      return [];
    }
  }
}
