/** Small operations that pages call by name over one channel. */
import { commonData } from '../../../base/class-data/common-data';
import { fileUtils } from '../../../base/files/file-utils';
import { IPCManagerLog } from '../../../base/log/logger';
import { localData } from '../../../base/store/local-data';
import { isWindows } from '../../../base/tools/environment';
import { failureText } from '../../../base/tools/failures';
import { APP_USER_LOCAL_TEMP_PATH } from '../../../config';
import { doubleCloudCore } from '../../../network';
import { LocalDataKey } from '../../../vocabulary';
import { neighbours } from '../neighbours';

/** The theme of the room itself. */
const ROOM_THEME = 11;

interface ThemeRequest {
  fileName: string;
  sourceType?: number;
  primaryKey: number | string;
}
interface Progress {
  uid: string;
  id: string;
  playProgress: unknown;
}

const methods = {
  decryptAI: (folder: string) => neighbours.courseware.decryptoAISource(folder),
  getDecodeM3U8Path: ({ path }: { path: string }) => neighbours.courseware.createTempM3U8File(path),
  getLocalFEResource: () => neighbours.courseware.getLocalFEResource(),
  getNowRuntimeContainer: ({ id = commonData.getLiveRoomId() }: { id?: number | string } = {}) =>
    neighbours.courseware.getNowRuntimeContainerConf(id),

  getOfflineThemeFile: ({ fileName, path }: { fileName: string; path: string }) =>
    neighbours.themes._getOfflineThemeFile(fileName, path),
  getThemePathById: ({ sourceType = ROOM_THEME, primaryKey }: ThemeRequest) =>
    neighbours.themes._getThemePath(sourceType, primaryKey),
  getThemeFileById: ({ fileName, sourceType = ROOM_THEME, primaryKey }: ThemeRequest) =>
    neighbours.themes._getThemeFileById(fileName, sourceType, primaryKey),
  getThemeConfig: ({ sourceType, primaryKey }: { sourceType: number[]; primaryKey: number | string }) =>
    Array.isArray(sourceType) ? neighbours.themes._getThemeConfig(sourceType, primaryKey) : null,

  getMatchHost: ({ url }: { url: string }) => doubleCloudCore._matchHost(url) ?? {},
  saveOfflinePlayProgress: saveProgress,
  getDiskSize,
  /** Pages free space elsewhere and ask here how much there is. */
  clearLectureCache: getDiskSize,
  clearDiskCache: async () => {
    await neighbours.courseware.removeSourceCache();
    return true;
  },
};

type MethodName = keyof typeof methods;

/** With these values they fail; all others answer null instead. */
const FAILURES: Record<string, unknown> = { getDiskSize: 0, clearLectureCache: 0, clearDiskCache: false };

/** Null also for a method that doesn't exist. */
export async function runMethod(method: string, options: unknown): Promise<unknown> {
  try {
    if (!Object.hasOwn(methods, method)) throw new Error(`method [${method}] not found!`);
    return await methods[method as MethodName](options as never);
  } catch (error) {
    IPCManagerLog.info(`executeMethod error: method=${method}`, failureText(error));
    return Object.hasOwn(FAILURES, method) ? Promise.reject(FAILURES[method]) : null;
  }
}

/** Read and written in one step: several pages may save at once. */
function saveProgress({ uid, id, playProgress }: Progress): null {
  const lessons = localData.get(LocalDataKey.OFFLINE_CACHE_DATA) as Record<string, Record<string, object>>;
  const lesson = lessons?.[uid]?.[id];
  if (!lesson) throw new Error(`there is no downloaded lesson ${id}`);
  Object.assign(lesson, { playProgress });
  localData.set(LocalDataKey.OFFLINE_CACHE_DATA, lessons);
  return null;
}

/** Free megabytes of a drive, or of the one on which the client works. */
async function getDiskSize({ disk }: { disk?: string } = {}): Promise<number> {
  const drive = disk || APP_USER_LOCAL_TEMP_PATH.split(':\\')[0]!;
  const drives = await fileUtils.GetDiskList();
  const free = drives[isWindows ? `${drive.toUpperCase()}:\\` : 'mac']?.available ?? 0;
  IPCManagerLog.info('getDiskSize', drive, JSON.stringify(free));
  return free;
}
