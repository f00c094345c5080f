import { fileKind } from '../base/files/file-system';
import { inBackground } from '../base/log/background';
import { CoursewareLog, DownloadLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { messageOf } from '../base/tools/failures';
import { apmTool } from '../monitoring/senders/apm';
import { TrackingPoint, tracingInstance } from '../monitoring/senders/tracking';
import {
  type AllDoneItem,
  Cache,
  DownloadErrorEnum,
  DownloadErrorMsgEnum,
  IAPMToolPointName,
  ICheckerStatus,
  IFEDownloadEventType,
  ISignalResourceInterceptStatus,
  type LectureDownloadEvent,
  lectureErrorTypeMsg,
  type PlacedPackage,
  type ReadyPackage,
  sourceNameNoMap,
  THEMESourceType,
  UIConfigSourceType,
} from '../vocabulary';
import { type BatchTaskConfig, BatchTaskRunner, type FailedPackage } from './batch-task-runner';
import type { DownloadTaskError } from './download-task';
import { theme } from './lesson-themes';
import { FILE_SIZE_CHECKER } from './package-checks';
import { decryptoAISource } from './package-contents';
import { kilobytesOf } from './package-places';
import { sourceManager } from './source-manager';
import { checkSourceTypeErrorCanIgnore } from './source-rules';

export interface PackageRunConfig extends Partial<BatchTaskConfig> {
  /** Records how far the run comes and how long it takes. */
  markPoint?: boolean;
  /** The lesson; "beforeclass" for exercises. */
  curResourceId?: number | string;
}

export type PackageRunReceiver = (event: LectureDownloadEvent) => void;
type EventParameters = Partial<LectureDownloadEvent['parameters']>;

/** Must stay free when all packages are unpacked. */
const RESERVED_MEGABYTES = 200;
/** A run needs this many times the size of the zips that it brings. */
const DISK_SPACE_FACTOR = 4;
const STOP_AFTER_ERROR_MS = 1000;

/** Stages of a run, as tracking points report them. */
const Stage = { started: 1, ended: 2, failed: -1, unzipFailed: -2 } as const;

/**
 * Checks a list: it must not be empty, and each item needs an address and a digest. Returns the first that lacks one.
 */
export function checkDataOK(items: readonly PlacedPackage[]): {
  isOk: boolean;
  errorData: { data: PlacedPackage; errorType: string }[];
} {
  const faultyPackage = items.find(({ url, extData }) => !url?.length || !extData.digest);
  return {
    isOk: items.length > 0 && !faultyPackage,
    errorData: faultyPackage ? [{ data: faultyPackage, errorType: DownloadErrorEnum.ProgramError }] : [],
  };
}

/** Downloads and unpacks all packages of a list, and reports the progress to pages. Serves one run. */
export class PackageRun {
  private runner: BatchTaskRunner | undefined;
  private config: PackageRunConfig = {};
  private report: PackageRunReceiver = () => {};
  private total = 0;
  private totalDone = 0;
  /** A package's share of the progress. When no package has a size, each counts one. */
  private weightOf = (_item: PlacedPackage) => 1;
  private progress = 0;
  private kilobytesPerSecond = 0;
  private startTime = 0;
  private isStopped = false;

  async start(
    list: readonly PlacedPackage[],
    config: PackageRunConfig,
    report: PackageRunReceiver,
  ): Promise<void> {
    this.config = config;
    this.report = report;
    DownloadLog.info('downloadConfig: ', JSON.stringify(config));
    if (!(await this.canStart(list))) return;
    this.startTime = Date.now();
    this.calculateTotal(list);
    this.trackStage(Stage.started);
    this.runner = new BatchTaskRunner(list, config, {
      onProgress: ({ speed }) => {
        this.kilobytesPerSecond = Math.trunc(speed / 1000) || 0;
        this.reportProgress('download');
      },
      onEndSingle: (result, item) => this.handleSingle(result, item),
      onError: (error, item) => this.handleError(error, item),
      onEnd: (results, errors) => this.handleEnd(results, errors),
    });
    await this.runner.start();
  }

  stop(): void {
    this.isStopped = true;
    this.runner?.stop();
  }

  private async canStart(list: readonly PlacedPackage[]): Promise<boolean> {
    const { isOk, errorData } = checkDataOK(list);
    if (!isOk) {
      const type = DownloadErrorEnum.ProgramError;
      const sourceType = errorData[0]?.data.extData.sourceType ?? '';
      this.reportError({ errType: type, errMsg: `${lectureErrorTypeMsg[type]} ${type}_${sourceType}` });
      return false;
    }
    // A student who comes back to a lesson, for example after a crash, has most of its packages already.
    const zipChecks = await Promise.all(list.map(({ fullPath }) => FILE_SIZE_CHECKER(fullPath)));
    const missingPackages = list.filter(
      ({ targetUnzipPath }, index) =>
        zipChecks[index]!.status !== ICheckerStatus.SUCCESS || !fileKind(targetUnzipPath),
    );
    const neededMegabytes = (kilobytesOf(missingPackages) * DISK_SPACE_FACTOR) / 1024 + RESERVED_MEGABYTES;
    const hasSpace =
      neededMegabytes < (await sourceManager.getCacheDiskSpace()) ||
      // No child knows which files to delete, and often it is the packages of earlier classes that fill the disk.
      (await sourceManager.freeDiskSpace(neededMegabytes).catch(() => false));
    if (!hasSpace && !this.isStopped)
      this.reportError({ errType: DownloadErrorEnum.DISKError, errMsg: DownloadErrorMsgEnum.DISKError });
    return hasSpace && !this.isStopped;
  }

  private calculateTotal(list: readonly PlacedPackage[]): void {
    this.total = kilobytesOf(list);
    if (this.total > 0) this.weightOf = item => kilobytesOf([item]);
    else this.total = list.length;
  }

  private handleSingle({ extData: { sourceType } }: ReadyPackage, item: PlacedPackage): void {
    this.totalDone += this.weightOf(item);
    if (THEMESourceType.includes(sourceType) || UIConfigSourceType.includes(sourceType)) {
      this.sendEvent(IFEDownloadEventType.finishOne, { sourceType });
    }
  }

  private handleError(error: DownloadTaskError | undefined, { extData }: PlacedPackage): void {
    if (checkSourceTypeErrorCanIgnore(extData.sourceType)) return;
    const { errType = '-1', type = DownloadErrorEnum.DownloadError } = error ?? {};
    CoursewareLog.info('lectureDownload 下载报错', error);
    this.reportError({ errType, errMsg: `${lectureErrorTypeMsg[type]} ${errType}` });
    this.trackStage(errType.includes(DownloadErrorEnum.UNZipError) ? Stage.unzipFailed : Stage.failed);
  }

  private handleEnd(results: ReadyPackage[], errors: FailedPackage[]): void {
    CoursewareLog.info(`lectureDownload:end  successCount = ${results.length} , errorCount=${errors.length}`);
    this.totalDone = this.total;
    const lessonId = this.config.curResourceId ?? '';
    for (const result of results) theme._cacheThemeConfig(lessonId, result);
    const allDoneList = [...results.map(toPassedItem), ...errors.map(toFailedItem)];
    this.reportProgress(IFEDownloadEventType.download, { step: cacheStepOf(results), allDoneList });
    if (this.config.markPoint) {
      const duration = Date.now() - this.startTime;
      apmTool._log2APMV2({ point: IAPMToolPointName.LECTURE_DOWNLOAD_TIME, duration });
    }
    inBackground('end of a courseware run', this.finishRun(results));
    this.trackStage(Stage.ended);
  }

  private async finishRun(results: ReadyPackage[]): Promise<void> {
    const lessonId = this.config.curResourceId ?? '';
    try {
      await this.preparePackages(results, lessonId);
      const paths = sourceManager.makeSourcePathData2FE(results, lessonId);
      if (paths.AIModelPath) appState.setState(STATE.ROOM.AI_MODEL_PATH, paths.AIModelPath);
      this.reportProgress(IFEDownloadEventType.finish, { step: cacheStepOf(results), ...paths });
    } catch (error) {
      CoursewareLog.error('lectureDownload 处理课件失败', messageOf(error));
      this.reportError({
        errType: DownloadErrorEnum.ProgramError,
        errMsg: DownloadErrorMsgEnum.ProgramError,
      });
    }
  }

  private async preparePackages(results: ReadyPackage[], lessonId: number | string): Promise<void> {
    if (results.length === 0) {
      CoursewareLog.error(`_handleResult : 不存在课件数据! resourceId: ${lessonId}`);
      return;
    }
    await this.checkFolders();
    sourceManager.cacheSourceTypePath(results, lessonId);
    const aiPackage = results.find(({ extData }) => extData.sourceType === sourceNameNoMap.AI);
    if (aiPackage) {
      await decryptoAISource(aiPackage.targetUnzipPath).catch(error =>
        CoursewareLog.error('lectureDownload AI解密失败', messageOf(error)),
      );
    }
    await sourceManager.handleCocosAsset(results, lessonId);
  }

  /**
   * Waits until packages that were reported early are unpacked, because pages look for them next. Fails if one isn't.
   */
  private async checkFolders(): Promise<void> {
    const unpackFailures = (await this.runner?.listUnpackFailures()) ?? [];
    const neededPackages = unpackFailures.filter(
      ({ extData }) => !checkSourceTypeErrorCanIgnore(extData.sourceType),
    );
    if (neededPackages.length > 0)
      throw new Error(`not unpacked: ${neededPackages.map(({ targetUnzipPath }) => targetUnzipPath)}`);
  }

  private reportProgress(event: IFEDownloadEventType, parameters: EventParameters = {}): void {
    const percent = Math.round((this.totalDone / this.total) * 100);
    if (!Number.isNaN(percent)) this.progress = Math.min(100, percent);
    this.sendEvent(event, { networkspeed: this.kilobytesPerSecond, ...parameters });
  }

  private reportError(parameters: EventParameters): void {
    this.sendEvent(IFEDownloadEventType.downloadError, { errNo: -1, ...parameters });
    if (!this.config.whenErrorStop) return;
    setTimeout(() => {
      CoursewareLog.info('lectureDownload 下载有异常, 主动停止');
      this.stop();
    }, STOP_AFTER_ERROR_MS).unref();
  }

  private sendEvent(event: IFEDownloadEventType, parameters: EventParameters): void {
    const { progress } = this;
    this.report({ event, parameters: { event, progress, errNo: 0, errType: '', errMsg: '', ...parameters } });
  }

  private trackStage(stage: number): void {
    if (this.config.markPoint) tracingInstance.log(TrackingPoint.CoursewareResult, stage);
  }
}

const toPassedItem = ({ targetUnzipPath, extData, tid }: ReadyPackage): AllDoneItem => ({
  path: targetUnzipPath,
  sourceType: extData.sourceType,
  tid,
  status: ISignalResourceInterceptStatus.PASS,
});

const toFailedItem = ({ targetPath, extData, tid, error }: FailedPackage): AllDoneItem => ({
  path: targetPath,
  sourceType: extData.sourceType,
  tid,
  status: ISignalResourceInterceptStatus.FAIL,
  errMsg: error?.message,
  errType: error?.errType,
});

/** How many of the packages were on the disk. */
function cacheStepOf(results: readonly ReadyPackage[]): Cache {
  const cachedCount = results.filter(({ useCache }) => useCache).length;
  DownloadLog.info('downloadConfig _checkCache: ', cachedCount / results.length);
  if (cachedCount === 0) return Cache.noCache;
  return cachedCount === results.length ? Cache.allCache : Cache.someCache;
}
