/** What the main process and the download process tell each other. */
import { isPlainName } from '../../base/files/plain-names';

/** One version of a module's package. */
export interface LorqDownloadTask {
  /** Address of the archive. */
  tarURL: string;
  /** Root of the local packages. */
  dest: string;
  /** The module's name. */
  filename: string;
  /** Names the version's folder. */
  hash: string;
}

export interface DownloadBatch {
  type: 'all';
  params: LorqDownloadTask[];
}

export type BatchEnd = { type: 'end' } | { type: 'error'; message: string };

export function isDownloadBatch(message: unknown): message is DownloadBatch {
  const { params } = (message ?? {}) as { params?: unknown };
  return Array.isArray(params) && params.length > 0 && params.every(isTask);
}

/** Names become folders, so they must be plain ones. */
function isTask(value: unknown): value is LorqDownloadTask {
  const { tarURL, dest, filename, hash } = (value ?? {}) as Partial<LorqDownloadTask>;
  return Boolean(tarURL && dest) && isPlainName(filename) && isPlainName(hash);
}
