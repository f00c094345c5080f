/** Turns names that come from pages and downloads into paths. None leads out of the folder that it belongs to. */
import { realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { isReservedOnWindows, MAX_PATH_LENGTH } from '../base/files/plain-names';
import { isInside } from '../shell/network/allowed-files';

/** Online courseware names downloaded files by these tokens; each stands for a folder below the user temp folder. */
export const LOCAL_RESOURCE_FOLDERS: readonly (readonly [token: string, folder: string])[] = [
  ['courseware_local_app', 'Courseware/app'],
  ['courseware_local_data', 'Courseware/data'],
  ['vrell_code_local_scratchEditor', 'Code/scratchEditor'],
  ['cocos_local_resource', 'Cocos'],
  ['cocos_local_fe_resource', 'Cocosfe/cocos-animation'],
];

/** The folder of the first listed token that an address holds, and what follows the token's last occurrence. */
export function splitAtToken(
  url: string,
  folders = LOCAL_RESOURCE_FOLDERS,
): { folder: string; rest: string } | null {
  const match = folders.find(([token]) => url.includes(token));
  if (!match) return null;
  const [token, folder] = match;
  return { folder, rest: url.slice(url.lastIndexOf(token) + token.length) };
}

/** Headers of downloaded courseware; the second name is spelled as its pages have always seen it. */
export function createCoursewareHeaders(url: string): Record<string, string> {
  const contentType = url.includes('.svg') ? 'image/svg+xml' : url.includes('.css') ? 'text/css' : '';
  return {
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Credential': 'true',
    'Access-Control-Allow-Methods': 'GET,POST,PUT,DELETE,OPTIONS',
    ...(contentType && { 'Content-Type': contentType }),
  };
}

/**
 * The existing file that `name`, the path part of an address, means below `root`. It is looked for by the name as it
 * stands and then by the decoded one, since browsers write blanks and Chinese letters encoded.
 */
export function findFile(root: string, name: string): string | null {
  for (const candidate of new Set([name, decode(name)])) {
    const filePath = pathBelow(root, candidate);
    if (filePath && isFileWithin(root, filePath)) return filePath;
  }
  return null;
}

/** Joins a name to a folder; null when the result does not lie in the folder. */
export function pathBelow(root: string, name: string, platform: path.PlatformPath = path): string | null {
  if (name.length > MAX_PATH_LENGTH || name.includes('\0')) return null;
  if (platform.sep === '\\' && name.split(/[\\/]/).some(isReservedOnWindows)) return null;
  const filePath = platform.join(platform.resolve(root), name);
  return isWithin(platform.resolve(root), filePath, platform) ? filePath : null;
}

/** Whether the file lies in the folder; the folder itself doesn't. */
export const isWithin = (folder: string, filePath: string, platform: path.PlatformPath = path): boolean =>
  isInside(folder, filePath, platform) && platform.relative(folder, filePath) !== '';

/** A link in the folder may lead out of it. */
function isFileWithin(root: string, filePath: string): boolean {
  try {
    return statSync(filePath).isFile() && isWithin(realpathSync(root), realpathSync(filePath));
  } catch {
    return false;
  }
}

function decode(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
