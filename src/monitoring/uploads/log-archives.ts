import { mkdirSync, readdirSync } from 'node:fs';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { EventName, logEvent } from '../../base/events/event-bus';
import { compress } from '../../base/files/archives';
import { inBackground } from '../../base/log/background';
import { LogLogger } from '../../base/log/logger';
import { maskSecrets } from '../../base/log/mask-secrets';
import { localData } from '../../base/store/local-data';
import { retry } from '../../base/tools/attempts';
import { logDateFormat } from '../../base/tools/dates';
import { isDev } from '../../base/tools/environment';
import { failureText } from '../../base/tools/failures';
import {
  APP_LCS_LOG_PATH,
  APP_LOG_CONFIG_PATH,
  APP_LOG_GLOBAL_PATH,
  APP_LOG_HTTPDNS_PATH,
  APP_LOG_PATH,
  APP_LOG_UPLOAD_PATH,
  APP_MEDIA_LOG_PATH,
  APP_USER_LOCAL_CACHE_PATH,
  APP_USER_LOCAL_TEMP_PATH,
} from '../../config';
import { application } from '../../shell';
import { rename, rm } from '../../shell/tools/held-files';
import { LocalDataKey } from '../../vocabulary';
import { asRecord } from '../senders/values';
import { copyEntries, filesBelow, pruneFolder, removeOldFiles } from './log-folders';
import { generateRandomStringByUid, LogService } from './log-service';

const FOLDERS = [
  APP_LOG_PATH,
  APP_LOG_UPLOAD_PATH,
  APP_USER_LOCAL_TEMP_PATH,
  APP_USER_LOCAL_CACHE_PATH,
  APP_LOG_CONFIG_PATH,
  APP_LOG_HTTPDNS_PATH,
  APP_LOG_GLOBAL_PATH,
  APP_LCS_LOG_PATH,
  APP_MEDIA_LOG_PATH,
];
/** An archive without any of these files is not sent. */
const LOG_NAMES = /simple\.log|fe\.log|http\.log/;
/**
 * Name of a file with the id of the user whose logs these are. It is in the archive's folder until the zip is uploaded.
 */
const OWNER_FILE = 'uid.txt';
const MAX_REFUSALS = 3;

export interface ArchivePlaces {
  logs: string;
  archives: string;
}

/** The student who has signed in last, also after the sign-out: many sign out right after a class. */
const readLastUid = () => String(asRecord(localData.get(LocalDataKey.APP_INFO)).uid ?? '');

const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms));

/**
 * Sends the client's logs to the service as zip archives: those of the previous run once the home page is there, and
 * all that there is after each class. A zip stays on disk until it has arrived; the next start tries it again.
 */
export class LoggerHelper {
  private readonly runStart = performance.timeOrigin;
  /** The user of the previous run; "0" if nobody had signed in. */
  private storedUid = '';
  /** What earlier runs left in the log folder. */
  private latestLogs: string[] = [];
  private isUploading = false;

  constructor(
    private readonly service: Pick<LogService, 'upload'> = new LogService(),
    private readonly places: ArchivePlaces = { logs: APP_LOG_PATH, archives: APP_LOG_UPLOAD_PATH },
    private readonly pause = sleep,
  ) {}

  /** Notes which logs earlier runs have left. Call it before this run's loggers start. */
  _removeLogFileList(): void {
    try {
      this.latestLogs = readdirSync(this.places.logs);
    } catch {
      this.latestLogs = [];
    }
    if (this.latestLogs.length === 0) LogLogger.info('log文件夹没有待上传的日志');
  }

  /** Only for the instance that holds the lock. */
  _bootstrap(): void {
    if (!application.requestSingleInstanceLock()) return;
    for (const folder of FOLDERS) mkdirSync(folder, { recursive: true });
    if (isDev) inBackground('removing old logs', this.removeLatestLogs());
    else inBackground('log archive', this.sendPreviousRun());
  }

  /**
   * Copies the logs of the previous run. When the home page is there, sends them, and archives that are still waiting.
   */
  async sendPreviousRun(): Promise<void> {
    // Read only now that the log is open: the store may turn out to be damaged, and the log has to say so.
    this.storedUid = readLastUid();
    const whenHomeReady = new Promise<void>(resolve => logEvent.once(EventName.MainWindowReady, resolve));
    await pruneFolder(this.places.archives, this.runStart);
    const waitingZips = await this.findWaitingZips();
    const folder = await this.copyPreviousRun();
    await pruneFolder(this.places.logs, this.runStart);
    if (!folder && waitingZips.length === 0) return;

    await whenHomeReady;
    await this.pause(1500);
    if (folder) await this.sendFolder(folder);
    await this.sendWaiting(waitingZips);
  }

  /** Uploads the zips one by one. After `MAX_REFUSALS` refusals the others wait for the next start. */
  private async sendWaiting(zipPaths: readonly string[]): Promise<void> {
    let refusalCount = 0;
    for (const zipPath of zipPaths)
      if (refusalCount < MAX_REFUSALS && !(await this.tryUpload(zipPath))) refusalCount++;
  }

