/** Where downloaded lessons lie. Asked anew each time, since the student may choose another folder. */
import { isAbsolute, join } from 'node:path';
import { userSettingManager } from '../../base/files/user-settings';
import { APP_USER_LOCAL_OFFLINE_PATH, APP_USER_LOCAL_SANLIVE_OFFLINE_PATH } from '../../config';
import { FILE_DIR } from '../../vocabulary';

/** Megabytes that must be free before a lesson is fetched. */
export const DISK_MIN_SIZE = 500;
export const OLD_OFFLINE_DATA_PATH = APP_USER_LOCAL_SANLIVE_OFFLINE_PATH;

const createPathGetter = (name: string) => () => join(offlinePaths.getOfflineDataPath(), name);

export const offlinePaths = {
  getOfflineDataPath(): string {
    try {
      return userSettingManager.getSetting(FILE_DIR.cacheVideo) || APP_USER_LOCAL_OFFLINE_PATH;
    } catch (error) {
      console.warn('Failed to get cache video path from userSettingManager, using default:', error);
      return APP_USER_LOCAL_OFFLINE_PATH;
    }
  },
  getOfflineVideoPath: createPathGetter('video'),
  getOfflineNotesPath: createPathGetter('notes'),
  getOfflineNormalPath: createPathGetter('normal'),
  /**
   * Folder of the one playlist that is being played. It belongs to this user, so that no other user of the computer can
   * put a link in the place of the file.
   */
  getOfflinePlayM3U8FilePath: () => join(APP_USER_LOCAL_OFFLINE_PATH, 'played'),

  getAllPaths: () => ({
    videoPath: offlinePaths.getOfflineVideoPath(),
    notesPath: offlinePaths.getOfflineNotesPath(),
    normalPath: offlinePaths.getOfflineNormalPath(),
    dataPath: offlinePaths.getOfflineDataPath(),
    playM3U8Path: offlinePaths.getOfflinePlayM3U8FilePath(),
    oldDataPath: OLD_OFFLINE_DATA_PATH,
  }),
  /** Whether the folder's path is absolute. A relative one would lead to the client's own folder. */
  isPathValid(kind: 'video' | 'notes' | 'normal' | 'data'): boolean {
    const pathGetters = {
      video: offlinePaths.getOfflineVideoPath,
      notes: offlinePaths.getOfflineNotesPath,
      normal: offlinePaths.getOfflineNormalPath,
      data: offlinePaths.getOfflineDataPath,
    };
    return Object.hasOwn(pathGetters, kind) && isAbsolute(pathGetters[kind]());
  },
  /** Only prints a line, because no path is cached. */
  resetPathCache: () => console.info('OfflinePathManager: Path cache reset requested'),
};
