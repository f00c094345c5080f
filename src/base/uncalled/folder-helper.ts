import { mkdirSync, readdirSync, statSync } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { decompress } from '../files/archives';
import {
  type CopyOptions,
  copyPath,
  copyPathSync,
  fileKind,
  listByTime,
  movePath,
  removePaths,
  renameInPlace,
} from '../files/file-system';
import { inBackground } from '../log/background';
import { FolderLog } from '../log/logger';
import { failureText } from '../tools/failures';

export interface Inspection {
  name: string;
  type: 'file' | 'dir';
  size: number;
  accessTime: Date;
  modifyTime: Date;
  children?: Inspection[];
}

/**
 * Copies, moves and removes folders, with a log line for each step. Failures are returned, not thrown, unless a method
 * says otherwise.
 */
export class FolderHelper {
  /** Fails when nothing is there. */
  _isFolder(path: string): boolean {
    return statSync(path).isDirectory();
  }

  _isExit(path: string): boolean | undefined {
    if (!path) {
      FolderLog.error('缺少文件夹路径');
      return undefined;
    }
    const exists = fileKind(path) !== false;
    FolderLog.info(exists ? `文件夹存在,路径为${path}` : '文件夹不存在');
    return exists;
  }

  _isBatchExit(paths: readonly string[]): boolean | undefined {
    if (!Array.isArray(paths)) {
      FolderLog.error('批量检查路径为数组');
      return undefined;
    }
    return paths.map(path => this._isExit(path)).every(Boolean);
  }

  /** With all missing parents. Failures reach the caller. */
  _create(path: string): void {
    if (path) mkdirSync(path, { recursive: true });
    else FolderLog.error('文件路径不能为空');
  }

  _batchCreate(paths: readonly string[]): void {
    if (!Array.isArray(paths)) {
      FolderLog.error('批量创建文件夹，请输入数组格式');
      return;
    }
    FolderLog.info('开始批量创建文件夹');
    for (const path of paths) this._create(path);
    FolderLog.info('文件夹创建完毕');
  }

  /** Names only; nothing when there is no such folder. */
  _list(path: string): string[] | undefined {
    return fileKind(path) ? readdirSync(path) : undefined;
  }

  readonly _listDir = listByTime;

  /** Replaces what is at `to`. */
  async _move(from: string, to: string): Promise<boolean> {
    const isMoved = await succeeds(movePath(from, to));
    FolderLog.info('移动文件从', from, '到', to, isMoved ? '成功' : '失败');
    return isMoved;
  }

  /** One path or a list; a missing one is ignored, failures reach the caller. */
  _remove(paths: string | readonly string[]): void {
    if (typeof paths === 'string') FolderLog.info(`删除文件夹 ----> ${paths}`);
    else FolderLog.info(`批量删除文件夹 ---> ${JSON.stringify(paths)}`);
    removePaths(paths);
  }

  /** Copies synchronously. If that fails, it tries once more in the background. */
  _copy(from: string, to: string, options?: CopyOptions): void {
    if (!this._isExit(from)) return;
    FolderLog.info(`拷贝文件夹从 ${from} 拷贝到 ${to}`);
    try {
      copyPathSync(from, to, options);
    } catch (error) {
      FolderLog.error(`拷贝文件夹从 ${from} 拷贝到 ${to} 失败，再试一次: ${failureText(error)}`);
      if (this._isExit(from)) inBackground('second copy', this.copyAgain(from, to, options));
    }
  }

  async _copyAsync(from: string, to: string, options?: CopyOptions): Promise<boolean> {
    const isCopied = await succeeds(copyPath(from, to, options));
    FolderLog.info(`拷贝文件夹从 ${from} 拷贝到 ${to} ${isCopied ? '成功' : '错误'}`);
    return isCopied;
  }

  /** Replaces an entry of the new name. */
  _rename(path: string, newName: string): void {
    try {
      renameInPlace(path, newName);
    } catch (error) {
      FolderLog.error(`文件夹改名失败: ${failureText(error)}`);
    }
  }

  /** The whole tree with its times. */
  async _inspect(path: string): Promise<Inspection | undefined> {
    try {
      return await inspect(path);
    } catch (error) {
      FolderLog.error(`获取目标路径${path}错误，错误信息:${failureText(error)}`);
      return undefined;
    }
  }

  /** Unpacks a tar archive. */
  async _decompress(path: string, target: string): Promise<boolean> {
    const pathsText = `解压路径: ${path}, 目标路径: ${target}`;
    try {
      await decompress(path, target, { kind: 'tar' });
      FolderLog.info(`文件解压成功, ${pathsText}`);
      return true;
    } catch (error) {
      FolderLog.error(`文件解压失败, ${pathsText}, 错误详情:${failureText(error)}`);
      return false;
    }
  }

  /** Lays a folder over another: same names are replaced, the others stay. */
  async _merge(from: string, to: string): Promise<boolean> {
    const pathsText = `源目录: ${from}, 目标目录: ${to}`;
    try {
      await copyPath(from, to, { overwrite: true });
      FolderLog.info(`文件合并成功, ${pathsText}`);
      return true;
    } catch (error) {
      FolderLog.error(`文件合并失败, ${pathsText}, 错误详情:${failureText(error)}`);
      return false;
    }
  }

  async _createTempDir(path: string): Promise<boolean> {
    try {
      if (fileKind(path) === 'dir') return true;
    } catch (error) {
      FolderLog.error(`文件夹路径检查失败 ----->${failureText(error)}`);
      return false;
    }
    try {
      await mkdir(path, { recursive: true });
      FolderLog.info(`文件夹创建成功, 目录: ${path}`);
      return true;
    } catch (error) {
      FolderLog.error(`文件夹创建失败, 目录: ${path}, 错误详情:${failureText(error)}`);
      return false;
    }
  }

  private async copyAgain(from: string, to: string, options?: CopyOptions): Promise<void> {
    if (await succeeds(copyPath(from, to, options))) FolderLog.info('拷贝文件夹重试后成功了');
    else FolderLog.error('拷贝文件夹重试后也失败了');
  }
}

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

async function inspect(path: string): Promise<Inspection> {
  const stats = await stat(path);
  const { size, atime: accessTime, mtime: modifyTime } = stats;
  if (!stats.isDirectory()) return { name: basename(path), type: 'file', size, accessTime, modifyTime };
  const children = await Promise.all((await readdir(path)).map(name => inspect(join(path, name))));
  const totalSize = children.reduce((sum, child) => sum + child.size, 0);
  return { name: basename(path), type: 'dir', size: totalSize, accessTime, modifyTime, children };
}

export const folderHelper = new FolderHelper();
