import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { EOL } from 'node:os';
import { dirname } from 'node:path';
import { compress } from './archives';
import { fileKind, removePaths, renameInPlace } from './file-system';

/** A file that grows line by line; a line is in it when `write` returns. */
export class FileOperation {
  constructor(
    readonly filePath: string,
    clear = false,
  ) {
    if (clear) removePaths(filePath);
    this.create(filePath);
  }

  /** False when something is there already. */
  create(path: string): boolean {
    if (fileKind(path)) return false;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
    return true;
  }

  write(data: string, line = false): void {
    appendFileSync(this.filePath, line ? data + EOL : data);
  }

  async zip(zipName: string): Promise<void> {
    if (!fileKind(this.filePath)) return;
    await compress(this.filePath, zipName, 'zip');
    console.log('打包成功');
  }

  remove(filePath = this.filePath): void {
    removePaths(filePath);
  }

  removeZip(zipFilePath: string): void {
    removePaths(zipFilePath);
  }

  rename(filePath: string, name: string): void {
    renameInPlace(filePath, name);
  }
}
