import { join } from 'node:path';
import { runtimeConfig, STATIC_PATH } from '../../config';

/** The legacy playback pages know by it that they read from the disk. */
const READS_LOCALLY = 'offinep=/elearning/course/local_videoplayer';

/** Without a network the playback pages that ship with the client take the place of the service's. */
export function interceptOfflineURL(address: string): string {
  const url = address.indexOf('local_') > 0 ? shippedPage(address) : address;
  return `${url}${url.indexOf('?') > 0 ? '&' : '?'}${READS_LOCALLY}`;
}

function shippedPage(address: string): string {
  const folder = runtimeConfig.offlineSanliveRoom ?? '';
  const named = (path: string) =>
    path.replace('videoplayer_tss?', 'videoplayer_tss.html?').replace('videoplayer?', 'videoplayer.html?');
  const plain = address.replace('local_', '');
  if (address.startsWith('vedozeroz://')) {
    return named(plain.replace('/elearning/course/', () => `${folder}/`));
  }
  const file = plain.replace('file:///', '').replace('elearning/course/', '');
  return join(STATIC_PATH, folder, named(file));
}
