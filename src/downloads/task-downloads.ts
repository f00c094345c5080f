/** Downloads that are identified by their address, and report through the caller's callbacks. */
import { inBackground } from '../base/log/background';
import { Downloader, type DownloadFailure, type FileDownloadOptions } from './downloader';
import type { TransferEnd, TransferStats } from './transfer-records';

interface DownloadNotice {
  url: string;
  message: string;
}

export interface DownloadCallbacks {
  onStart?(stats: TransferStats): void;
  onProgress?(stats: TransferStats): void;
  /** The same as `onProgress`, whose calls are throttled as well. */
  onProgressThrottled?(stats: TransferStats): void;
  /** The file was there already; see `keepsExisting`. */
  onSkip?(stats: TransferStats): void;
  onPause?(notice: DownloadNotice): void;
  onResume?(notice: DownloadNotice): void;
  onTimeOut?(notice: DownloadNotice): void;
  /** Not for a download that has timed out. */
  onError?(error: DownloadFailure): void;
  onEnd?(file: TransferEnd): void;
}

export interface TaskDownloadRequest {
  url: string;
  /** The folder. */
  dest: string;
  options?: FileDownloadOptions;
  callbacks?: DownloadCallbacks;
}

export type DownloadState =
  'idle' | 'downloading' | 'paused' | 'skip' | 'timeout' | 'error' | 'completed' | 'stoped';

export interface TaskAnswer {
  result: boolean;
  message?: string;
  state?: DownloadState;
  download?: CoreDownloader;
}

/** One transfer. */
export class CoreDownloader {
  state: DownloadState = 'idle';
  /** Settles when the transfer has ended, failed or been stopped. Never rejects. */
  whenEnded: Promise<void> = Promise.resolve();
  private readonly job: Downloader;

  constructor(readonly params: TaskDownloadRequest) {
    const { url, dest, options, callbacks = {} } = params;
    const createNotice = (message: string) => ({ url, message });
    this.job = new Downloader(url, dest, options);
    this.job.on('start', stats => callbacks.onStart?.(stats));
    this.job.on('progress', stats => callbacks.onProgress?.(stats));
    this.job.on('progress', stats => callbacks.onProgressThrottled?.(stats));
    this.job.on('skip', stats => {
      this.state = 'skip';
      callbacks.onSkip?.(stats);
    });
    this.job.on('pause', () => callbacks.onPause?.(createNotice('Download paused')));
    this.job.on('resume', () => callbacks.onResume?.(createNotice('Download resumed')));
    this.job.on('timeout', () => {
      this.state = 'timeout';
      callbacks.onTimeOut?.(createNotice('Download timed out'));
    });
    this.job.on('error', error => {
      if (this.state === 'timeout') return;
      this.state = 'error';
      callbacks.onError?.(error);
    });
    this.job.on('end', file => {
      // The file was whole already when the download was stopped.
      if (this.state === 'stoped') return;
      this.state = 'completed';
      callbacks.onEnd?.(file);
    });
  }

  start(): void {
    this.state = 'downloading';
    // The callbacks have reported a failure already.
    this.whenEnded = this.job.start().then(
      () => {},
      () => {},
    );
  }

  stop(): void {
    this.state = 'stoped';
    this.job.stop();
  }

  /** A download that has ended can't be paused: its address would count as busy for ever. */
  pause(): void {
    if (this.state !== 'downloading') return;
    this.state = 'paused';
    this.job.pause();
  }

  resume(): void {
    if (this.state !== 'paused') return;
    this.state = 'downloading';
    this.job.resume();
  }
}

const NOT_FOUND: TaskAnswer = { result: false, message: 'Task not found' };

export class SingleTaskDownloader {
  private readonly downloads = new Map<string, CoreDownloader>();

  /** A download that has ended or failed is replaced by the next one for its address. */
  async startDownload(request: TaskDownloadRequest): Promise<TaskAnswer> {
    const { url, dest } = request;
    if (!url) throw new Error('Download URL is required');
    if (!dest) throw new Error('Download destination is required');
    const earlierDownload = this.downloads.get(url);
    if (earlierDownload?.state === 'downloading')
      return { result: false, message: 'Task is already downloading' };
    if (earlierDownload?.state === 'paused')
      return { result: false, message: 'Task is paused', download: earlierDownload };
    const download = new CoreDownloader(request);
    this.downloads.set(url, download);
    download.start();
    return { result: true, message: 'Download task started', download };
  }

