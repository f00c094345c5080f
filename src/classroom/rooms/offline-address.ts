import { runtimeConfig } from '../../config';

/** An argument in the address that tells the legacy playback pages to read from the disk. */
const LOCAL_READING_ARGUMENT = 'offinep=/elearning/course/local_videoplayer';

const OWN_PLAYER_ADDRESS = 'vedozeroz://static/elearning/course/';

/**
 * Whether the lesson needs a page that ships with the client: if there is no network, or if the client's own home page
 * has asked for it. The addresses of such requests begin with `OWN_PLAYER_ADDRESS`.
 */
export const needsShippedPage = (address: string, isOffline: boolean): boolean =>
  isOffline || address.startsWith(OWN_PLAYER_ADDRESS);

/**
 * Makes a playback page read its lesson from the disk. An address that begins with `OWN_PLAYER_ADDRESS` or contains
 * "local_" leads to the page that ships with the client.
 */
export function interceptOfflineURL(address: string): string {
  const isShipped = address.indexOf('local_') > 0 || address.startsWith(OWN_PLAYER_ADDRESS);
  const pageAddress = isShipped ? toShippedAddress(address) : address;
  return `${pageAddress}${pageAddress.indexOf('?') > 0 ? '&' : '?'}${LOCAL_READING_ARGUMENT}`;
}

/** `file:` becomes the client's scheme: elsewhere the page wouldn't find the lesson that the home page has stored. */
function toShippedAddress(address: string): string {
  const folder = runtimeConfig.offlineSanliveRoom ?? '';
  return address
    .replace(/^file:\/\//, 'vedozeroz://static')
    .replace('local_', '')
    .replace('/elearning/course/', () => `${folder}/`)
    .replace('videoplayer_tss?', 'videoplayer_tss.html?')
    .replace('videoplayer?', 'videoplayer.html?');
}