  /** Sends all logs after a class, unless another upload is under way: the next start sends these logs anyway. */
  async _exit(): Promise<void> {
    if (isDev || this.isUploading) return;
    const uid = readLastUid();
    const folder = this.chooseArchiveFolder(new Date(), uid, 'exitClassRoom');
    try {
      await mkdir(folder, { recursive: true });
      await copyEntries(await readdir(this.places.logs), this.places.logs, folder);
      await writeFile(join(folder, 'config.json'), maskSecrets(localData));
      const zipPath = await this.finishArchive(folder, uid);
      if (zipPath) await this.tryUpload(zipPath);
    } catch (error) {
      await this.discardArchive(folder, error);
    }
  }

  /** Deletes an archive that could not be finished, for example on a full disk. The logs are still in their folder. */
  private async discardArchive(folder: string, error: unknown): Promise<void> {
    LogLogger.error(`日志文件压缩错误, Error: ${failureText(error)}`);
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }

  private removeLatestLogs(): Promise<void> {
    const paths = this.latestLogs.map(name => join(this.places.logs, name));
    return removeOldFiles(paths, this.runStart);
  }

  /**
   * The zips that wait for their upload, oldest first. Deletes what an interrupted run has left of an unfinished one;
   * its logs are still in place.
   */
  private async findWaitingZips(): Promise<string[]> {
    const names = (await readdir(this.places.archives).catch(() => [])).sort();
    const zipNames = names.filter(name => name.endsWith('.zip'));
    const unfinishedNames = names.filter(
      name => !zipNames.includes(name) && !zipNames.includes(`${name}.zip`),
    );
    for (const name of unfinishedNames)
      await rm(join(this.places.archives, name), { recursive: true, force: true });
    return zipNames.map(name => join(this.places.archives, name));
  }

  /** Without a user the logs stay where they are. The first start after a sign-in sends them. */
  private async copyPreviousRun(): Promise<string | undefined> {
    const uid = this.storedUid;
    if (!Number(uid)) {
      LogLogger.info('用户uid不存在');
      return undefined;
    }
    if (this.latestLogs.length === 0) return undefined;
    const files = await filesBelow(this.places.logs);
    const oldestChange = Math.min(...files.map(file => file.changedAt), Date.now());
    const folder = this.chooseArchiveFolder(new Date(oldestChange), uid, 'bootstrap');
    try {
      await copyEntries(this.latestLogs, this.places.logs, folder);
      return folder;
    } catch (error) {
      await this.discardArchive(folder, error);
      return undefined;
    }
  }

  /** The logs leave the log folder as soon as they are safe in a zip, so that no start sends them twice. */
  private async sendFolder(folder: string): Promise<void> {
    try {
      const zipPath = await this.finishArchive(folder, this.storedUid);
      await this.removeLatestLogs();
      await this.pause(2000);
      if (zipPath) await this.retryUpload(zipPath);
    } catch (error) {
      await this.discardArchive(folder, error);
    }
  }

  /** Returns the finished zip, or nothing when there is no log in it. */
  private async finishArchive(folder: string, uid: string): Promise<string | undefined> {
    const zipPath = `${folder}.zip`;
    const unfinishedPath = `${folder}.part`;
    await compress(folder, unfinishedPath, 'zip', { ignoreBase: true });
    const { listZipNames } = await import('../../base/files/archivers');
    const isUseful = (await listZipNames(unfinishedPath)).some(name => LOG_NAMES.test(name));
    await rm(folder, { recursive: true, force: true });
    if (!isUseful) {
      await rm(unfinishedPath, { force: true });
      LogLogger.error(`压缩文件缺少必要日志文件 ${zipPath}`);
      LogLogger.error(`日志文件压缩文件不完整，${zipPath}不再上传`);
      return undefined;
    }
    await mkdir(folder);
    await writeFile(join(folder, OWNER_FILE), uid);
    await rename(unfinishedPath, zipPath);
    LogLogger.info(`日志文件压缩成功，${zipPath}`);
    return zipPath;
  }

  /** Tries again when the upload could not be made. One that was refused waits for the next start. */
  private async retryUpload(zipPath: string): Promise<void> {
    LogLogger.debug('开始上传日志');
    await this.pause(1000);
    const whenUploaded = retry(() => this._upload(zipPath), {
      maxAttempts: 3,
      delayMs: failedCount => 1000 * 2 ** failedCount,
    });
    await whenUploaded.catch(error => LogLogger.error('Upload failed after max retries', failureText(error)));
  }

  private tryUpload(zipPath: string): Promise<boolean> {
    return this._upload(zipPath).catch(error => {
      LogLogger.error(`日志上传失败，错误详情:${failureText(error)}`);
      return false;
    });
  }

  private async _upload(zipPath: string): Promise<boolean> {
    this.isUploading = true;
    try {
      const folder = zipPath.replace(/\.zip$/, '');
      const uid = await readFile(join(folder, OWNER_FILE), 'utf8').catch(readLastUid);
      const hasArrived = await this.service.upload(zipPath, uid);
      if (hasArrived) for (const path of [zipPath, folder]) await rm(path, { recursive: true, force: true });
      return hasArrived;
    } finally {
      this.isUploading = false;
    }
  }

  private chooseArchiveFolder(time: Date, uid: string, occasion: 'bootstrap' | 'exitClassRoom'): string {
    const name = `${logDateFormat(time.getTime())}_${generateRandomStringByUid(uid)}-${occasion}`;
    return join(this.places.archives, name);
  }
}

export const loggerHelper = new LoggerHelper();
