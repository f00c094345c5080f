/** The packages that a lesson needs beside its film: how its room is laid out, and its theme. */

import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileKind } from '../../base/files/file-system';
import { isPlainName } from '../../base/files/plain-names';
import { flushFolder } from '../../base/files/whole-folders';
import { inBackground } from '../../base/log/background';
import { OfflineLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { APP_USER_LOCAL_TEMP_PATH } from '../../config';
import { Downloader } from '../../downloads/downloader';
import { unpackPackage, withPackageLock } from '../../downloads/package-store';
import { rm } from '../../shell/tools/held-files';
import { within } from '../../shell/tools/time-limit';
import { type SidePackage, sourceNameNoMap, sourceTypeConfig } from '../../vocabulary';
import { parseJson } from '../../vocabulary/parse-json';

const { UI_CONFIG, THEME_ROOM } = sourceNameNoMap;
/** The lesson goes on without a package that takes longer. */
const LIMITS_MS = { [UI_CONFIG]: 20_000, [THEME_ROOM]: 15_000 };

interface Place {
  url: string;
  zipPath: string;
  folder: string;
  digest: string;
}

/** The parsed `pc.json`; an empty record when it can't be read, null when the package can't be had. */
export const justDownloadUIConfig = (side: Partial<SidePackage>): Promise<object | null> =>
  withFallback(fetchUIConfig(side), LIMITS_MS[UI_CONFIG], null);

async function fetchUIConfig(side: Partial<SidePackage>): Promise<object> {
  const place = placeOf(side, UI_CONFIG);
  const readConfig = () => readJsonRecord(join(place.folder, 'pc.json'));
  const cachedConfig = await readConfig();
  if (cachedConfig) return cachedConfig;
  await unpackOrDownload(place);
  return (await readConfig()) ?? {};
}

/** The folder of the unpacked theme; empty when it can't be had. */
export const justDownloadUITheme = (side: Partial<SidePackage>): Promise<{ path: string }> =>
  withFallback(fetchTheme(side), LIMITS_MS[THEME_ROOM], { path: '' });

async function fetchTheme(side: Partial<SidePackage>): Promise<{ path: string }> {
  const place = placeOf(side, THEME_ROOM);
  if (fileKind(place.folder) !== 'dir') await unpackOrDownload(place);
  return { path: place.folder };
}

function placeOf({ sourceType, digest, url, cdnUrlList }: Partial<SidePackage>, kind: number): Place {
  const typeName = sourceTypeConfig[String(sourceType)];
  if (!typeName || !isPlainName(digest)) throw new Error('the package names no place of its own');
  const address = cdnUrlList?.[0]?.url ?? url;
  if (!address) throw new Error('the package has no address');
  return {
    url: address,
    digest,
    zipPath: join(APP_USER_LOCAL_TEMP_PATH, 'download', String(kind), `${digest}.zip`),
    folder: join(APP_USER_LOCAL_TEMP_PATH, 'lecture', typeName, `${kind}_${digest}`),
  };
}

/**
 * Unpacks the zip that is in the cache or, if there is no good one, downloads it. A zip that can't be unpacked is
 * deleted. The digest only names the package and isn't compared: a lesson without its layout is hard to watch.
 */
async function unpackOrDownload({ url, zipPath, folder, digest }: Place): Promise<void> {
  await withPackageLock(zipPath, async () => {
    const targetFolder = join(zipPath, '..');
    await mkdir(targetFolder, { recursive: true });
    if (fileKind(zipPath) === 'file' && (await tryUnpack(zipPath, folder))) return;
    await new Downloader(url, targetFolder, {
      fileName: `${digest}.zip`,
      override: true,
      timeout: 15_000,
    }).start();
    if (!(await tryUnpack(zipPath, folder))) throw new Error('the package is damaged');
  });
}

async function tryUnpack(zipPath: string, folder: string): Promise<boolean> {
  try {
    await unpackPackage(zipPath, folder);
    // Unlike the packages of a class, a theme isn't unpacked again. So a power cut must not leave its files empty. Not awaited:
    // a slow disk needs 50 ms for each file, and the lesson would go on without its theme.
    inBackground('flush of a side package', flushFolder(folder));
    return true;
  } catch (error) {
    OfflineLog.error('unzip failed', messageOf(error));
    await rm(zipPath, { force: true });
    return false;
  }
}

async function readJsonRecord(path: string): Promise<object | undefined> {
  const value = parseJson<unknown>(await readFile(path, 'utf8').catch(() => ''), undefined);
  return typeof value === 'object' && value !== null ? value : undefined;
}

/** Waits for a package until the limit. One that arrives later is in the cache the next time. */
async function withFallback<Answer>(
  work: Promise<Answer>,
  limitMs: number,
  fallback: Answer,
): Promise<Answer> {
  try {
    const result = await within(work, limitMs);
    if (result) return result;
    throw new Error(`it has taken longer than ${limitMs} ms`);
  } catch (error) {
    OfflineLog.error('download uiconfig failed ', messageOf(error));
    return fallback;
  }
}
