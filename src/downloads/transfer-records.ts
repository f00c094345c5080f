/** Requests, reports and errors of transfers. All of them can be sent to another process. */

export interface TransferRequest {
  url: string;
  /** Made when it is missing. */
  folder: string;
  /** If it is missing, the file's name is taken from the answer, or else from the address. */
  fileName?: string;
  /** Replaces a file of that name; otherwise the new one gets a number. */
  override?: boolean;
  /** Name of the partial file in the folder; nobody else may write it. */
  partialName: string;
  headers?: Record<string, string>;
  /** The file and all redirects on the way to it have to use https. For files that will be run. */
  isHttpsOnly?: boolean;
  /** Fails when nothing arrives for so long. Milliseconds. */
  silenceLimit?: number;
  /** Milliseconds between two progress reports. */
  progressInterval?: number;
  /** MD5 that the file must have. With it, a partial file is continued, whichever download has left it. */
  digest?: string;
  /** ETag or date of the answer from which the partial file comes. */
  validator?: string;
}

export interface TransferStats {
  /** Bytes; 0 when the server doesn't say. */
  total: number;
  downloaded: number;
  /** 0 to 100. */
  progress: number;
  /** Bytes a second. */
  speed: number;
}

export interface TransferEnd {
  /** Full path of the file. */
  filePath: string;
  fileName: string;
  totalSize: number;
  onDiskSize: number;
  /** Bytes that this run has fetched. The rest was already on the disk. */
  downloadedSize: number;
}

export type TransferReport =
  { started: TransferStats & { validator?: string } } | { progress: TransferStats };

/** `disk`: it can't be written, though it has room. `offline`: the request could not even leave, for lack of a network. */
export type TransferFailure =
  'timeout' | 'refused' | 'network' | 'offline' | 'diskFull' | 'disk' | 'digest' | 'stopped';

export class TransferError extends Error {
  constructor(
    readonly kind: TransferFailure,
    message: string,
    /** What a refusing server has answered, or the digest that the file has instead. */
    readonly detail = '',
  ) {
    super(message);
  }
}

const TIMEOUT_CODES = [
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'ETIMEDOUT',
];
/** Without a network, Windows and macOS say of every host that it isn't found. */
const OFFLINE_CODES = ['ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'EHOSTUNREACH', 'ENETDOWN'];
/** Errors of the disk that may come without a path. */
const DISK_FAULTS = ['EIO', 'EROFS'];

export const isDiskFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');

/** Turns any error that ends a transfer into a `TransferError`, which has a kind. */
export function toTransferError(error: unknown): TransferError {
  if (error instanceof TransferError) return error;
  // A host has several addresses. The network is lost only if none can be reached: often just IPv6 leads nowhere.
  const attempts: NodeJS.ErrnoException[] = error instanceof AggregateError ? error.errors : [error];
  const cause = attempts.find(attempt => !OFFLINE_CODES.includes(attempt.code ?? '')) ?? attempts[0]!;
  const { code = '', name, message, path } = cause;
  if (name === 'AbortError') return new TransferError('stopped', 'the transfer was stopped');
  if (TIMEOUT_CODES.includes(code)) return new TransferError('timeout', message);
  if (OFFLINE_CODES.includes(code)) return new TransferError('offline', message);
  if (isDiskFull(error)) return new TransferError('diskFull', message);
  const isDiskFault = path !== undefined || DISK_FAULTS.includes(code);
  return new TransferError(isDiskFault ? 'disk' : 'network', message || code);
}
