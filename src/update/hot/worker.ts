import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { unzip } from '../../base/files/unzip';
import { replaceFolder } from '../../base/files/whole-folders';
import { writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { isDiskFull, toTransferError } from '../../downloads/transfer-records';
import { rm } from '../../shell/tools/held-files';
import type { Trust } from '../signature';
import { diffMd5 } from './check-bundle';
import { downloadBundle } from './download-bundle';
import { type FailureCode, HotUpdateError, runOrFailAs } from './hot-update-error';
import { removeIfPossible } from './remove';
import { replaceArchive } from './replace-archive';
import {
  fileNameOf,
  type HotUpdateResult,
  type LogEntry,
  type Manifest,
  resourcePaths,
  toJsonText,
} from './resources';
import { WorkerLog } from './worker-log';

/** The folder in a bundle. */
const UPDATE_FOLDER = 'updateDir';

/** The worker's one message. Times in milliseconds, 0 for a step that it didn't come to. */
export interface HotUpdateChildMessage {
  msg?: FailureCode;
  isSuccess: boolean;
  download_time: number;
  zip_time: number;
  check_archive_time: number;
  replace_time: number;
  loggerList: LogEntry[];
}

export interface WorkerDependencies {
  /** The bundle's address. */
  url: string;
  /** The installed client's resources. */
  folder: string;
  isWindows: boolean;
  trust: Trust;
  sendResult(message: HotUpdateChildMessage): Promise<void>;
}

/**
 * Fetches a bundle, checks it, and puts its archive in place; on Windows it stays staged until the client quits. Killed
 * at any moment, it leaves the client whole: only `replaceArchive` touches what a start needs.
 */
export class HotUpdateWorker {
  private readonly paths;
  private readonly draftFolder;
  private readonly log;
  private readonly times = { download_time: 0, zip_time: 0, check_archive_time: 0, replace_time: 0 };
  private manifest: Manifest | undefined;
  private isMissing = false;

  constructor(private readonly dependencies: WorkerDependencies) {
    this.paths = resourcePaths(dependencies.folder);
    this.draftFolder = `${this.paths.staged}.new`;
    this.log = new WorkerLog(this.paths.workerLog);
  }

  async run(): Promise<void> {
    await removeIfPossible(this.paths.workerLog, this.log);
    this.log.info(`isMac:${!this.dependencies.isWindows}`);
    try {
      await this.update();
      await this.toResult();
    } catch (error) {
      await this.toResult(error as HotUpdateError);
    }
    await removeIfPossible(this.draftFolder, this.log);
  }

  private async update(): Promise<void> {
    const { folder, isWindows } = this.dependencies;
    if (isWindows) await this.accessDir();
    await this.measure('download_time', () => this.downloadFile());
    await this.measure('zip_time', () => this.unZipFile());
    await this.measure('check_archive_time', () => this.diffMd5());
    await runOrFailAs('unZipError', () =>
      replaceFolder(join(this.draftFolder, UPDATE_FOLDER), this.paths.staged),
    );
    if (isWindows) this.log.info('win准备工作完毕，待退出时替换');
    else await this.measure('replace_time', () => replaceArchive(folder, this.manifest!, this.log));
  }

  private async accessDir(): Promise<void> {
    this.log.info('检查写入权限开始');
    const { accessTest } = this.paths;
    try {
      await appendFile(accessTest, '测试是否有写入权限');
    } catch (error) {
      this.log.error(`写入权限有误 ${messageOf(error)}`);
      throw new HotUpdateError('noAccess', error);
    } finally {
      await removeIfPossible(accessTest, this.log);
    }
  }

  private async downloadFile(): Promise<void> {
    this.log.info('开始下载文件');
    // A class may have ended the worker of another user, whose file this one may delete, but not write to.
    await removeIfPossible(this.paths.bundle, this.log);
    try {
      this.isMissing = !(await downloadBundle(this.dependencies.url, this.paths.bundle));
    } catch (error) {
      await removeIfPossible(this.paths.bundle, this.log);
      const { kind, message } = toTransferError(error);
      if (kind === 'timeout') this.log.info('下载文件出错: 网络超时');
      else this.log.info(`${/^(network|offline)$/.test(kind) ? '下载文件出错' : '下载失败'}: ${message}`);
      throw new HotUpdateError('downloadError', kind === 'timeout' ? kind : error);
    }
    this.log.info('文件下载完成');
  }

  /** Unpacks the bundle into a folder of its own, so that nothing in it can overwrite the client. */
  private async unZipFile(): Promise<void> {
    this.log.info('开始解压文件');
    try {
      await rm(this.draftFolder, { recursive: true, force: true });
      await mkdir(this.draftFolder);
      await unzip(this.paths.bundle, this.draftFolder);
      this.log.info('解压成功, 删除下载文件');
    } catch (error) {
      this.log.error(`解压失败,删除下载文件${messageOf(error)}`);
      throw new HotUpdateError('unZipError', error);
    } finally {
      await removeIfPossible(this.paths.bundle, this.log);
    }
  }

  private async diffMd5(): Promise<void> {
    await diffMd5(join(this.draftFolder, UPDATE_FOLDER), this.log, this.dependencies.trust, manifest => {
      this.manifest = manifest;
    });
  }

  private async toResult(error?: HotUpdateError): Promise<void> {
    const { entries } = this.log;
    const isSuccess = error === undefined;
    const msg = error?.code;
    const reason = error ? messageOf(error.cause ?? error) : '';
    this.log.info(`更新结果为：${isSuccess ? 'success' : 'error'}, msg: ${msg ?? ''}, error: ${reason}`);
    await this.dependencies.sendResult({ msg, isSuccess, ...this.times, loggerList: [...entries] });
    const result: HotUpdateResult = {
      isSuccess,
      msg,
      appVersionCode: this.manifest?.appVersionCode,
      fileName: fileNameOf(this.dependencies.url),
      ...(error && isDiskFull(error.cause) && { isDiskFull: true }),
      ...(this.isMissing && { isMissing: true }),
    };
    await writeWhole(this.paths.result, toJsonText(result)).catch(failure =>
      this.log.error(messageOf(failure)),
    );
  }

  private async measure<T>(name: keyof typeof this.times, step: () => Promise<T>): Promise<T> {
    const startedAt = Date.now();
    const result = await step();
    this.times[name] = Date.now() - startedAt;
    return result;
  }
}
