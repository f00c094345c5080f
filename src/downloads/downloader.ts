import { join } from 'node:path';
import { messageOf } from '../base/tools/failures';
import { rm } from '../shell/tools/held-files';
import { Events } from '../vocabulary/emitter';
import { heavyWork } from './heavy-work';
import { neighbours } from './neighbours';
import type {
  TransferEnd,
  TransferFailure,
  TransferReport,
  TransferRequest,
  TransferStats,
} from './transfer-records';

export interface FileDownloadOptions {
  /** Without one the response names the file, or else the address. */
  fileName?: string;
  /** Replaces a file of that name; otherwise the new one gets a number. */
  override?: boolean;
  /** Fails after so long without a byte. Milliseconds. */
  timeout?: number;
  /** Asks anew for the rest after so many milliseconds without a byte, until the timeout is over. */
  reconnectAfter?: number;
  /** Least time between two progress events. Milliseconds. */
  progressThrottle?: number;
  headers?: Record<string, string>;
  /** MD5 that the file must have. With it, what an earlier download has left is used. */
  digest?: string;
  /** Neither the address nor one that it leads to may be plain http. */
  onlyHttps?: boolean;
  /** The host was chosen already. */
  asGiven?: boolean;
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
  end: [TransferEnd];
  /** Comes before the error that it causes. */
  timeout: [];
  error: [DownloadFailure];
  stop: [];
  pause: [];
  resume: [];
}

let lastNumber = 0;

/** One file on its way, from the host that has it. */
export class Downloader extends Events<DownloadEvents> {
  private readonly partialName: string;
  private transfer = new AbortController();
  private state: 'going' | 'paused' | 'stopped' = 'going';
  private goOn = () => {};
  private lastActive = performance.now();
  /** Ties what is on the disk to what the server has. */
  private validator: string | undefined;

  constructor(
    private readonly url: string,
    private readonly folder: string,
    private readonly options: FileDownloadOptions = {},
  ) {
    super();
    const { digest } = options;
    this.partialName = digest ? `${digest}.part` : `${process.pid}-${++lastNumber}.part`;
  }

  /** The saved file, or nothing when the download was stopped. Fails like the download. */
  async start(): Promise<TransferEnd | undefined> {
    try {
      const end = await this.bring();
      if (end) this.emit('end', end);
      return end;
    } catch (error) {
      const { kind = 'network', detail = '' } = error as Partial<DownloadFailure>;
      // The host may have gone since it was found good.
      neighbours.cdn.clean();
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
    this.transfer.abort();
    this.goOn();
    this.emit('stop');
  }

  pause(): void {
    if (this.state !== 'going') return;
    this.state = 'paused';
    this.transfer.abort();
    this.emit('pause');
  }

  resume(): void {
    if (this.state !== 'paused') return;
    this.state = 'going';
    this.goOn();
    this.emit('resume');
  }

  /** Whether it can go on from what is on the disk. */
  isResumable(): boolean {
    return Boolean(this.options.digest || this.validator);
  }

  private async bring(): Promise<TransferEnd | undefined> {
    while (this.state !== 'stopped') {
      this.transfer = new AbortController();
      try {
        const request = this.request(await this.address());
        return await heavyWork.run('transfer', request, {
          signal: this.transfer.signal,
          report: report => this.take(report),
        });
      } catch (error) {
        const { kind } = error as DownloadFailure;
        if (kind !== 'stopped' && !(kind === 'timeout' && this.mayReconnect())) throw error;
      }
      if (this.state === 'paused') {
        await new Promise<void>(resolve => {
          this.goOn = resolve;
        });
      }
    }
    return undefined;
  }

  private async address(): Promise<string> {
    return this.options.asGiven ? this.url : neighbours.cdn.query(this.url);
  }

  private mayReconnect(): boolean {
    const { reconnectAfter, timeout = 0 } = this.options;
    return reconnectAfter !== undefined && performance.now() - this.lastActive < timeout;
  }

  private request(url: string): TransferRequest {
    const { fileName, override, digest, headers, onlyHttps, progressThrottle, reconnectAfter, timeout } =
      this.options;
    return {
      url,
      folder: this.folder,
      fileName,
      replaces: override,
      partialName: this.partialName,
      headers,
      onlyHttps,
      digest,
      validator: this.validator,
      progressInterval: progressThrottle,
      silence: reconnectAfter ?? timeout,
    };
  }

  private take(report: TransferReport): void {
    if (this.state !== 'going') return;
    this.lastActive = performance.now();
    if ('progress' in report) {
      this.emit('progress', report.progress);
    } else {
      const { validator, ...stats } = report.started;
      this.validator = validator;
      this.emit('start', stats);
    }
  }
}
