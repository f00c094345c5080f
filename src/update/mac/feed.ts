/**
 * Sets the address at which an auto-updater for macOS looks for a newer client: the folder of the installer. The
 * updater isn't part of this repository. It reads the address from `app-update.yml` in the client's resources folder.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { AppUpdateLog } from '../../base/log/logger';
import { application } from '../../shell';

/** Each text can match in one way only, so that no address can keep the client busy with backtracking. */
const HOST_PATTERN = String.raw`(?:[\w-]\.?)*(?::\d*)?`;
const SEPARATOR_PATTERN = String.raw`(?:\?\??|\??\.\??)?=?&?`;
const SEGMENT_PATTERN = String.raw`/(?:\.?\??=?&?[\w-](?:${SEPARATOR_PATTERN}[\w-])*\??)?`;
const FEED_ADDRESS = new RegExp(`^https?://${HOST_PATTERN}(?:${SEGMENT_PATTERN})*$`, 'i');

export const isFeedAddress = (address: string): boolean => FEED_ADDRESS.test(address);

/** The installer's address up to its last "/". */
export function toFeedFolder(url: string): string {
  const end = url.lastIndexOf('/');
  return url.slice(0, end > 0 ? end : -1);
}

/** Only stores the address, if it is valid. The updater does the check. */
export async function checkForUpdateMac(feed: string): Promise<void> {
  if (isFeedAddress(feed)) await modifyUpdateConfig(feed);
  else AppUpdateLog.error('当前更新链接不合法');
}

/** Writes the address into the updater's file. When that fails, the file stays as it is. */
export async function modifyUpdateConfig(url: string): Promise<void> {
  const feedPath = join(application.getPath('resources'), 'app-update.yml');
  try {
    // Its library is large, and needed here alone.
    const { withAddress } = await import('./feed-text');
    await writeFile(feedPath, withAddress(await readFile(feedPath, 'utf8'), url));
  } catch (error) {
    console.error('app-update.yml', error);
  }
}