  stopDownload(url: string): TaskAnswer {
    const answer = this.applyTo(url, 'Download task stopped', download => download.stop());
    this.downloads.delete(url);
    return answer;
  }

  pauseDownload(url: string): TaskAnswer {
    return this.applyTo(url, 'Download task paused', download => download.pause());
  }

  resumeDownload(url: string): TaskAnswer {
    return this.applyTo(url, 'Download task resumed', download => download.resume());
  }

  checkTaskStatus(url: string): TaskAnswer {
    const download = this.downloads.get(url);
    return download ? { result: true, state: download.state, download } : NOT_FOUND;
  }

  private applyTo(url: string, message: string, act: (download: CoreDownloader) => void): TaskAnswer {
    const download = this.downloads.get(url);
    if (!download) return NOT_FOUND;
    act(download);
    return { result: true, message };
  }
}

interface AddressList {
  url: readonly string[];
}

/** Sizes in bytes of the downloads of a list that have begun, and the progress of all in percent. */
export interface BatchProgress {
  totalSize: number;
  downloadedSize: number;
  progress: number;
}

/**
 * Does for lists of addresses what `SingleTaskDownloader` does for one. A failure doesn't keep the other downloads of the
 * list from being stopped, paused or resumed. For code that is added to the client.
 */
export class BatchTaskDownloader {
  constructor(private readonly single: SingleTaskDownloader) {}

  processTask(task: TaskDownloadRequest): void {
    inBackground('download', this.single.startDownload(task));
  }

  /** Starts all downloads. Each of them also calls its own callbacks. */
  batchDownload(
    tasks: readonly TaskDownloadRequest[],
    progressCallback: (progress: BatchProgress) => void,
  ): Promise<PromiseSettledResult<TaskAnswer>[]> {
    const statsByTask = new Map<TaskDownloadRequest, TransferStats>();
    return settleAll(tasks, task => {
      const createListener = (event: 'onStart' | 'onProgress' | 'onSkip') => (stats: TransferStats) => {
        statsByTask.set(task, stats);
        progressCallback(progressOf([...statsByTask.values()], tasks.length));
        task.callbacks?.[event]?.(stats);
      };
      const listeners = {
        onStart: createListener('onStart'),
        onProgress: createListener('onProgress'),
        onSkip: createListener('onSkip'),
      };
      return this.single.startDownload({ ...task, callbacks: { ...task.callbacks, ...listeners } });
    });
  }

  stopDownload = ({ url }: AddressList) => settleAll(url, address => this.single.stopDownload(address));
  pauseDownload = ({ url }: AddressList) => settleAll(url, address => this.single.pauseDownload(address));
  resumeDownload = ({ url }: AddressList) => settleAll(url, address => this.single.resumeDownload(address));
}

function settleAll<Item>(
  items: readonly Item[],
  act: (item: Item) => TaskAnswer | Promise<TaskAnswer>,
): Promise<PromiseSettledResult<TaskAnswer>[]> {
  return Promise.allSettled(
    items.map(async item => {
      const answer = await act(item);
      if (!answer.result) throw answer;
      return answer;
    }),
  );
}

function progressOf(stats: readonly TransferStats[], downloadCount: number): BatchProgress {
  // Servers don't always say how long a file is.
  const totalSize = stats.reduce((sum, { total, downloaded }) => sum + Math.max(total, downloaded), 0);
  const downloadedSize = stats.reduce((sum, { downloaded }) => sum + downloaded, 0);
  // The sizes of those that haven't begun are unknown.
  const startedShare = stats.length / downloadCount;
  const progress = totalSize > 0 ? (downloadedSize / totalSize) * startedShare * 100 : 0;
  return { totalSize, downloadedSize, progress };
}

export class TaskDownloadManager {
  readonly singleDownloader = new SingleTaskDownloader();
  readonly batchDownloader = new BatchTaskDownloader(this.singleDownloader);
}

export const taskDownloadManager = new TaskDownloadManager();
