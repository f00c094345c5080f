/**
 * The older way to download themes, which keeps each in the folder `Theme`/lesson/source type/digest. Pages find these
 * themes like all others. For code that is added to the client.
 */
import { readdir } from 'node:fs/promises';
import { extname, join, parse } from 'node:path';
import { numberOf } from '../base/class-data/source-types';
import { decompress } from '../base/files/archives';
import { fileKind } from '../base/files/file-system';
import { isPlainName } from '../base/files/plain-names';
import { ThemeDownloadLog } from '../base/log/logger';
import { readJSON } from '../base/store/whole-files';
import { messageOf } from '../base/tools/failures';
import { APP_USER_THEME_CACHE_PATH } from '../config';
import { download } from '../downloads/file-download';
import { rm } from '../shell/tools/held-files';
import type { ListedPackage } from '../vocabulary';
import { theme } from './lesson-themes';
import { addressesOf } from './package-places';

type LessonId = number | string;

/** The file that each theme has. */
const THEME_FILE = 'config.json';

/**
 * Downloads from all addresses of each theme, because they aren't alternatives, and unpacks each file over the one before.
 * Failures are only logged.
 */
export async function downloadTheme(resourceList: readonly ListedPackage[], id: LessonId): Promise<void> {
  for (const item of resourceList) {
    const names = [String(id), String(item.sourceType), item.digest];
    if (!names.every(isPlainName)) {
      ThemeDownloadLog.error('downloadTheme: the theme names no place of its own', item);
      continue;
    }
    const targetUnzipPath = join(APP_USER_THEME_CACHE_PATH, ...names);
    const directory = join(APP_USER_THEME_CACHE_PATH, String(id), 'temp');
    const filename = `${item.digest}.zip`;
    for (const url of addressesOf(item)) {
      try {
        // Not marked with `IGNORE_CLOUD_MATCH`: no domain rule applies to downloads, and the server would get the mark.
        await download(url, { directory, filename, override: true });
        // Some packages have a folder around the theme.
        await decompress(join(directory, filename), targetUnzipPath, {
          ignoreBase: true,
          topFile: THEME_FILE,
        });
      } catch (error) {
        ThemeDownloadLog.error(messageOf(error), url);
      }
    }
    await rm(join(directory, filename), { force: true });
    // If no address has answered, the theme may still be there from an earlier download.
    if (fileKind(targetUnzipPath) === 'dir')
      theme._cacheThemeConfig(id, { extData: { sourceType: numberOf(item.sourceType) }, targetUnzipPath });
  }
}

/** The theme's folder. */
export const getThemePathById = (id: LessonId, sourceType: number): string | undefined =>
  theme._getThemePath(sourceType, id) || undefined;

/** Like `getOfflineThemeFile`, for the folder of a lesson's theme. */
export const getThemeFileById = (name: string, id: LessonId, sourceType: number): Promise<unknown> =>
  getOfflineThemeFile(name, getThemePathById(id, sourceType));

/**
 * Looks for a file in a folder and those below, by its name without extension. Returns the content of a JSON file, and the
 * path of any other.
 */
export async function getOfflineThemeFile(name: string, folder: string | undefined): Promise<unknown> {
  // An empty path would mean the client's working directory.
  if (!folder) return undefined;
  try {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    const match = entries.find(
      entry => entry.isFile() && extname(entry.name) && parse(entry.name).name === name,
    );
    if (!match) return undefined;
    const path = join(match.parentPath, match.name);
    return extname(path).toLowerCase() === '.json' ? await readJSON(path) : path;
  } catch (error) {
    ThemeDownloadLog.error('getOfflineThemeFile', messageOf(error));
    return undefined;
  }
}
