import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { runtimeConfig, STATIC_PATH } from '../../config';

/** An argument in the address that tells the legacy playback pages to read from the disk. */
const READS_LOCALLY = 'offinep=/elearning/course/local_videoplayer';

const OWN_PLAYER = 'vedozeroz://static/elearning/course/';

/**
 * Whether a page that ships with the client plays the lesson. It does without a network, and for requests of the
 * client's own home page, whose addresses begin with `OWN_PLAYER`.
 */
export const needsShippedPage = (address: string, isOffline: boolean): boolean =>
  isOffline || address.startsWith(OWN_PLAYER);

/**
 * Makes a playback page read its lesson from the disk. An address that begins with `OWN_PLAYER` or contains "local_"
 * leads to the page that ships with the client.
 */
export function interceptOfflineURL(address: string): string {
  const isShipped = address.indexOf('local_') > 0 || address.startsWith(OWN_PLAYER);
  const url = isShipped ? shippedPage(address) : address;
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
  const file = named(plain.replace('file:///', '').replace('elearning/course/', ''));
  const [path = ''] = file.split('?', 1);
  return pathToFileURL(join(STATIC_PATH, folder, path)).href + file.slice(path.length);
}
