/** File tools of the first generation. They print their failures and never pass them on. */
import { createWriteStream, type WriteStream } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, normalize, sep } from 'node:path';
import { rm } from '../../shell/tools/held-files';
import { copyPath } from '../files/file-system';

const MAX_ATTEMPTS = 3;
const MAX_WAITING_LINES = 149;

/** Appends lines to a file and keeps the latest ones until the file can take them. */
export class FileBase {
  /** Attempts to open each path, over the life of the process. */
  private static readonly trytimes = new Map<string, number>();

  fileReady = false;
  canWrite = true;
  /** Time of the last flush, in seconds since the epoch. */
  messTime = 0;
  messageTable: string[] = [];
  writeStreame: WriteStream | undefined;
  fileReadyCb: (() => void) | undefined;

  constructor(filePath: string, cb?: () => void) {
    void FileBase.judgeAndMakFile(filePath, this, cb);
  }

  static async doesFileExit(path: string): Promise<boolean> {
    return stat(path).then(
      () => true,
      () => false,
    );
  }

  /** Makes the folder with all missing parents; "" when that fails. */
  static async JudgeAndReturnAnExitPath(dirpath: string): Promise<string> {
    const path = normalize(dirpath);
    try {
      await mkdir(path, { recursive: true });
      return path;
    } catch (error) {
      if (await FileBase.doesFileExit(path)) return path;
      console.log(error);
      return '';
    }
  }

  /** Removes what the folder holds and, unless told otherwise, the folder. */
  static async emptyDir(filePath: string, droppath = true): Promise<void> {
    try {
      for (const name of (await readdir(filePath)).reverse()) {
        await rm(join(filePath, name), { recursive: true });
      }
      if (droppath) await rm(filePath, { recursive: true });
    } catch (error) {
      console.log(error);
    }
  }

  /** Goes on after a file that can't be copied, also in subfolders. */
  static async copyDirToAnotherDir(dirname: string, targetpath: string, classexit = false): Promise<void> {
    if ((await FileBase.JudgeAndReturnAnExitPath(targetpath)) !== targetpath) return;
    const entries = await readdir(dirname, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.reverse()) {
      const [source, target] = [join(dirname, entry.name), join(targetpath, entry.name)];
      // `copyPath` refuses to copy a folder into itself. Here that would never end.
      const isIntoItself = target.startsWith(join(source, sep));
      try {
        if (entry.isDirectory() && !isIntoItself)
          await FileBase.copyDirToAnotherDir(source, target, classexit);
        else await copyPath(source, target, { overwrite: true });
      } catch {
        console.error(`${classexit ? '下课' : '初始化'}状态拷贝${entry.name}出问题`);
      }
    }
  }

  static async dropFiles(filePath: string | readonly string[]): Promise<void> {
    try {
      await Promise.all([filePath].flat().map(path => rm(path)));
    } catch {
      console.log('删除文件出错');
    }
  }

  static async judgeAndMakFile(filepath: string, fb: FileBase, cb?: () => void): Promise<void> {
    if (extname(basename(filepath)).length < 2 && !(await FileBase.doesFileExit(filepath))) {
      console.error('创建文件出错', new Error('文件格式有问题'));
      return;
    }
    const attempts = (FileBase.trytimes.get(filepath) ?? 0) + 1;
    if (attempts > MAX_ATTEMPTS) return;
    FileBase.trytimes.set(filepath, attempts);
    try {
      await mkdir(dirname(filepath), { recursive: true });
      await fb.open(filepath);
    } catch (error) {
      console.error(error);
      return FileBase.judgeAndMakFile(filepath, fb, cb);
    }
    FileBase.trytimes.delete(filepath);
    fb.fileReady = true;
    fb.fileReadyCb?.();
    cb?.();
  }

  /** Adds a line, then writes all waiting lines at once. With `storemessage` the line is not added. */
  stroeMessage(mes: string, storemessage = false): void {
    if (!storemessage) this.messageTable = [...this.messageTable, `${mes}\n`].slice(-MAX_WAITING_LINES);
    if (this.fileReady) this.flush();
  }

  streamClose(): void {
    this.writeStreame?.end();
  }

  changeWriteStatus(status: boolean): void {
    this.canWrite = status;
  }

  emptyMessageTable(): void {
    this.messageTable = [];
  }

  private flush(): void {
    this.writeStreame?.write(this.messageTable.join(''));
    this.emptyMessageTable();
    this.messTime = Math.floor(Date.now() / 1000);
  }

  private open(path: string): Promise<void> {
    const stream = createWriteStream(path, { flags: 'a+', encoding: 'utf8', mode: 0o666 });
    this.writeStreame = stream;
    stream.on('finish', () => console.log('文件写入完成'));
    stream.on('close', () => console.log('文件已关闭'));
    stream.on('drain', () => {
      console.log('监控区内存已全部写完');
      this.canWrite = true;
      if (this.messageTable.length > 0) this.flush();
    });
    return new Promise((resolve, reject) => {
      stream.on('open', descriptor => {
        console.log('文件已打开', descriptor);
        resolve();
      });
      stream.on('error', error => {
        console.log('写入发生异常', error);
        reject(error);
      });
    });
  }
}
