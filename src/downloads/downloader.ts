/**
 * Which way to download a file:
 *
 * | take | for |
 * | --- | --- |
 * | `Downloader` | one file. It can be paused; with a digest, a later run of the client can continue it |
 * | `BatchDownload` | a list of files, a few at a time |
 * | `taskDownloadManager` | a file that is stopped or looked up by its address: the client's installer |
 * | `download` | a file that a page asks for. The service's own hosts get the session cookie |
 * | `downloadList` | a list of files, each with several addresses |
 * | `sessionDownload` | a file with the cookies that the browser would send |
 * | `downloadFile` | an archive that a page asks for, which it also unpacks |
 * | `fetchFile` | a small file, without the download process |
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../base/tools/failures';
import { sleep } from '../base/tools/tasks';
import { rm } from '../shell/tools/held-files';
import { isInNetwork } from '../shell/tools/in-network';
import { Events } from '../vocabulary/emitter';
import { heavyWork } from './heavy-work';
import type {
  TransferEnd,
  TransferFailure,
  TransferReport,
  TransferRequest,
  TransferStats,
} from './transfer-records';
import { upcalls } from './upcalls';

export interface FileDownloadOptions {
  /** If it is missing, the file's name is taken from the response, or else from the address. */
  fileName?: string;
  /** Replaces a file of that name; otherwise the new one gets a number. */
  override?: boolean;
  /** Downloads nothing if the folder already has a file of that name. */
  keepsExisting?: boolean;
  /** Fails after so long without a byte. Milliseconds. */
  timeout?: number;
  /**
   * Asks anew for the rest after so many milliseconds without a byte, until the timeout is over. Each further request may
   * be silent for longer: the connection may be good, and the host only slow to answer.
   */
  reconnectAfter?: number;
  /** Goes on if a lost network is back within so many milliseconds. Time asleep doesn't count. */
  recoveryLimit?: number;
  /** Also goes on after a broken connection, within the same time: the file is too large to begin again. */
  resumesAfterBreak?: boolean;
  /** Also repeats a request that a server has refused, or whose connection has failed, within the same time. */
  retry?: boolean;
  /** Least time between two progress events. Milliseconds. */
  progressThrottle?: number;
  headers?: Record<string, string>;
  /** MD5 that the file must have. With it, what an earlier download has left is used. */
  digest?: string;
  /** Neither the address nor one that it leads to may be plain http. */
  isHttpsOnly?: boolean;
  /** The address has the host that the CDN fallback has chosen, so it isn't asked again. */
  isHostChosen?: boolean;
}

export interface DownloadFailure {
  kind: TransferFailure;
  message: string;
  /** What a refusing server has answered, or the digest that the file has instead. */
  detail: string;
}

interface DownloadEvents {
  start: [TransferStats];
  progress: [TransferStats];
  /** No byte has come for so many milliseconds, and a new request asks for the rest. */
  silent: [number];
  end: [TransferEnd];
  /** Comes before the error that it causes. */
  timeout: [];
  error: [DownloadFailure];
  /** The download goes on after this failure. */
  retry: [DownloadFailure];
  /** The file is there already, and stays. */
  skip: [TransferStats];
  stop: [];
  pause: [];
  resume: [];
}

/** The pause between two requests while the network is lost. */
const OFFLINE_RETRY_DELAY_MS = 1000;
/** A lookup at a silent name server ends after this time. If one takes longer, the computer has slept meanwhile. */
const MAX_LOOKUP_MS = 10_000;

let lastPartialNumber = 0;

/** The download of one file, from the host that the CDN fallback chooses. */
export class Downloader extends Events<DownloadEvents> {
  private readonly partialName: string;
  private transferController = new AbortController();
  private state: 'going' | 'paused' | 'stopped' = 'going';
  private endPause = () => {};
  /** The address of the last request, whose host the fallback has chosen. */
  private chosenUrl = '';
  /** Bytes received so far. A host that answers but then sends nothing counts as silent. */
  private receivedBytes = 0;
  /** When the last bytes came, or were asked for. */
  private lastBytesAt = 0;
  /** Milliseconds for which the last requests in a row have waited in vain for a byte. */
  private totalSilentMs = 0;
  /** Milliseconds for which the last requests in a row have failed because the network is lost. */
  private offlineMs = 0;
  /** ETag or date of the server's file to which the partial file on the disk belongs. */
  private validator: string | undefined;

  constructor(
    private readonly url: string,
    private readonly folder: string,
    private readonly options: FileDownloadOptions = {},
  ) {
    super();
    const { digest } = options;
    this.partialName = digest ? `${digest}.part` : `${process.pid}-${++lastPartialNumber}.part`;
  }

