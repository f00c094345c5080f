/** Where downloaded lessons lie. Asked anew each time, since the student may choose another folder. */
import { join } from 'node:path';
import { userSettingManager } from '../../base/files/user-settings';
import { APP_USER_LOCAL_OFFLINE_PATH, APP_USER_LOCAL_SANLIVE_OFFLINE_PATH } from '../../config';
import { FILE_DIR } from '../../vocabulary';

/** Megabytes that must be free before a lesson is fetched. */
export const DISK_MIN_SIZE = 500;
export const OLD_OFFLINE_DATA_PATH = APP_USER_LOCAL_SANLIVE_OFFLINE_PATH;

const below = (name: string) => () => join(offlinePaths.getOfflineDataPath(), name);

export const offlinePaths = {
  getOfflineDataPath(): string {
    try {
      return userSettingManager.getSetting(FILE_DIR.cacheVideo) || APP_USER_LOCAL_OFFLINE_PATH;
    } catch (error) {
      console.warn('Failed to get cache video path from userSettingManager, using default:', error);
      return APP_USER_LOCAL_OFFLINE_PATH;
    }
  },
  getOfflineVideoPath: below('video'),
  getOfflineNotesPath: below('notes'),
  getOfflineNormalPath: below('normal'),
  /**
   * Folder of the one playlist that is being played. It belongs to this user, so that no other user of the computer can
   * put a link in the place of the file.
   */
  getOfflinePlayM3U8FilePath: () => join(APP_USER_LOCAL_OFFLINE_PATH, 'played'),
};
