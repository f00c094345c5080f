import { DownloadLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { APP_DATA_PATH, CORE_DOMAIN, runtimeConfig } from '../config';
import { Downloader } from './downloader';
import type { TransferEnd } from './transfer-records';
import { upcalls } from './upcalls';

export interface TransferProgress {
  percent: number;
  /** Bytes a second. */
  speed: number;
  transferredBytes: number;
  /** 0 when the server doesn't say. */
  totalBytes: number;
}

export interface TransferResult {
  filename: string;
  /** Of the saved file. */
  path: string;
  fileSize: number;
  mimeType: '';
  /** As the caller gave it. */
  url: string;
}

export interface SingleDownloadOptions {
  directory?: string;
  /** If it is missing, the file's name is taken from the response, or else from the address. */
  filename?: string;
  override?: boolean;
  /** Repeats failed requests for ten seconds. */
  retry?: boolean;
  /** Fails after so long without a byte. Milliseconds. */
  timeout?: number;
  onStarted?(url: string, job: Downloader): void;
  onProgress?(progress: TransferProgress, job: Downloader): void;
  onCompleted?(result: TransferResult): void;
  /** Called before `download` fails with the same error. */
  onError?(error: Error, job: Downloader): void;
}

const DEFAULT_TIMEOUT_MS = 4000;
const RETRY_LIMIT_MS = 10_000;

/**
 * Downloads a file for a page. Only the service's own hosts get the session cookie. Returns undefined if the download
 * was stopped.
 */
export async function download(
  url: string,
  options: SingleDownloadOptions = {},
): Promise<TransferResult | undefined> {
  const { directory = APP_DATA_PATH, filename, override, retry, timeout } = options;
  const { onStarted, onProgress, onCompleted, onError } = options;
  const address = await upcalls.cdn.query(url);
  const cookie = canReceiveCookie(address) && appState.getState(STATE.USER.COOKIE);
  const job = new Downloader(address, directory, {
    fileName: filename,
    override,
    retry,
    recoveryLimit: retry ? RETRY_LIMIT_MS : 0,
    timeout: timeout || DEFAULT_TIMEOUT_MS,
    headers: cookie ? { cookie } : {},
    isHostChosen: true,
  });
  job.on('progress', ({ progress, speed, downloaded, total }) =>
    onProgress?.({ percent: progress, speed, transferredBytes: downloaded, totalBytes: total }, job),
  );
  job.on('retry', ({ message }) => DownloadLog.info(`retry ${url} error:${message}`));
  job.on('end', file => onCompleted?.(resultOf(file, url)));
  let failure: Error | undefined;
  job.on('error', ({ kind, message }) => {
    const isTimeout = kind === 'timeout';
    // Without the server's answer, which may repeat the session cookie.
    DownloadLog.error(isTimeout ? 'timeout' : `error ${message}`, url);
    failure = new Error(
      isTimeout ? '文件下载超时！请检查您的网络状况' : `文件下载失败！请检查您的网络状况 ${message}`,
    );
    onError?.(failure, job);
  });
  // Before the start: if this callback fails, nobody would await the download.
  onStarted?.(url, job);
  const file = await job.start().catch(error => {
    throw failure ?? error;
  });
  return file && resultOf(file, url);
}

const resultOf = (
  { fileName, filePath, totalSize, onDiskSize }: TransferEnd,
  url: string,
): TransferResult => ({
  filename: fileName,
  path: filePath,
  fileSize: totalSize || onDiskSize,
  mimeType: '',
  url,
});

/** True for the service's core hosts, the home page's, and those below them. */
function canReceiveCookie(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { hostname, protocol } = new URL(url);
  // Over plain http anybody in the same network could read the cookie.
  if (protocol === 'http:' && runtimeConfig.appHost.startsWith('https:')) return false;
  return [...CORE_DOMAIN, runtimeConfig.appHost]
    .filter(origin => URL.canParse(origin))
    .map(origin => new URL(origin).hostname)
    .some(ownHost => hostname === ownHost || hostname.endsWith(`.${ownHost}`));
}
