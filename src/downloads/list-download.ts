import { throttle } from '../base/tools/throttle';
import { Batch, type Job } from './batch';
import type { Downloader } from './downloader';
import { download, type TransferProgress, type TransferResult } from './file-download';

export interface ListEntry {
  /** Several addresses are tried in turn. */
  url: string | readonly string[];
  /** Folder of the file. */
  targetPath: string;
  fileName: string;
}

type DownloadedEntry = ListEntry & {
  /** The file, or why there is none. */
  downloadState: TransferResult | `error : ${string}`;
};

export interface ListEvents {
  /** Comes first. `stop` ends all downloads, and all further events. */
  onInit: { stop(): void };
  /** `percent` is the share of entries that have ended, at first 1. Only the last event, at 100, has the list of them. */
  onProgress: TransferProgress | { percent: 100; speed: number; downLoadItem: DownloadedEntry[] };
}

export interface ListDownload {
  list: ListEntry | readonly ListEntry[];
  /** `timeout`: a file fails after so many milliseconds without a byte. */
  config?: { timeout?: number };
  callback<Event extends keyof ListEvents>(event: Event, data: ListEvents[Event]): void;
}

const PARALLEL = 2;
const PROGRESS_INTERVAL_MS = 1000;

/** Downloads a list of files, two at a time. Replaces files of the same names. For code that is added to the client. */
export async function downloadList({ list, config, callback }: ListDownload): Promise<void> {
  const entries = [list].flat() as ListEntry[];
  const endedEntries: DownloadedEntry[] = [];
  const reportProgress = throttle(PROGRESS_INTERVAL_MS, (progress: TransferProgress) =>
    callback('onProgress', { ...progress, percent: (endedEntries.length / entries.length) * 100 || 1 }),
  );

  const createJob = ({ url, targetPath, fileName }: ListEntry): Job<TransferResult, string> => {
    let runningDownload: Downloader | undefined;
    const options = {
      directory: targetPath,
      filename: fileName,
      override: true,
      timeout: config?.timeout,
      onStarted(_: string, downloader: Downloader) {
        runningDownload = downloader;
        if (batch.isStopped) downloader.stop();
      },
      onProgress: reportProgress,
    };
    return {
      async start() {
        for (const address of [url].flat()) {
          if (batch.isStopped) return undefined;
          const result = await download(address, options).catch(() => undefined);
          if (result) return { result };
        }
        return { failure: '文件下载错误，请稍后重试' };
      },
      stop: () => runningDownload?.stop(),
    };
  };
  const batch = new Batch(entries, createJob, (outcome, entry) => {
    const downloadState = 'result' in outcome ? outcome.result : (`error : ${outcome.failure}` as const);
    endedEntries.push({ ...entry, downloadState });
  });

  callback('onInit', {
    stop() {
      batch.stop();
      reportProgress.cancel();
    },
  });
  await batch.start(PARALLEL);
  reportProgress.cancel();
  if (!batch.isStopped) callback('onProgress', { percent: 100, speed: 1000, downLoadItem: endedEntries });
}
