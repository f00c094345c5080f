/** What the client remembers of downloaded lessons, for each student. */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { existenceKind } from '../../base/files/file-system';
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
type Change = Partial<OfflineLectureRecord> & Pick<OfflineLectureRecord, 'id' | 'extInfo'>;
type News = Partial<Omit<OfflineLectureRecord, 'id' | 'extInfo'>> & { extInfo?: Partial<LessonInfo> };

const { ING, PENDING, STOP, FINISH, USERPAUSE } = ILectureDownloadListStatus;

const readAll = () => (localData.get(LocalDataKey.OFFLINE_CACHE_DATA) ?? {}) as Record<string, Lessons>;
const readLessons = (uid: unknown): Lessons => {
  const all = readAll();
  return Object.hasOwn(all, String(uid)) ? all[String(uid)]! : {};
};
const writeLessons = (uid: unknown, lessons: Lessons) =>
  localData.set(LocalDataKey.OFFLINE_CACHE_DATA, { ...readAll(), [String(uid)]: lessons });

/** The folder of a lesson; empty when student and lesson don't make a plain name. */
export function makeVideoPathByData(uid: unknown, id: unknown): string {
  const name = `${uid}_${id}`;
  return isPlainName(name) ? join(offlinePaths.getOfflineVideoPath(), name) : '';
}

/** Only names of exactly two parts are lessons. */
export function parseVideoPath(name: string): { uid?: string; id?: string } {
  const [uid, id, ...more] = name.split('_');
  return uid && id && more.length === 0 ? { uid, id } : {};
}

/** Whether a student's lesson has its film there. */
export const isFilm = (path: string): boolean =>
  Object.values(readAll()).some(lessons => Object.values(lessons).some(lesson => lesson.path === path));

export const getOfflineDataFromLocalData = (uid: unknown): Lessons => readLessons(uid);

function known({ id, extInfo }: Pick<Change, 'id' | 'extInfo'>): OfflineLectureRecord | undefined {
  const lessons = readLessons(extInfo.uid);
  return Object.hasOwn(lessons, id) ? lessons[id] : undefined;
}

/** A lesson is asked for. What is known of it counts, but for its state. */
export function addLesson(request: OfflineLectureRequest, status: ILectureDownloadListStatus): void {
  const before = known(request);
  const extInfo = { ...request.extInfo, ...before?.extInfo };
  cacheOfflineData2LocalData({ current: 0, total: 0, ...request, ...before, extInfo, status });
}

/** News of a lesson that is kept: one that was deleted meanwhile would be back. */
export function noteLesson(lesson: OfflineLectureRequest, news: News): void {
  const before = known(lesson);
  if (!before) return;
  const extInfo = { ...before.extInfo, ...news.extInfo };
  cacheOfflineData2LocalData({ ...news, id: lesson.id, extInfo });
}

/** Lays the record over what is known of the lesson. `extInfo` is replaced whole. */
export function cacheOfflineData2LocalData(record: Change): void {
  if (record.type === LectureDownloadType.NORMAL) return;
  try {
    const { uid } = record.extInfo;
    const merged = { ...known(record), ...record } as OfflineLectureRecord;
    writeLessons(uid, { ...readLessons(uid), [record.id]: merged });
  } catch (error) {
    OfflineLog.error('cacheOfflineData2LocalData error', error);
  }
}

/**
 * Lessons that the last run was fetching, or was about to, are not on their way any more; those whose files are gone are
 * forgotten.
 */
export async function scanLocalOffLineFile(uid: unknown): Promise<true> {
  const onDisk = await lessonsOnDisk(String(uid));
  const lessons = readLessons(uid);
  const isStale = ({ id, status, path }: OfflineLectureRecord) => {
    if (status !== FINISH && status !== USERPAUSE) return false;
    // A finished lesson has its playlist, which comes last, and a paused one its folder, wherever the student wanted them.
    if (path) return isGone(status === FINISH ? path : dirname(path), path);
    // A paused one may have waited for its turn still.
    return status === FINISH && onDisk?.has(String(id)) === false;
  };
  const stale = Object.values(lessons).filter(isStale);
  const isBroken = ({ status }: OfflineLectureRecord) => status === ING || status === PENDING;
  if (stale.length === 0 && !Object.values(lessons).some(isBroken)) {
    OfflineLog.info('离线课程下载模块V2，前置检测完成');
    return true;
  }
  if (stale.length > 0)
    OfflineLog.info('离线课程下载模块V2：数据表明下载完成，但本地文件不存在: ', stale.map(summary));
  const kept = Object.entries(lessons)
    .filter(([, lesson]) => !isStale(lesson))
    .map(([id, lesson]) => [id, isBroken(lesson) ? { ...lesson, status: STOP } : lesson]);
  writeLessons(uid, Object.fromEntries(kept));
  OfflineLog.info('离线课程下载模块V2： 更新本地数据');
  return true;
}

