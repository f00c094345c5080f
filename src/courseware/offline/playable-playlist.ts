/** A downloaded lesson's playlist in a form that players take. */
import { randomInt } from 'node:crypto';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { OfflineLog } from '../../base/log/logger';
import { KeyedQueue } from '../../base/tools/keyed-queue';
import { network } from '../../shell';
import { rm } from '../../shell/tools/held-files';
import { offlinePaths } from './offline-paths';
import {
  decodeM3u8,
  getTsList,
  isSegment,
  playlistNameOfPath,
  replaceTSList,
  segmentNameOf,
} from './playlists';

const PLAYED_FILE_NAME = 'qeloffline.m3u8';
/** Without letters and digits that look alike. */
const LETTERS = 'ABCDEFGHJKMNPQRSTWXYZabcdefhijkmnprstwxyz123456789';

export const randomString = (): string =>
  Array.from({ length: 4 }, () => LETTERS[randomInt(LETTERS.length)]).join('');

/** Writes a playlist with full paths, and returns its own path. That is empty when the lesson can't be played. */
export async function createTempM3U8File(path: string): Promise<string> {
  if (!path?.includes('.m3u8')) return '';
  try {
    const content = await readPlaylist(path);
    const folder = dirname(path);
    const toAbsolute = (line: string) => (isSegment(line) ? join(folder, line).replaceAll('\\', '/') : line);
    const playedPath = await writePlaylist(replaceTSList(content, toAbsolute));
    // The player's page reads both.
    for (const allowedFolder of [folder, dirname(playedPath)]) network.allowFiles(allowedFolder);
    OfflineLog.info('createTempM3U8File write done', playedPath);
    return playedPath;
  } catch (error) {
    OfflineLog.error(' create temp m3u8 file failed', error);
    return '';
  }
}

async function readPlaylist(path: string): Promise<string> {
  const content = decodeM3u8({ content: await readFile(path, 'utf8'), filename: playlistNameOfPath(path) });
  if (!content) throw new Error('the playlist is empty');
  return content;
}

const checkQueue = new KeyedQueue();

/**
 * Whether a lesson still has all its files. They may have been deleted, or be on a drive that was pulled out. Checks one
 * lesson after the other: on a silent network drive, each check blocks one of the four threads that Node has for files.
 */
export const isLessonComplete = (path = ''): Promise<boolean> =>
  checkQueue.run('lessons', async () => {
    try {
      const segmentNames = getTsList(await readPlaylist(path)).map(segmentNameOf);
      const fileNames = new Set(await readdir(dirname(path)));
      return segmentNames.length > 0 && segmentNames.every(name => fileNames.has(name));
    } catch {
      return false;
    }
  });

/** Writes the playlist. If a player still has the last one locked, the new one gets another name. */
async function writePlaylist(text: string): Promise<string> {
  const folder = offlinePaths.getOfflinePlayM3U8FilePath();
  await mkdir(folder, { recursive: true });
  const filePath = join(folder, PLAYED_FILE_NAME);
  try {
    await writeFile(filePath, text);
    return filePath;
  } catch {
    const otherPath = join(folder, randomString());
    OfflineLog.info('createTempM3U8File write error, write a new file', otherPath);
    await writeFile(otherPath, text);
    await rm(filePath, { force: true }).catch(error =>
      OfflineLog.error('createTempM3U8File fs.rmSync error', error),
    );
    return otherPath;
  }
}
