/** What the client remembers of downloaded lessons, for each student. */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { exists } from '../../base/files/file-system';
import { isPlainName } from '../../base/files/plain-names';
import { removeFolder } from '../../base/files/whole-folders';
import { OfflineLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { rename } from '../../shell/tools/held-files';
import {
  ILectureDownloadListStatus,
  LectureDownloadType,
  type LessonInfo,
  LocalDataKey,
  type OfflineLectureRecord,
  type OfflineLectureRequest,
} from '../../vocabulary';
import { offlinePaths } from './offline-paths';

type Lessons = Record<string, OfflineLectureRecord>;
type PartialLesson = Partial<OfflineLectureRecord> & Pick<OfflineLectureRecord, 'id' | 'extInfo'>;
type LessonChanges = Partial<Omit<OfflineLectureRecord, 'id' | 'extInfo'>> & {
  extInfo?: Partial<LessonInfo>;
};

const { ING, PENDING, STOP, FINISH, USERPAUSE } = ILectureDownloadListStatus;

const readAllLessons = () =>
  (localData.get(LocalDataKey.OFFLINE_CACHE_DATA) ?? {}) as Record<string, Lessons>;
export const readLessons = (uid: unknown): Lessons => {
  const allLessons = readAllLessons();
  return Object.hasOwn(allLessons, String(uid)) ? allLessons[String(uid)]! : {};
};
const writeLessons = (uid: unknown, lessons: Lessons) =>
  localData.set(LocalDataKey.OFFLINE_CACHE_DATA, { ...readAllLessons(), [String(uid)]: lessons });

/** The folder of a lesson; empty when student and lesson don't make a plain name. */
export function makeVideoPathByData(uid: unknown, id: unknown): string {
  const name = `${uid}_${id}`;
  return isPlainName(name) ? join(offlinePaths.getOfflineVideoPath(), name) : '';
}

/** Whether this is the path of a downloaded lesson's playlist. */
export const isLessonPlaylist = (path: string): boolean =>
  Object.values(readAllLessons()).some(lessons =>
    Object.values(lessons).some(lesson => lesson.path === path),
  );

/**
 * The store's key of one lesson. A lesson that is being downloaded changes every two seconds, and the store sends each
 * changed value to all pages: with the lessons of a school year in one value, that would be megabytes. Undefined if an id
 * has a dot, because dots separate the parts of a key.
 */
function keyOf({ id, extInfo }: Pick<PartialLesson, 'id' | 'extInfo'>): string | undefined {
  const names = [String(extInfo.uid), String(id)];
  if (names.some(name => name.includes('.'))) return undefined;
  return [LocalDataKey.OFFLINE_CACHE_DATA, ...names].join('.');
}

function readLesson(lesson: Pick<PartialLesson, 'id' | 'extInfo'>): OfflineLectureRecord | undefined {
  const key = keyOf(lesson);
  if (key) return localData.get(key) as OfflineLectureRecord | undefined;
  const lessons = readLessons(lesson.extInfo.uid);
  return Object.hasOwn(lessons, lesson.id) ? lessons[lesson.id] : undefined;
}

/** Stores a requested lesson. Keeps what is stored of it already, except for its status. */
export function addLesson(request: OfflineLectureRequest, status: ILectureDownloadListStatus): void {
  const record = readLesson(request);
  const extInfo = { ...request.extInfo, ...record?.extInfo };
  cacheOfflineData2LocalData({ current: 0, total: 0, ...request, ...record, extInfo, status });
}

/** Stores changes of a lesson, unless it was deleted meanwhile: then they would bring it back. */
export function updateLesson(lesson: OfflineLectureRequest, changes: LessonChanges): void {
  const record = readLesson(lesson);
  if (!record) return;
  const extInfo = { ...record.extInfo, ...changes.extInfo };
  cacheOfflineData2LocalData({ ...changes, id: lesson.id, extInfo });
}

/** Stores how far the student has watched a lesson. Throws if there is no such lesson. */
export function storePlayProgress(uid: string, id: string, playProgress: number): void {
  const lessons = readLessons(uid);
  const lesson = Object.hasOwn(lessons, id) && lessons[id];
  if (!lesson) throw new Error(`there is no downloaded lesson ${id}`);
  writeLessons(uid, { ...lessons, [id]: { ...lesson, playProgress } });
}

/** Merges the record into the lesson's stored one. `extInfo` is replaced as a whole. */
export function cacheOfflineData2LocalData(record: PartialLesson): void {
  if (record.type === LectureDownloadType.NORMAL) return;
  try {
    const { uid } = record.extInfo;
    const mergedRecord = { ...readLesson(record), ...record } as OfflineLectureRecord;
    const key = keyOf(record);
    if (key) localData.set(key, mergedRecord);
    else writeLessons(uid, { ...readLessons(uid), [record.id]: mergedRecord });
  } catch (error) {
    OfflineLog.error('cacheOfflineData2LocalData error', error);
  }
}

/**
 * Compares a student's stored lessons with the disk. Lessons that the last run was downloading, or had in its queue,
 * are marked as stopped. Lessons whose files are gone are removed from the store.
 */
export async function scanLocalOffLineFile(uid: unknown): Promise<true> {
  const deletedLessons = await findDeletedLessons(uid);
  const lessons = readLessons(uid);
  const isInterrupted = ({ status }: OfflineLectureRecord) => status === ING || status === PENDING;
  if (deletedLessons.length === 0 && !Object.values(lessons).some(isInterrupted)) {
    OfflineLog.info('离线课程下载模块V2，前置检测完成');
    return true;
  }
  if (deletedLessons.length > 0)
    OfflineLog.info(
      '离线课程下载模块V2：数据表明下载完成，但本地文件不存在: ',
      deletedLessons.map(summaryOf),
    );
  const deletedIds = new Set(deletedLessons.map(({ id }) => String(id)));
  const remainingLessons = Object.entries(lessons)
    .filter(([id]) => !deletedIds.has(id))
    .map(([id, lesson]) => [id, isInterrupted(lesson) ? { ...lesson, status: STOP } : lesson]);
  writeLessons(uid, Object.fromEntries(remainingLessons));
  OfflineLog.info('离线课程下载模块V2： 更新本地数据');
  return true;
}

/**
 * The student's finished and paused lessons whose files were deleted. When a video folder is missing too, its drive was
 * pulled out, and may come back.
 */
async function findDeletedLessons(uid: unknown): Promise<OfflineLectureRecord[]> {
  const deletedLessons: OfflineLectureRecord[] = [];
  // A network drive that is away may take half a minute for each answer. So it is asked for one lesson only.
  const missingFolders = new Set<string>();
  for (const lesson of Object.values(readLessons(uid))) {
    const { id, status, path } = lesson;
    // A paused lesson without a path was still waiting in the queue, so it has no files yet.
    if (status !== FINISH && !(status === USERPAUSE && path)) continue;
    const folder = path ? dirname(path) : makeVideoPathByData(uid, id);
    const videoFolder = dirname(folder);
    // A finished lesson must have its playlist, which is written last, and a paused one its folder.
    const requiredPath = status === FINISH && path ? path : folder;
    if (missingFolders.has(videoFolder) || (await exists(requiredPath))) continue;
    if (!(await exists(videoFolder))) missingFolders.add(videoFolder);
    // The first look at the file may have failed because the drive was still waking up.
    else if (!(await exists(requiredPath))) deletedLessons.push(lesson);
  }
  return deletedLessons;
}

const summaryOf = ({ id, path, status, current, total, extInfo }: OfflineLectureRecord) => ({
  id,
  path,
  status,
  current,
  total,
  courseId: extInfo?.courseId,
  lessonId: extInfo?.lessonId,
});

/** Bytes of all files below the folder; 0 when it isn't one. */
export async function measureFolder(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true }).catch(() => []);
  let size = 0;
  for (const entry of entries) {
    const stats = await stat(join(folder, entry)).catch(() => undefined);
    if (stats?.isFile()) size += stats.size;
  }
  return size;
}