/** A drive that is pulled out comes back: only what is missing from a folder that is there has been deleted. */
const isGone = (part: string, playlist: string) =>
  !existenceKind(part) && existenceKind(dirname(dirname(playlist))) === 'dir';

const summary = ({ id, path, status, current, total, extInfo }: OfflineLectureRecord) => ({
  id,
  path,
  status,
  current,
  total,
  courseId: extInfo?.courseId,
  lessonId: extInfo?.lessonId,
});

/** Ids of the student's lessons with something in their folders; nothing while their drive is pulled out. */
async function lessonsOnDisk(wanted: string): Promise<Set<string> | undefined> {
  const root = offlinePaths.getOfflineVideoPath();
  const names = await readdir(root).catch(() => undefined);
  if (!names) return undefined;
  const found = new Set<string>();
  for (const name of names) {
    const { uid, id } = parseVideoPath(name);
    if (uid === wanted && id && (await folderSize(join(root, name))) > 0) found.add(id);
  }
  return found;
}

/** Bytes of all files below the folder; 0 when it isn't one. */
export async function folderSize(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true }).catch(() => []);
  let size = 0;
  for (const entry of entries) {
    const facts = await stat(join(folder, entry)).catch(() => undefined);
    if (facts?.isFile()) size += facts.size;
  }
  return size;
}

/** Where the lesson is: in a video folder still, but in an earlier one if the student has chosen another since. */
function folderOf(uid: unknown, id: unknown): string {
  const folder = makeVideoPathByData(uid, id);
  const former = dirname(readLessons(uid)[String(id)]?.path ?? '');
  const place = join(sep, basename(dirname(folder)), basename(folder));
  return folder && former.endsWith(place) && existenceKind(former) === 'dir' ? former : folder;
}

/**
 * Half a lesson goes along when the student has chosen another folder since. To another drive it doesn't: the answer is
 * the folder that is left behind then, of no use once the lesson is whole.
 */
export async function bringAlong(lesson: OfflineLectureRequest): Promise<string | undefined> {
  const { uid } = lesson.extInfo;
  const [former, folder] = [folderOf(uid, lesson.id), makeVideoPathByData(uid, lesson.id)];
  if (former === folder) return undefined;
  try {
    await mkdir(dirname(folder), { recursive: true });
    await rename(former, folder);
    noteLesson(lesson, { path: join(folder, basename(known(lesson)?.path ?? '')) });
    return undefined;
  } catch {
    return former;
  }
}

/** Answers the ids of the lessons that are gone now. */
export async function removeOffLineLectureFiles(uid: string, ids: unknown[]): Promise<unknown[]> {
  OfflineLog.info('removeOffLineLectureFiles ', uid, ids);
  if (Object.keys(readLessons(uid)).length === 0) return [];
  const removed: unknown[] = [];
  for (const id of ids) {
    const folder = folderOf(uid, id);
    if (!folder) continue;
    OfflineLog.info('removeOffLineLectureFiles pathStr', folder);
    try {
      // Half of it may have been left behind on another drive.
      for (const place of new Set([folder, makeVideoPathByData(uid, id)])) await removeFolder(place);
      removed.push(id);
    } catch (error) {
      OfflineLog.error('delete offline files failed', folder, error);
    }
  }
  const gone = new Set(removed.map(String));
  const kept = Object.entries(readLessons(uid)).filter(([id]) => !gone.has(id));
  writeLessons(uid, Object.fromEntries(kept));
  return removed;
}
