/** The file of the connection's quality log, and its way to the collector. */

import { closeSync, mkdirSync, openSync, readdirSync, readFileSync, writeSync } from 'node:fs';
import { EOL } from 'node:os';
import { join } from 'node:path';
import { compress } from '../base/files/archives';
import { Md5File } from '../base/files/file-hash';
import { fileKind, removePaths } from '../base/files/file-system';
import { SocketMarkPointLog } from '../base/log/logger';
import { writeWhole } from '../base/store/whole-files';
import { logDateFormat } from '../base/tools/dates';
import { isObject } from '../base/tools/type-guards';
import type { Fields } from '../base/tools/urls';
import { renameSync } from '../shell/tools/held-files';
import { parseJson } from '../vocabulary/parse-json';

export const DATA_FILE_NAME = 'data.json';
const UPLOAD_TRIES = 2;
/** Limits the unsent logs of a computer that is never online for long. Older ones are deleted. */
const MAX_WAITING_LOGS = 50;

export type MarkRecord = Record<string, unknown>;

/** Uploads an archive. Resolves to whether it has arrived. */
export type SendArchive = (query: Fields, archivePath: string) => Promise<boolean>;

/**
 * A log file with one JSON record per line. The operating system has a record when `write` returns, so a killed process
 * loses none. Before an upload the file is moved into a folder of its own, which stays until the collector has accepted
 * it. An upload that was interrupted is repeated the next time.
 */
export class MarkLog {
  private descriptor: number | undefined;
  private pendingUpload: Promise<void> = Promise.resolve();
  /** The path of each log's room in the service's tree, by the log's folder. */
  private readonly nodesIDs = new Map<string, string>();
  /** Folders whose log the collector has refused. They are sent last, so that they can't block the others for ever. */
  private readonly refusedFolders = new Set<string>();
  private lastFolderNumber = 0;

  constructor(
    private readonly folder: string,
    private readonly sendArchive: SendArchive,
    private readonly now: () => number,
  ) {}

  write(records: MarkRecord[]): void {
    if (records.length === 0) return;
    if (this.descriptor === undefined) {
      mkdirSync(this.folder, { recursive: true });
      this.descriptor = openSync(this.dataPath, 'a');
    }
    writeSync(this.descriptor, textOf(records));
  }

  /**
   * Sends everything that has been written, one archive after the other, and stops at the first that isn't accepted.
   * Resolves in either case.
   */
  async upload(nodesID?: string): Promise<void> {
    this.moveToUploadFolder(nodesID);
    this.pendingUpload = this.pendingUpload.then(() => this.sendWaitingLogs());
    await this.pendingUpload;
  }

  /** Leaves the log in its folder, for a developer to read. */
  keepCopy(): void {
    this.close();
    if (fileKind(this.dataPath)) renameSync(this.dataPath, join(this.folder, `data.${this.now()}.json`));
  }

  /** Forgets what has been written. */
  clear(): void {
    this.close();
    removePaths(this.dataPath);
  }

  private get dataPath(): string {
    return join(this.folder, DATA_FILE_NAME);
  }

  private close(): void {
    if (this.descriptor !== undefined) closeSync(this.descriptor);
    this.descriptor = undefined;
  }

  private moveToUploadFolder(nodesID?: string): void {
    this.close();
    if (!fileKind(this.dataPath)) return;
    this.lastFolderNumber = Math.max(this.now(), this.lastFolderNumber + 1);
    const name = String(this.lastFolderNumber);
    mkdirSync(join(this.folder, name));
    renameSync(this.dataPath, join(this.folder, name, DATA_FILE_NAME));
    if (nodesID) this.nodesIDs.set(name, nodesID);
  }

  /** Deletes the oldest unsent logs if there are too many. Returns the folders of the others, the oldest first. */
  private pruneWaitingFolders(): string[] {
    if (!fileKind(this.folder)) return [];
    const names = readdirSync(this.folder)
      .filter(name => /^\d+$/.test(name))
      .sort();
    for (const oldName of names.splice(0, names.length - MAX_WAITING_LOGS))
      removePaths(join(this.folder, oldName));
    return names;
  }

  private sendOrderOf = (name: string): number => Number(this.refusedFolders.has(name));

  private async sendWaitingLogs(): Promise<void> {
    try {
      const names = this.pruneWaitingFolders().toSorted((a, b) => this.sendOrderOf(a) - this.sendOrderOf(b));
      for (const name of names) {
        if (await this.sendFolder(name)) continue;
        this.refusedFolders.add(name);
        return;
      }
    } catch (error) {
      // Such as a folder that a virus scanner holds; the next upload looks again.
      SocketMarkPointLog.error('上传长链接 失败', error);
    }
  }

  /** Returns false when the collector hasn't accepted the log, so that there is no use in sending the next one. */
  private async sendFolder(name: string): Promise<boolean> {
    const folder = join(this.folder, name);
    try {
      const records = await readRecords(join(folder, DATA_FILE_NAME));
      // The first records of a class still name the class before, until the page has sent its ids.
      const { uid, liveRoomID } = records.findLast(record => record.uid && record.liveRoomID) ?? {};
      if (!uid || !liveRoomID) {
        SocketMarkPointLog.info('上传日志文件失败，缺少必要参数: uid=', uid, liveRoomID);
        removePaths(folder);
        return true;
      }
      // The ids come from a page, so they must be made safe for a path.
      const archiveName = `${uid}-${liveRoomID}-${logDateFormat(this.now())}`.replace(/[^\w-]/g, '_');
      const archivePath = join(folder, `${archiveName}.zip`);
      await compress(join(folder, DATA_FILE_NAME), archivePath, 'zip');
      const { md5: file_md5 } = await Md5File.createMd5(archivePath);
      const ids = { uid: String(uid), liveRoomID: String(liveRoomID), nodesID: this.nodesIDs.get(name) };
      const hasArrived = await this.sendWithRetries(
        { ...ids, file_md5, file_lines: records.length },
        archivePath,
      );
      SocketMarkPointLog.info(`上传长链接日志 ${hasArrived ? '成功' : '失败'}`);
      removePaths(hasArrived ? folder : archivePath);
      return hasArrived;
    } catch (error) {
      SocketMarkPointLog.error('上传长链接 失败', error);
      return true;
    }
  }

  private async sendWithRetries(query: Fields, archivePath: string): Promise<boolean> {
    for (let attempt = 0; attempt < UPLOAD_TRIES; attempt++) {
      if (await this.sendArchive(query, archivePath)) return true;
    }
    SocketMarkPointLog.info('上传长链接日志，达到最大重试次数', UPLOAD_TRIES);
    return false;
  }
}

/** Reads the records of a log. A line that was cut off when the process was killed is removed from the file. */
async function readRecords(path: string): Promise<MarkRecord[]> {
  if (!fileKind(path)) return [];
  const lines = readFileSync(path, 'utf8').split(EOL).filter(Boolean);
  const records = lines.flatMap(line => {
    const record = parseJson<MarkRecord | undefined>(line, undefined, error =>
      SocketMarkPointLog.error('解析打点日志文件异常', error),
    );
    return isObject(record) ? [record] : [];
  });
  if (records.length < lines.length) await writeWhole(path, textOf(records));
  return records;
}

const textOf = (records: MarkRecord[]) => records.map(record => JSON.stringify(record) + EOL).join('');
