import { CoursewareLog } from '../base/log/logger';
import { Batch } from '../downloads/batch';
import type { TransferStats } from '../downloads/transfer-records';
import type { PlacedPackage, ReadyPackage } from '../vocabulary';
import { DownloadTask, type DownloadTaskError, type TaskSettings } from './download-task';

export interface BatchTaskConfig extends TaskSettings {
  /** The first failure ends all, unless its source type is one of `ignoreSourceType`. */
  whenErrorStop: boolean;
  ignoreSourceType: readonly number[];
  /** How many packages are downloaded at the same time. */
  parallel: number;
}

export interface BatchProgress {
  /** Percent of the packages, failed ones not counted. */
  progress: number;
  /** Bytes of the packages that have ended. */
  total: number;
  /** Bytes a second, of all that are under way. */
  speed: number;
  downloaded: number;
}

export type FailedPackage = PlacedPackage & { error?: DownloadTaskError };

export interface BatchListener {
  onProgress?(progress: BatchProgress): void;
  /** Not called for the package that completes the batch: only `onEnd` reports that one. */
  onEndSingle?(result: ReadyPackage, item: PlacedPackage): void;
  onError?(error: DownloadTaskError | undefined, item: PlacedPackage): void;
  onEnd?(results: ReadyPackage[], errors: FailedPackage[]): void;
}

const DEFAULTS: BatchTaskConfig = {
  timeout: 200_000,
  whenErrorStop: false,
  parallel: 4,
  ignoreSourceType: [],
  ignoreMD5Check: false,
  ignoreZip: false,
  unzipNoticeEarly: 0,
};
const PROGRESS_INTERVAL_MS = 1000;
/** Bytes a second that count for a package that has just ended. One that was on the disk has no speed of its own. */
const SPEED_AT_END = 10_000;

/** Downloads a list of packages, a few at a time. Serves one list. */
export class BatchTaskRunner {
  private readonly config: BatchTaskConfig;
  private readonly batch: Batch<PlacedPackage, ReadyPackage, DownloadTaskError | undefined>;
  private readonly tasks = new Map<PlacedPackage, DownloadTask>();
  /** In the order in which they have ended. */
  private readonly readyPackages = new Map<PlacedPackage, ReadyPackage>();
  private readonly failedPackages: FailedPackage[] = [];
  private readonly speeds = new Map<PlacedPackage, number>();
  /** Time of the last progress report. Not the time of day, which may be corrected in between. */
  private lastReportTime = performance.now();

  constructor(
    private readonly list: readonly PlacedPackage[],
    config: Partial<BatchTaskConfig>,
    private readonly listener: BatchListener,
  ) {
    this.config = { ...DEFAULTS, ...config };
    this.batch = new Batch(
      list,
      item => this.createTask(item),
      (outcome, item) => {
        if ('result' in outcome) this.onPackageReady(item, outcome.result);
        else this.onPackageFailed(item, outcome.failure);
      },
    );
  }

  /** Settles when every package has ended, or the batch was stopped. */
  start(): Promise<void> {
    return this.batch.start(this.config.parallel);
  }

  /** Ends all downloads and callbacks. */
  stop(): void {
    CoursewareLog.info('[BatchTask] stop');
    this.batch.stop();
  }

  /**
   * Packages may be reported as ready before they are unpacked. This waits for all of them, and returns those that
   * could not be unpacked.
   */
  async listUnpackFailures(): Promise<ReadyPackage[]> {
    const areUnpacked = await Promise.all(
      [...this.readyPackages.keys()].map(item => this.tasks.get(item)!.whenUnpacked),
    );
    return this.results.filter((_, index) => !areUnpacked[index]);
  }

  private createTask(item: PlacedPackage): DownloadTask {
    const task = new DownloadTask(item, this.config, stats => this.updateProgress(item, stats));
    this.tasks.set(item, task);
    return task;
  }

  private onPackageReady(item: PlacedPackage, result: ReadyPackage): void {
    CoursewareLog.info(`[BatchTask] end: sourceType=${result.extData.sourceType} name=${result.fileName}`);
    this.readyPackages.set(item, result);
    if (this.isOver) {
      this.listener.onEnd?.(this.results, this.failedPackages);
    } else {
      this.listener.onEndSingle?.(result, item);
      this.updateProgress(item, { speed: SPEED_AT_END });
    }
  }

  private onPackageFailed(item: PlacedPackage, error?: DownloadTaskError): void {
    this.failedPackages.push({ ...item, error });
    this.listener.onError?.(error, item);
    const { whenErrorStop, ignoreSourceType } = this.config;
    if (whenErrorStop && !ignoreSourceType.includes(item.extData.sourceType)) this.batch.stop();
    if (this.isOver) this.listener.onEnd?.(this.results, this.failedPackages);
  }

  private get results(): ReadyPackage[] {
    return [...this.readyPackages.values()];
  }

  private get isOver(): boolean {
    return !this.batch.isStopped && this.readyPackages.size + this.failedPackages.length === this.list.length;
  }

  private updateProgress(item: PlacedPackage, { speed }: Pick<TransferStats, 'speed'>): void {
    this.speeds.set(item, speed);
    // A package that was reported early may be downloaded again after the end, if its zip can't be unpacked.
    if (
      this.batch.isStopped ||
      this.isOver ||
      performance.now() - this.lastReportTime <= PROGRESS_INTERVAL_MS
    )
      return;
    this.listener.onProgress?.(this.calculateProgress());
    this.lastReportTime = performance.now();
    this.speeds.clear();
  }

  private calculateProgress(): BatchProgress {
    const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);
    return {
      progress: Math.round((this.readyPackages.size / this.list.length) * 100),
      total: sum(this.results.map(({ totalSize }) => totalSize)),
      speed: sum(this.speeds.values()),
      downloaded: sum(this.results.map(({ downloadedSize }) => downloadedSize)),
    };
  }
}
