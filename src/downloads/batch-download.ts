import { CommonDownloadLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { bandwidth } from './bandwidth';
import { Batch, type Job } from './batch';
import { Downloader, type DownloadFailure } from './downloader';
import type { TransferEnd, TransferStats } from './transfer-records';
import { upcalls } from './upcalls';

export interface BatchEntry {
  url: string;
  /** Folder of the file. */
  targetPath: string;
  /** No two entries of a folder have the same. */
  fileName: string;
}

export interface BatchDownloadConfig {
  /** A file fails after so long without a byte. Milliseconds. */
  timeout: number;
  /** The first failure ends all. */
  whenErrorStop: boolean;
  /** Least time between two progress reports of the whole list. Milliseconds. */
  throttle: number;
  parallel: number;
}

export interface BatchDownloadListener<Entry> {
  /** Not called for the file that completes the list: `onEnd` reports that one. */
  onEndSingle?(file: TransferEnd, entry: Entry): void;
  /** All files, in the order in which they ended. Not called when one has failed. */
  onEnd?(files: TransferEnd[], entry: Entry): void;
  onError?(error: DownloadFailure, finishedFiles: TransferEnd[], entry: Entry): void;
  onProgress?(stats: TransferStats, entry: Entry): void;
}

const DEFAULTS: BatchDownloadConfig = { timeout: 200_000, whenErrorStop: false, throttle: 500, parallel: 4 };
/** After so long without data, the rest of a file is requested again. */
const RECONNECT_AFTER_MS = 10_000;
/** If the network is back within this time, the download of a lesson goes on. */
export const RECOVERY_LIMIT_MS = 30_000;

/** Downloads a list of files, a few at a time. Pauses while a class needs the bandwidth. Serves one list. */
export class BatchDownload<Entry extends BatchEntry> {
  private readonly config: BatchDownloadConfig;
  private readonly batch: Batch<Entry, TransferEnd, DownloadFailure>;
  private readonly files: TransferEnd[] = [];
  private toChosenHost = (url: string) => url;
  private lastProgressTime = 0;

  constructor(
    private readonly list: readonly Entry[],
    config: Partial<BatchDownloadConfig>,
    private readonly listener: BatchDownloadListener<Entry>,
  ) {
    this.config = { ...DEFAULTS, ...config };
    this.batch = new Batch(
      list,
      entry => this.createJob(entry),
      (outcome, entry) => {
        if ('result' in outcome) this.reportEnd(outcome.result, entry);
        else this.reportError(outcome.failure, entry);
      },
    );
  }

  /** Settles when every file has ended or failed, or the batch was stopped. */
  async start(): Promise<void> {
    this.toChosenHost = await chooseHosts(this.list.map(({ url }) => url));
    await this.batch.start(this.config.parallel);
  }

  /** Ends the downloads and all callbacks. Complete files stay, partial ones are deleted. */
  stop(): void {
    CommonDownloadLog.info('nodeBatchDownload doStop');
    this.batch.stop();
  }

  private createJob(entry: Entry): Job<TransferEnd, DownloadFailure> {
    const { timeout } = this.config;
    const download = new Downloader(this.toChosenHost(entry.url), entry.targetPath, {
      fileName: entry.fileName,
      override: true,
      timeout,
      reconnectAfter: Math.min(timeout, RECONNECT_AFTER_MS),
      recoveryLimit: RECOVERY_LIMIT_MS,
      isHostChosen: true,
    });
    download.on('progress', stats => this.reportProgress(stats, entry));
    const unsubscribers = [
      bandwidth.on('reserved', () => download.pause()),
      bandwidth.on('released', () => download.resume()),
    ];
    if (bandwidth.isReserved) download.pause();
    return {
      start: () =>
        download
          .start()
          .then(
            result => result && { result },
            failure => ({ failure }),
          )
          .finally(() => {
            for (const unsubscribe of unsubscribers) unsubscribe();
          }),
      stop: () => download.stop(),
    };
  }

  private reportEnd(file: TransferEnd, entry: Entry): void {
    this.files.push(file);
    CommonDownloadLog.info(
      `nodeBatchDownload end: ${this.files.length} of ${this.list.length} filePath=${file.filePath}`,
    );
    if (this.files.length === this.list.length) this.listener.onEnd?.(this.files, entry);
    else this.listener.onEndSingle?.(file, entry);
  }

  private reportError(error: DownloadFailure, entry: Entry): void {
    CommonDownloadLog.info('nodeBatchDownload error', messageOf(error), entry.url);
    this.listener.onError?.(error, this.files, entry);
    if (this.config.whenErrorStop) this.stop();
  }

  private reportProgress(stats: TransferStats, entry: Entry): void {
    if (this.batch.isStopped || performance.now() - this.lastProgressTime < this.config.throttle) return;
    this.lastProgressTime = performance.now();
    this.listener.onProgress?.(stats, entry);
  }
}

/**
 * Asks the CDN fallback once for each host of the list. Returns a function that puts the chosen hosts into addresses.
 */
async function chooseHosts(urls: readonly string[]): Promise<(url: string) => string> {
  const hosts = new Map<string, string>();
  for (const url of urls) {
    const { host } = new URL(url);
    if (!hosts.has(host)) hosts.set(host, new URL(await upcalls.cdn.query(url)).host);
  }
  return url => {
    const { host } = new URL(url);
    return url.replace(host, hosts.get(host)!);
  };
}
