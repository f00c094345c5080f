import { inBackground } from '../base/log/background';
import { CoursewareLog } from '../base/log/logger';
import { asyncPool } from '../base/tools/tasks';
import type { TransferStats } from '../downloads/transfer-records';
import type { IDownloadCallbackEvents, PlacedPackage, ReadyPackage } from '../vocabulary';
import { DownloadTask, type DownloadTaskError, type TaskSettings } from './download-task';

export interface BatchTaskConfig extends TaskSettings {
  /** The first failure ends all, unless its source type is one of `ignoreSourceType`. */
  whenErrorStop: boolean;
  ignoreSourceType: readonly number[];
  /** So many packages at a time. */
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
  /** The package that completes the batch is told by `onEnd` only. */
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
const PROGRESS_INTERVAL = 1000;
const SILENT_AFTER = 15_000;
const WATCH_INTERVAL = 60_000;

interface Running {
  task: DownloadTask;
  lastActive: number;
  /** Gives its place to the next. */
  free(): void;
}

/** Downloads a list of packages, a few at a time, and looks after those that go silent. Serves one list. */
export class BatchTaskRunner {
  private readonly config: BatchTaskConfig;
  private status: 'init' | 'endAll' | 'stop' = 'init';
  private readonly running = new Map<PlacedPackage, Running>();
  private readonly unpacking = new Map<ReadyPackage, Promise<boolean>>();
  private readonly results: ReadyPackage[] = [];
  private readonly errors: FailedPackage[] = [];
  private readonly speeds = new Map<PlacedPackage, number>();
  /** Not by the time of day, which may be put right meanwhile. */
  private lastReport = performance.now();
  private watchdog: NodeJS.Timeout | undefined;

  constructor(
    private readonly list: readonly PlacedPackage[],
    config: Partial<BatchTaskConfig>,
    private readonly listener: BatchListener,
  ) {
    this.config = { ...DEFAULTS, ...config };
  }

  /** Settles when every package has ended, or the batch was stopped. */
  async start(): Promise<void> {
    this.watch();
    await asyncPool(this.config.parallel, this.list, item => this.runTask(item));
  }

  stop(): void {
    CoursewareLog.info('[BatchTask] stop');
    this.doStop();
  }

  /** Packages may be announced before they are unpacked: waits for all, and answers those that have no folder after all. */
  async lostPackages(): Promise<ReadyPackage[]> {
    const areThere = await Promise.all(this.results.map(result => this.unpacking.get(result)));
    return this.results.filter((_, at) => !areThere[at]);
  }

  private runTask(item: PlacedPackage): Promise<void> | undefined {
    if (this.status === 'stop') return undefined;
    const task = new DownloadTask(item, this.config);
    return new Promise(free => {
      this.running.set(item, { task, free, lastActive: performance.now() });
      task.on('progress', stats => this.progressCalc(item, stats));
      task.on('end', result => {
        this.unpacking.set(result, task.finished);
        this.leave(item);
        this.handleEnd(item, result);
      });
      task.on('error', error => {
        this.leave(item);
        this.handleErrorResponse(item, error);
      });
      inBackground('courseware package', task.start());
    });
  }

  private handleEnd(item: PlacedPackage, result: ReadyPackage): void {
    CoursewareLog.info(`[BatchTask] end: sourceType=${result.extData.sourceType} name=${result.fileName}`);
    this.results.push(result);
    if (this.checkEnd()) {
      this.triggerEnd();
    } else {
      this.tell('onEndSingle', () => this.listener.onEndSingle?.(result, item));
      this.progressCalc(item, { speed: 10_000 });
    }
  }

  private handleErrorResponse(item: PlacedPackage, error?: DownloadTaskError): void {
    this.errors.push({ ...item, error });
    this.tell('onError', () => this.listener.onError?.(error, item));
    const { whenErrorStop, ignoreSourceType } = this.config;
    const isIgnored = error !== undefined && ignoreSourceType.includes(error.sourceType);
    if (whenErrorStop && !isIgnored) this.doStop();
    // In a turn of its own, so that everybody has heard of the failure before the end.
    else if (this.checkEnd()) setImmediate(() => this.triggerEnd());
  }

  private checkEnd(): boolean {
    return this.results.length + this.errors.length === this.list.length;
  }

  private triggerEnd(): void {
    this.tell('onEnd', () => this.listener.onEnd?.(this.results, this.errors));
    if (this.status === 'init') this.status = 'endAll';
    clearTimeout(this.watchdog);
  }

  private progressCalc(item: PlacedPackage, { speed }: Pick<TransferStats, 'speed'>): void {
    this.speeds.set(item, speed);
    if (this.status !== 'init') return;
    if (performance.now() - this.lastReport > PROGRESS_INTERVAL) {
      this.listener.onProgress?.(this.progress());
      this.lastReport = performance.now();
      this.speeds.clear();
    }
    const running = this.running.get(item);
    if (running) running.lastActive = performance.now();
  }

  private progress(): BatchProgress {
    const sum = (values: Iterable<number>) => [...values].reduce((total, value) => total + value, 0);
    return {
      progress: Math.round((this.results.length / this.list.length) * 100),
      total: sum(this.results.map(({ totalSize }) => totalSize)),
      speed: sum(this.speeds.values()),
      downloaded: sum(this.results.map(({ downloadedSize }) => downloadedSize)),
    };
  }

  private tell(event: IDownloadCallbackEvents, send: () => void): void {
    if (this.status === 'init') send();
    else CoursewareLog.info(`[BatchTask] 已停止 status=${this.status}，不在进行 callback 同步：  ${event}`);
  }

  private leave(item: PlacedPackage): void {
    this.running.get(item)?.free();
    this.running.delete(item);
  }

  /** Nothing is told any more. */
  private doStop(): void {
    if (this.status === 'stop') return;
    this.status = 'stop';
    clearTimeout(this.watchdog);
    for (const [item, { task }] of [...this.running]) {
      CoursewareLog.info('[BatchTask] doStop instance ', item.fullPath);
      task.stop();
      this.leave(item);
    }
  }

  private watch(): void {
    this.watchdog = setTimeout(() => this.checkWhoNotEnd(), WATCH_INTERVAL).unref();
  }

  /** Packages without news for a while get another request. */
  private checkWhoNotEnd(): void {
    for (const [{ fullPath }, { task, lastActive }] of this.running) {
      const silence = Math.round(performance.now() - lastActive);
      if (silence <= SILENT_AFTER) continue;
      CoursewareLog.error(
        `[BatchTask] 超时检测： ${fullPath} 超过${silence}ms未能有进展， isRequesting:${task.getStatus()}`,
      );
      task.handleNoResponse();
    }
    if (this.running.size > 0) this.watch();
  }
}
