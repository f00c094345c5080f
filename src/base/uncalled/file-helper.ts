import {
  accessSync,
  constants,
  createReadStream,
  createWriteStream,
  mkdirSync,
  type ReadStream,
  readFileSync,
  statSync,
  type WriteStream,
} from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type FileKind, fileKind, removePaths, renameInPlace } from '../files/file-system';
import { inBackground } from '../log/background';
import { FileLog } from '../log/logger';
import { writeWhole, writeWholeSync } from '../store/whole-files';
import { failureText } from '../tools/failures';
import { pathStrFormat } from '../tools/path-format';

type Encoding = BufferEncoding | { encoding?: BufferEncoding | null } | null;

/** False for an empty path, which would mean the client's working directory. Then the complaint is logged. */
function checkPath(path: string | readonly string[] | undefined, complaint: string): boolean {
  if (path?.length) return true;
  FileLog.error(complaint);
  return false;
}

const toJSON = (data: unknown) => JSON.stringify(data) ?? 'null';
const encodingOf = (options: Encoding) => (typeof options === 'string' ? options : options?.encoding);

/**
 * Reads, writes and removes single files, with a log line for each step. Failures are returned, not thrown, unless a
 * method says otherwise.
 */
export class FileHelper {
  /** Whether the file is older than `expires` milliseconds. Fails when there is none. */
  _checkCreateTime(path: string, expires: number): boolean | undefined {
    if (!checkPath(path, '检查创建时间是否过期，文件路径入参为空')) return undefined;
    return statSync(path).birthtimeMs + expires < Date.now();
  }

  _checkModifyTime(path: string, expires: number): boolean | undefined {
    if (!checkPath(path, '检查更新时间是否过期，文件路径入参为空')) return undefined;
    return statSync(path).mtimeMs + expires < Date.now();
  }

  /** Writes the JSON text of the data and doesn't wait. */
  _writeFile(path: string, data: unknown, options?: Encoding): void {
    const whenWritten = this._writeFileResponse(path, data, options);
    if (whenWritten) inBackground('writing a file', whenWritten);
  }

  _writeFileResponse(path: string, data: unknown, options: Encoding = 'utf8'): Promise<boolean> | undefined {
    if (!checkPath(path, '异步写入文件，文件路径入参为空')) return undefined;
    const write = async () => writeWhole(path, Buffer.from(toJSON(data), encodingOf(options) ?? 'utf8'));
    return write().then(
      () => {
        FileLog.info(`文件写入成功，文件路径: ${path}`);
        return true;
      },
      error => {
        FileLog.error(`文件写入失败，文件路径：${path}, 错误详情: ${failureText(error)}`);
        return false;
      },
    );
  }

  _writeFileSync(path: string, data: unknown): void {
    if (!checkPath(path, '同步写入文件，文件路径入参为空')) return;
    try {
      writeWholeSync(path, toJSON(data));
    } catch (error) {
      FileLog.info(`同步写入文件错误，文件路径：${path}, 错误详情：${failureText(error)}`);
    }
  }

  /** Reads the file's text or, without an encoding, the value of the JSON in it. `null` on failure. */
  _readFile(path: string, options: Encoding = 'utf8'): Promise<unknown> | undefined {
    if (!checkPath(path, '异步读取文件，文件路径入参为空')) return undefined;
    return this.read(path, encodingOf(options));
  }

  /** The raw bytes, read before this returns; an empty text on failure. */
  _readFileSync(path: string): Promise<Buffer | ''> | undefined {
    if (!checkPath(path, '同步读取文件，文件路径入参为空')) return undefined;
    try {
      return Promise.resolve(readFileSync(path));
    } catch (error) {
      FileLog.error(`同步读取文件错误，文件路径：${path}, 错误详情: ${failureText(error)}`);
      return Promise.resolve('');
    }
  }

  /** One path or a list, files or whole folders. A missing path is ignored; failures reach the caller. */
  _remove(path: string | readonly string[]): void {
    if (!checkPath(path, '删除文件，文件路径入参为空')) return;
    if (typeof path === 'string') FileLog.info(`删除文件, 文件路径: ${path}`);
    else FileLog.info(`批量删除文件, 文件列表: ${JSON.stringify(path)}`);
    removePaths(path);
  }

  _createReadStream(path: string, options?: Parameters<typeof createReadStream>[1]): ReadStream | undefined {
    if (!checkPath(path, '读取文件流，文件路径入参为空')) return undefined;
    FileLog.info(`读取文件流，文件路径：${path}`);
    return createReadStream(path, options);
  }

  _createWriteStream(
    path: string,
    options?: Parameters<typeof createWriteStream>[1],
  ): WriteStream | undefined {
    if (!checkPath(path, '写入文件流，文件路径入参为空')) return undefined;
    FileLog.info(`写入文件流，文件路径：${path}`);
    return createWriteStream(path, options);
  }

  /** Whether anything is there, or something of the given type. */
  _isExit(path: string, config?: { type?: FileKind }): boolean | undefined {
    if (!checkPath(path, '检查文件，文件路径入参为空')) return undefined;
    const kind = fileKind(path);
    FileLog.info(`文件路径: ${path}`, kind);
    return config?.type ? kind === config.type : kind !== false;
  }

  /** Replaces an entry of the new name. Failures reach the caller. */
  _rename(path: string, newName: string): void {
    if (checkPath(path, '修改文件名，文件路径入参为空')) renameInPlace(path, newName);
  }

  /** Makes a folder with all missing parents. Failures reach the caller. */
  _mkdir(path: string, criteria?: { mode?: number }): void {
    if (!checkPath(path, '创建文件，文件夹路径入参为空')) return;
    const folder = pathStrFormat(path);
    if (this._isExit(folder)) {
      FileLog.info(`文件/文件夹已存在，路径：${folder}`);
      return;
    }
    FileLog.info(`创建文件，文件夹路径：${folder}`);
    mkdirSync(folder, { recursive: true, mode: criteria?.mode });
  }

  /** Whether the folder that holds the file can be written. */
  _checkWritePermission(filePath: string): boolean {
    const folder = dirname(filePath);
    try {
      statSync(folder);
    } catch (error) {
      console.error('获取文件状态出错', error);
      return false;
    }
    try {
      accessSync(folder, constants.W_OK);
      return true;
    } catch {
      console.error('没有写入权限');
      return false;
    }
  }

  private async read(path: string, encoding?: BufferEncoding | null): Promise<unknown> {
    if (!this._isExit(path)) {
      FileLog.error(`文件不存在，文件路径：${path}`);
      return null;
    }
    try {
      return encoding ? await readFile(path, encoding) : JSON.parse(await readFile(path, 'utf8'));
    } catch (error) {
      FileLog.error(`异步读取文件错误，文件路径：${path}, 错误详情: ${failureText(error)}`);
      return null;
    }
  }
}

export const fileHelper = new FileHelper();
