import { shellCookies } from '../base/http/cookies';
import { DownloadLog } from '../base/log/logger';
import { APP_DATA_PATH } from '../config';
import { RECOVERY_LIMIT_MS } from './batch-download';
import { Downloader } from './downloader';
import type { TransferProgress, TransferResult } from './file-download';

export interface SessionDownloadOptions {
  directory?: string;
  /** If it is missing, the file's name is taken from the response, or else from the address. */
  filename?: string;
  /** `speed` is the number of bytes since the last call, or of all bytes so far if none have come since. */
  onProgress?(progress: TransferProgress & { filename: string }): void;
  /** `path` is the folder. */
  onCompleted?(result: TransferResult): void;
  /** Called once for each interruption, also if the download goes on, and once more when it has failed. */
  onError?(state: 'interrupted'): void;
}

export const sessionDownload = {
  /**
   * Downloads a file with the cookies that the home window would send. Never fails. For code that is added to the client.
   */
  async download(url: string, options: SessionDownloadOptions = {}): Promise<TransferResult | 'interrupted'> {
    const { directory = APP_DATA_PATH, filename = '', onProgress, onCompleted, onError } = options;
    const cookie = (await shellCookies.get(url)).map(({ name, value }) => `${name}=${value}`).join('; ');
    const job = new Downloader(url, directory, {
      fileName: filename,
      // Without a name of the caller's, the server chooses one, and must not replace another file.
      override: filename !== '',
      resumesAfterBreak: true,
      recoveryLimit: RECOVERY_LIMIT_MS,
      timeout: 60_000,
      reconnectAfter: 10_000,
      // A header has one letter for each byte, and pages also write Chinese letters into cookies.
      headers: cookie ? { cookie: Buffer.from(cookie).toString('latin1') } : {},
      isHostChosen: true,
    });
    let previousBytes = 0;
    let isInterrupted = false;
    job.on('progress', ({ progress: percent, downloaded, total }) => {
      isInterrupted = false;
      const speed = downloaded - previousBytes || downloaded;
      previousBytes = downloaded;
      onProgress?.({ percent, speed, transferredBytes: downloaded, totalBytes: total, filename });
    });
    job.on('retry', ({ message }) => {
      if (isInterrupted) return;
      isInterrupted = true;
      DownloadLog.info('下载中断 interrupted canResume', url, message);
      onError?.('interrupted');
    });
    job.on('error', ({ message }) => {
      DownloadLog.error(`下载失败：interrupted ${url}`, message);
      onError?.('interrupted');
    });
    let result: TransferResult | 'interrupted' = 'interrupted';
    job.on('end', ({ fileName, totalSize }) => {
      result = { filename: fileName, path: directory, fileSize: totalSize, mimeType: '', url };
      onCompleted?.(result);
    });
    await job.start().catch(() => {});
    return result;
  },
};
