import { dirname, normalize } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { MAX_PATH_LENGTH } from '../base/files/plain-names';
import { APP_USER_LOCAL_TEMP_PATH, studentAppConfig } from '../config';
import { classifyAddress } from '../network';
import { isClientPage } from '../network/rights/service-pages';
import { network } from '../shell';
import { isInside } from '../shell/network/allowed-files';
import type { LoadFileOptions, Page } from '../shell/types';
import { BEFORE_REVIEW_KEY, TIPS } from '../vocabulary';

/** The path of a local address; it may be written as a `file:` address. */
export function toLocalPath(address: string): string {
  if (address.length > MAX_PATH_LENGTH) throw new Error('the path is too long for any system');
  if (!/^file:/i.test(address)) return normalize(address);
  // Windows would sign in there with the student's account.
  if (new URL(address).host) throw new Error(`${address} lies on another machine`);
  return fileURLToPath(address);
}

/**
 * Shows a local page, and lets all pages read the files beside and below it. Since any page may have asked for this, it
 * opens only folders of downloaded packages and of the client's own pages.
 */
export async function loadLocalPage(page: Page, address: string, options?: LoadFileOptions): Promise<void> {
  const path = toLocalPath(address);
  const folder = dirname(path);
  if (isInside(APP_USER_LOCAL_TEMP_PATH, folder) || isClientPage(pathToFileURL(path).href))
    network.allowFiles(folder);
  await page.loadFile(path, options);
}

/** Takes back what `formatUnCode` did to a path. */
export function decodePath(path: string): string {
  if (/^file:/i.test(path)) return path;
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** Makes a local path loadable; page addresses stay as they are. */
export function formatUnCode(url: string): string {
  if (url.startsWith('http') || classifyAddress(url) === 'page') return url;
  return Array.from(url.replaceAll('\\', '/'), character =>
    /[/:\uFF00-\uFFFF]/.test(character) ? character : encodeURIComponent(character),
  ).join('');
}

/** Marks an address for the test environment, or takes the mark away, as the `tips` setting says. */
export function _isTips_(url: string, encodesFully = false): string {
  if (!url || typeof url !== 'string') throw new Error('Invalid URL parameter');
  // A review command is passed on exactly as it came.
  if (url.includes(BEFORE_REVIEW_KEY)) return url;
  try {
    return rebuildQuery(
      url,
      pairs => setTestMark(pairs, Boolean(studentAppConfig._get('tips'))),
      encodesFully,
    );
  } catch {
    return url;
  }
}

type Pair = [key: string, value: string | null];

function setTestMark(pairs: Pair[], isTestEnvironment: boolean): Pair[] {
  if (!isTestEnvironment) return pairs.filter(([key]) => key !== TIPS);
  if (!pairs.some(([key]) => key === TIPS)) return [...pairs, [TIPS, '1']];
  return pairs.map(([key, value]) => [key, key === TIPS ? '1' : value]);
}

function rebuildQuery(url: string, changePairs: (pairs: Pair[]) => Pair[], encodesFully: boolean): string {
  const [, path = '', query = '', fragment = ''] = /^([^?#]*)(?:\?([^#]*))?(#.*)?$/s.exec(url) ?? [];
  const encodeText = encodesFully ? encodeURIComponent : encodeMinimally;
  const newQuery = changePairs(readPairs(query))
    .map(([key, value]) => (value === null ? encodeText(key) : `${encodeText(key)}=${encodeText(value)}`))
    .join('&');
  return path + (newQuery && `?${newQuery}`) + fragment;
}

function readPairs(query: string): Pair[] {
  return query
    .split('&')
    .filter(Boolean)
    .map(part => {
      const separator = part.indexOf('=');
      return separator < 0
        ? [decode(part), null]
        : [decode(part.slice(0, separator)), decode(part.slice(separator + 1))];
    });
}

function decode(text: string): string {
  return decodeURIComponent(text.replaceAll('+', ' '));
}

/** Leaves the value readable but for the characters that would cut it or change it when it is read again. */
function encodeMinimally(text: string): string {
  return text.replace(/[%&#+]/g, encodeURIComponent);
}
