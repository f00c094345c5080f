/** Lessons that an older client has downloaded move to where this one keeps them. */

import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileKind, movePath } from '../../base/files/file-system';
import { OfflineLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { rm } from '../../shell/tools/held-files';
import {
  ILectureDownloadListStatus,
  LectureDownloadType,
  type LessonInfo,
  LocalDataKey,
  type OfflineLectureRecord,
} from '../../vocabulary';
import { parseJson } from '../../vocabulary/parse-json';
import { cacheOfflineData2LocalData, makeVideoPathByData } from './lesson-store';
import { OLD_OFFLINE_DATA_PATH } from './offline-paths';

const DESCRIPTION_FILE = 'prop';
const isPlaylist = (name: string) => name.includes('.m3u8');
const isFilm = (name: string) => isPlaylist(name) || name.includes('.ts');

/** Whether the lessons of the older client have moved. */
const isOfflineTransferDone = (): boolean =>
  Boolean(Number(localData.get(LocalDataKey.OFFLINE_TRANSFER_DONE)) || 0);

const setOfflineTransferDone = (isDone: boolean): void =>
  localData.set(LocalDataKey.OFFLINE_TRANSFER_DONE, Number(isDone));

/**
 * Moves the lessons of an older client, once. The flag is set when all have moved, so a client that is killed meanwhile
 * continues at its next start.
 */
export async function takeOverOldLessons(): Promise<void> {
  if (isOfflineTransferDone()) return;
  OfflineLog.info('迁移旧数据');
  try {
    await compatibleSanLiveFiles();
    setOfflineTransferDone(true);
  } catch (error) {
    setOfflineTransferDone(false);
    OfflineLog.error('迁移旧数据失败', messageOf(error));
  }
}

/** Moves all lessons that can be read. Fails if one of them could not be moved, so that the next start tries again. */
export async function compatibleSanLiveFiles(root = OLD_OFFLINE_DATA_PATH): Promise<void> {
  if (fileKind(root) !== 'dir') return;
  const names = (await readdir(root)).sort((a, b) => a.localeCompare(b));
  if (names.length === 0) OfflineLog.info('迁移数据：无数据需要迁移 ');
  const unmovedNames: string[] = [];
  for (const name of names) {
    const lesson = await readLesson(root, name);
    if (lesson && !(await moveLesson(join(root, name), lesson))) unmovedNames.push(name);
  }
  if (unmovedNames.length > 0) throw new Error(`lessons that did not move: ${unmovedNames}`);
}

interface OldLesson {
  record: OfflineLectureRecord;
  fileNames: string[];
}

async function readLesson(root: string, id: string): Promise<OldLesson | undefined> {
  const folder = join(root, id);
  const fileNames = (await readdir(folder).catch(() => [])).sort((a, b) => a.localeCompare(b));
  if (!fileNames.includes(DESCRIPTION_FILE) || !fileNames.some(isPlaylist)) return undefined;
  const description = await readFile(join(folder, DESCRIPTION_FILE), 'utf8').catch(error => {
    OfflineLog.error('compatible_ getPathJson ', messageOf(error));
    return '';
  });
  const extInfo = parametersOf(description);
  if (!extInfo?.uid || !extInfo.lessonId) return undefined;
  const [current, total] = [numberOf(description, 'current='), numberOf(description, 'total=')];
  const { FINISH, STOP } = ILectureDownloadListStatus;
  const record = {
    id,
    type: LectureDownloadType.SANLIVE,
    url: String(extInfo.url ?? ''),
    extInfo,
    current,
    total,
    status: current === total ? FINISH : STOP,
    _convert: true,
  };
  return { record, fileNames: fileNames.filter(isFilm) };
}

/**
 * Moves a lesson file by file, because there may be no room for a copy. Its old playlist stays until the store has the
 * lesson's new place: by the playlist, a client that was killed meanwhile finds the lesson and goes on.
 */
async function moveLesson(from: string, { record, fileNames }: OldLesson): Promise<boolean> {
  const to = makeVideoPathByData(record.extInfo.uid, record.id);
  // The ids make no valid folder name, and never will.
  if (!to) return true;
  try {
    await mkdir(to, { recursive: true });
    for (const name of fileNames) {
      // Flushed to the disk, because the original is deleted next: after a power cut, both could be lost.
      if (isPlaylist(name)) await writeWhole(join(to, name), await readFile(join(from, name)));
      else await movePath(join(from, name), join(to, name));
    }
    const path = join(to, fileNames.find(isPlaylist)!);
    cacheOfflineData2LocalData({ ...record, path });
    await localData.save();
    await rm(from, { recursive: true, force: true });
    OfflineLog.info('迁移数据完成 ', path);
    return true;
  } catch (error) {
    OfflineLog.error('move file  failed', from, to, messageOf(error));
    return false;
  }
}

/** What stands between the first and the second "=" of the line. */
function fieldOf(description: string, key: string): string | undefined {
  const line = description.split('\r\n').find(text => text.includes(key));
  return line?.split('=')[1];
}

const numberOf = (description: string, key: string) => Number(fieldOf(description, key) ?? 0);

function parametersOf(description: string): LessonInfo | undefined {
  const text = fieldOf(description, 'AllParams=');
  if (!text) {
    OfflineLog.error('compatible_ getPathJson ', 'no parameters');
    return undefined;
  }
  return parseJson(Buffer.from(text, 'base64').toString('utf8'), undefined, error =>
    OfflineLog.error('compatible_ decodeAllParams failed: ', messageOf(error)),
  );
}
