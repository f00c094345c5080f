import { inBackground } from '../base/log/background';
import { CoursewareLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { sleep } from '../base/tools/tasks';
import type { Job, Outcome } from '../downloads/batch';
import { Downloader, type DownloadFailure } from '../downloads/downloader';
import { unpackPackage, withPackageLock } from '../downloads/package-store';
import {
  isDiskFull,
  type TransferEnd,
  type TransferFailure,
  type TransferStats,
} from '../downloads/transfer-records';
import { rm } from '../shell/tools/held-files';
import {
  type DownloadErrorCode,
  DownloadErrorEnum,
  ICheckerStatus,
  type PlacedPackage,
  type ReadyPackage,
  sourceNameNoMap,
} from '../vocabulary';
import { getDiskSize } from './disk-space';
import { CHECK_ZIP_MD5, describeWrongDigest, FILE_SIZE_CHECKER } from './package-checks';

export interface TaskSettings {
  /** Milliseconds without data after which a request fails. At most `SILENCE_LIMIT_MS` is used. */
  timeout: number;
  /** Takes any file that isn't empty, without checking its digest. */
  ignoreMD5Check: boolean;
  /** Leaves the zip packed. */
  ignoreZip: boolean;
  /** Reports a package as ready as soon as its zip is there, before it is unpacked. */
  unzipNoticeEarly: boolean | number;
}

export interface DownloadTaskError {
  sourceType: number;
  type: DownloadErrorCode;
  /** The code, "_" and the source type. */
  errType: string;
  message: string;
}

/** The failure is undefined when nothing but empty files came. */
type TaskOutcome = Outcome<ReadyPackage, DownloadTaskError | undefined>;

const REQUESTS_PER_URL = 3;
/** After this time without data a request is given up, and the package is requested again. */
const SILENCE_LIMIT_MS = 60_000;
/** After this time without data a new connection continues the file, since a dead one reports no error. */
const RECONNECT_AFTER_MS = 10_000;
const RETRY_DELAY_MS = 100;
/** How long the last request waits for a lost network. Until that is back, every request fails at once. */
const NETWORK_RETURN_LIMIT_MS = 10_000;
/** All other failures are the network's. */
const ERROR_CODES: Partial<Record<TransferFailure, DownloadErrorCode>> = {
  diskFull: DownloadErrorEnum.DISKError,
  disk: DownloadErrorEnum.ProgramError,
};
const EMPTY_FILE_DIGEST = 'd41d8cd98f00b204e9800998ecf8427e';

type ZipStats = Pick<ReadyPackage, 'totalSize' | 'downloadedSize' | 'useCache'>;

/** Brings one package to its folder: from the cache or from the first address that has it whole, then unpacked. */
export class DownloadTask implements Job<ReadyPackage, DownloadTaskError | undefined> {
  /** Settles when the work on the package is over. True if it is unpacked, or only downloaded with `ignoreZip`. */
  readonly whenUnpacked: Promise<boolean>;
  private resolveUnpacked!: (isUnpacked: boolean) => void;
  private resolveOutcome!: (outcome: TaskOutcome) => void;
  private requestCount = 0;
  private readonly errorStack: DownloadTaskError[] = [];
  private downloader: Downloader | undefined;
  private isStopped = false;
  /** Ends the attempts: downloading the package again would only fill the disk again. */
  private isDiskFull = false;

  constructor(
    private readonly item: PlacedPackage,
    private readonly settings: TaskSettings,
    private readonly onProgress: (stats: TransferStats) => void,
  ) {
    this.whenUnpacked = new Promise(resolve => {
      this.resolveUnpacked = resolve;
    });
  }

  /** Settles when the package is ready or announced early; what comes after that changes nothing. */
  start(): Promise<TaskOutcome> {
    return new Promise(resolve => {
      this.resolveOutcome = resolve;
      inBackground('courseware package', this.run());
    });
  }

  private async run(): Promise<void> {
    const { fileName, fullPath, targetUnzipPath } = this.item;
    CoursewareLog.debug('[DownloadTask] start: ', fileName);
    if (!targetUnzipPath) {
      this.recordError(DownloadErrorEnum.ProgramError, `${fileName} names no place of its own`);
      this.triggerError();
    }
    this.resolveUnpacked(
      Boolean(targetUnzipPath) && (await withPackageLock(fullPath, () => this.tryFetchAndUnpack())),
    );
  }

  /** Ends the download and its reports. What has arrived stays for the next time. */
  stop(): void {
    this.isStopped = true;
    this.resolveOutcome(undefined);
    this.downloader?.stop();
  }

  /**
   * Reports an unexpected error, for example of the disk, as a failure, so that nobody waits for the package for ever.
   */
  private async tryFetchAndUnpack(): Promise<boolean> {
    try {
      return await this.fetchAndUnpack();
    } catch (error) {
      this.recordError(DownloadErrorEnum.ProgramError, messageOf(error));
      this.triggerError();
      return false;
    }
  }

  private async fetchAndUnpack(): Promise<boolean> {
    const { unzipNoticeEarly } = this.settings;
    const isReadyEarly = unzipNoticeEarly && this.item.extData.sourceType !== sourceNameNoMap.AI;
    let zipStats = await this.checkCache();
    while (this.canContinue) {
      zipStats ??= await this.fetchZip();
      if (!zipStats) break;
      if (isReadyEarly) this.sendDoneEvent(zipStats);
      if (await this.handleUnzip()) {
        this.sendDoneEvent(zipStats);
        return true;
      }
      zipStats = undefined;
    }
    this.triggerError();
    return false;
  }

  private get canContinue(): boolean {
    return !this.isStopped && !this.isDiskFull;
  }

  private async checkCache(): Promise<ZipStats | undefined> {
    const { fullPath, fileName, extData } = this.item;
    const { ignoreMD5Check } = this.settings;
    if (ignoreMD5Check) CoursewareLog.info('[DownloadTask] ignoreMD5Check: ', fileName);
    const { status, message } = await (ignoreMD5Check
      ? FILE_SIZE_CHECKER(fullPath)
      : CHECK_ZIP_MD5(fullPath, this.digest));
    if (status === ICheckerStatus.SUCCESS) return { totalSize: 0, downloadedSize: 0, useCache: true };
    CoursewareLog.info(
      `[DownloadTask] checkCache File sourcetype=${extData.sourceType} name=${fileName}, ${message}`,
    );
    if (status === ICheckerStatus.NOEQUAL) {
      this.recordError(DownloadErrorEnum.ProgramError, message);
      // A file that can't be deleted is replaced by the next download.
      await rm(fullPath, { force: true }).catch(error =>
        CoursewareLog.info('[DownloadTask]', messageOf(error)),
      );
    }
    return undefined;
  }

  /** Requests the zip from each address up to three times. Returns nothing when all of them have failed. */
  private async fetchZip(): Promise<ZipStats | undefined> {
    const { url: urls } = this.item;
    while (this.canContinue) {
      const urlIndex = Math.floor(this.requestCount / REQUESTS_PER_URL);
      if (urlIndex >= (urls?.length ?? 0)) return undefined;
      const url: unknown = urls[urlIndex];
      if (typeof url !== 'string') {
        this.recordError(DownloadErrorEnum.ProgramError, '程序错误：url未找到');
        return undefined;
      }
      this.requestCount += 1;
      const file = await this.request(url).catch(error => this.handleFailure(error));
      if (file?.totalSize) {
        return { totalSize: file.totalSize, downloadedSize: file.downloadedSize, useCache: false };
      }
    }
    return undefined;
  }

  private async request(url: string): Promise<TransferEnd | undefined> {
    const { targetPath, fileName, fullPath, url: urls } = this.item;
    const { timeout, ignoreMD5Check } = this.settings;
    const isLast = this.requestCount === urls.length * REQUESTS_PER_URL;
    this.downloader = new Downloader(url, targetPath, {
      fileName,
      override: true,
      timeout: Math.min(timeout, SILENCE_LIMIT_MS),
      reconnectAfter: Math.min(timeout, RECONNECT_AFTER_MS),
      recoveryLimit: isLast ? NETWORK_RETURN_LIMIT_MS : 0,
      digest: ignoreMD5Check ? undefined : this.digest,
    });
    this.downloader.on('progress', stats => this.isStopped || this.onProgress(stats));
    this.downloader.on('silent', ms =>
      CoursewareLog.error(`[BatchTask] 超时检测： ${fullPath} 超过${ms}ms未能有进展， isRequesting:true`),
    );
    try {
      const file = await this.downloader.start();
      if (file) CoursewareLog.debug('[DownloadTask] end: ', file.filePath);
      return file;
    } finally {
      this.downloader = undefined;
    }
  }

  private async handleFailure({ kind, message, detail }: DownloadFailure): Promise<void> {
    CoursewareLog.info('[DownloadTask] error: ', JSON.stringify({ kind, message }));
    if (kind === 'digest') {
      if (detail === EMPTY_FILE_DIGEST) return;
      CoursewareLog.error('[DownloadTask] handleZipReady ZIP MD5 check failed');
      this.recordError(
        DownloadErrorEnum.ProgramError,
        describeWrongDigest(this.item.fullPath, this.digest, detail),
      );
      return;
    }
    this.recordError(ERROR_CODES[kind] ?? DownloadErrorEnum.NetWorkError, message || '未知错误');
    this.isDiskFull = kind === 'diskFull';
    await sleep(RETRY_DELAY_MS);
  }

  private async handleUnzip(): Promise<boolean> {
    const { fullPath, targetUnzipPath, extData } = this.item;
    if (this.settings.ignoreZip) {
      CoursewareLog.debug('[DownloadTask] ignoreZip: ', fullPath);
      return true;
    }
    CoursewareLog.debug('[DownloadTask] handleUnzip: ', fullPath, JSON.stringify(extData));
    try {
      await unpackPackage(fullPath, targetUnzipPath, { isShared: !extData.unzipRemovePath });
      return true;
    } catch (error) {
      CoursewareLog.error('[DownloadTask] handleUnzip: unzip error: ', targetUnzipPath, messageOf(error));
      this.isDiskFull = isDiskFull(error) || !(await this.hasSpace());
      this.recordError(this.isDiskFull ? DownloadErrorEnum.UnzipDiskError : DownloadErrorEnum.UNZipError);
      return false;
    }
  }

  private async hasSpace(): Promise<boolean> {
    const neededMegabytes = Number(this.item.resourceSize) / 1024;
    return Number.isNaN(neededMegabytes) || neededMegabytes < (await getDiskSize());
  }

  private get digest(): string | undefined {
    const { digest, md5 } = this.item.extData;
    return digest || md5;
  }

  private recordError(type: DownloadErrorCode, message = ''): void {
    const { sourceType } = this.item.extData;
    this.errorStack.push({ sourceType, type, errType: `${type}_${sourceType}`, message });
  }

  private sendDoneEvent(zipStats: ZipStats): void {
    this.resolveOutcome({ result: { ...this.item, ...zipStats } });
  }

  private triggerError(): void {
    if (this.isStopped) return;
    const errors = this.errorStack.map(({ type, message }) => `${type} ${message}`).join(' > ');
    CoursewareLog.error(`[DownloadTask] triggerError ${this.item.fileName} 下载失败， 错误队列：${errors}`);
    this.resolveOutcome({ failure: this.errorStack.at(-1) });
  }
}