  /** The saved file, or nothing when the download was stopped or skipped. Fails like the download. */
  async start(): Promise<TransferEnd | undefined> {
    try {
      if (await this.skipIfExisting()) return undefined;
      const end = await this.download();
      if (end) this.emit('end', end);
      return end;
    } catch (error) {
      const { kind = 'network', detail = '' } = error as Partial<DownloadFailure>;
      // The host may have failed since the fallback chose it, so the next download has to choose anew.
      upcalls.cdn.clean();
      if (kind === 'timeout') this.emit('timeout');
      this.emit('error', { kind, detail, message: messageOf(error) });
      throw error;
    } finally {
      if (!this.options.digest) await rm(join(this.folder, this.partialName), { force: true });
    }
  }

  stop(): void {
    if (this.state === 'stopped') return;
    this.state = 'stopped';
    this.transferController.abort();
    this.endPause();
    this.emit('stop');
  }

  pause(): void {
    if (this.state !== 'going') return;
    this.state = 'paused';
    this.transferController.abort();
    this.emit('pause');
  }

  resume(): void {
    if (this.state !== 'paused') return;
    this.state = 'going';
    this.endPause();
    this.emit('resume');
  }

  /** Whether the download can continue from the part that is on the disk. */
  isResumable(): boolean {
    return Boolean(this.options.digest || this.validator);
  }

  private async skipIfExisting(): Promise<boolean> {
    const { fileName, keepsExisting } = this.options;
    if (!keepsExisting || !fileName) return false;
    const file = await stat(join(this.folder, fileName)).catch(() => undefined);
    if (!file?.isFile()) return false;
    this.emit('skip', { total: file.size, downloaded: file.size, progress: 100, speed: 0 });
    return true;
  }

  private async download(): Promise<TransferEnd | undefined> {
    while (this.state !== 'stopped') {
      if (this.state === 'paused') {
        await new Promise<void>(resolve => {
          this.endPause = resolve;
        });
        continue;
      }
      this.transferController = new AbortController();
      this.lastBytesAt = performance.now();
      try {
        this.chosenUrl = await this.chooseAddress();
        return await heavyWork.run('transfer', this.createRequest(this.chosenUrl), {
          signal: this.transferController.signal,
          report: report => this.handleReport(report),
        });
      } catch (error) {
        const failure = error as DownloadFailure;
        if (failure.kind === 'stopped') continue;
        if (!(await this.prepareRetry(failure.kind))) throw error;
        this.emit('retry', failure);
      }
    }
    return undefined;
  }

  private async chooseAddress(): Promise<string> {
    return this.options.isHostChosen ? this.url : upcalls.cdn.query(this.url);
  }

  /** Returns false if the failure is final. Otherwise settles when the rest of the file can be requested. */
  private async prepareRetry(kind: TransferFailure): Promise<boolean> {
    const { reconnectAfter, timeout = 0, recoveryLimit = 0, resumesAfterBreak, retry } = this.options;
    const silentMs = performance.now() - this.lastBytesAt;
    const canResume = resumesAfterBreak && this.isResumable();
    const canRepeat = retry && (kind === 'network' || kind === 'refused');
    if (kind === 'offline' || canRepeat || (kind === 'network' && (canResume || !isInNetwork()))) {
      if (this.offlineMs >= recoveryLimit) return false;
      this.offlineMs += OFFLINE_RETRY_DELAY_MS + (kind === 'offline' ? Math.min(silentMs, MAX_LOOKUP_MS) : 0);
      await sleep(OFFLINE_RETRY_DELAY_MS);
      return true;
    }
    if (kind !== 'timeout' || reconnectAfter === undefined) return false;
    // For the rest of the time the computer was asleep.
    this.totalSilentMs += Math.min(silentMs, reconnectAfter + this.totalSilentMs);
    if (this.totalSilentMs >= timeout) return false;
    // The fallback then chooses another host for the rest, if there is one.
    upcalls.cdn.clean(this.chosenUrl);
    this.emit('silent', Math.round(silentMs));
    return true;
  }

  private createRequest(url: string): TransferRequest {
    const { fileName, override, digest, headers, isHttpsOnly, progressThrottle, reconnectAfter, timeout } =
      this.options;
    return {
      url,
      folder: this.folder,
      fileName,
      override,
      partialName: this.partialName,
      headers,
      isHttpsOnly,
      digest,
      // Another host may have another ETag for the same file. With a digest, it can go on all the same.
      validator: digest ? undefined : this.validator,
      progressInterval: progressThrottle,
      silenceLimit: reconnectAfter === undefined ? timeout : reconnectAfter + this.totalSilentMs,
    };
  }

  private handleReport(report: TransferReport): void {
    if (this.state !== 'going') return;
    this.noteArrival('progress' in report ? report.progress : report.started);
    if ('progress' in report) {
      this.emit('progress', report.progress);
    } else {
      const { validator, ...stats } = report.started;
      this.validator = validator;
      this.emit('start', stats);
    }
  }

  private noteArrival({ downloaded }: TransferStats): void {
    // Bytes that come once more, from a server that can't go on where it was, don't count.
    if (downloaded <= this.receivedBytes) return;
    this.receivedBytes = downloaded;
    [this.totalSilentMs, this.offlineMs, this.lastBytesAt] = [0, 0, performance.now()];
  }
}