/**
 * The folder where the lesson is. It may be in an earlier video folder, if the student has chosen another one since.
 */
async function findLessonFolder(uid: unknown, id: unknown): Promise<string> {
  const folder = makeVideoPathByData(uid, id);
  const formerFolder = dirname(readLessons(uid)[String(id)]?.path ?? '');
  const relativePath = join(sep, basename(dirname(folder)), basename(folder));
  return folder && formerFolder.endsWith(relativePath) && (await exists(formerFolder))
    ? formerFolder
    : folder;
}

/**
 * Moves a half-downloaded lesson into the video folder that the student has chosen since. If that is on another drive,
 * the lesson can't move. Then the answer is its former folder, which can be deleted when the lesson is complete.
 */
export async function moveToChosenFolder(lesson: OfflineLectureRequest): Promise<string | undefined> {
  const { uid } = lesson.extInfo;
  const [formerFolder, folder] = [
    await findLessonFolder(uid, lesson.id),
    makeVideoPathByData(uid, lesson.id),
  ];
  if (formerFolder === folder) return undefined;
  try {
    await mkdir(dirname(folder), { recursive: true });
    await rename(formerFolder, folder);
    updateLesson(lesson, { path: join(folder, basename(readLesson(lesson)?.path ?? '')) });
    return undefined;
  } catch {
    return formerFolder;
  }
}

/** Deletes lessons, and returns the ids of those that are gone. */
export async function removeOffLineLectureFiles(uid: string, ids: unknown[]): Promise<unknown[]> {
  OfflineLog.info('removeOffLineLectureFiles ', uid, ids);
  if (Object.keys(readLessons(uid)).length === 0) return [];
  const removedIds: unknown[] = [];
  for (const id of ids) {
    const folder = await findLessonFolder(uid, id);
    if (!folder) continue;
    OfflineLog.info('removeOffLineLectureFiles pathStr', folder);
    try {
      // Half of it may have been left behind on another drive.
      for (const path of new Set([folder, makeVideoPathByData(uid, id)])) await removeFolder(path);
      removedIds.push(id);
    } catch (error) {
      OfflineLog.error('delete offline files failed', folder, error);
    }
  }
  const removedKeys = new Set(removedIds.map(String));
  const remainingLessons = Object.entries(readLessons(uid)).filter(([id]) => !removedKeys.has(id));
  writeLessons(uid, Object.fromEntries(remainingLessons));
  return removedIds;
}
