import { join } from 'node:path';
import { decompress } from '../base/files/archives';
import { DownloadLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import type { PackageRequest } from '../vocabulary/contracts/second-generation';
import { download } from './file-download';

export interface ZipResult {
  /** 0 when the folder is there. */
  status: 0 | 1;
  errmsg?: string;
  /** The folder. */
  data: string;
}

/** Fetches an archive for a page and unpacks it. Never fails. */
export async function downloadFile(request: PackageRequest): Promise<ZipResult> {
  const { url, tempDirectory, filename, directory } = request;
  try {
    // An empty path would mean the client's working directory.
    if (!directory) throw new Error('the archive has no folder to go to');
    const archive = await download(url, {
      directory: tempDirectory,
      filename: `${filename}.zip`,
      override: true,
    });
    if (!archive) throw new Error('the download was stopped');
    await decompress(join(tempDirectory, `${filename}.zip`), directory, { ignoreBase: true });
    return { status: 0, data: directory };
  } catch (error) {
    DownloadLog.error('downloadFile', filename, messageOf(error));
    return { status: 1, errmsg: messageOf(error), data: '' };
  }
}
