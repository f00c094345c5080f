import { userSettingManager } from '../../base/files/user-settings';
import { FileManagerLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { isWindows } from '../../base/tools/environment';
import { BaseRegedit, VodeZoruduvSetting } from '../../base/tools/registry-settings';
import { FILE_DIR, LocalDataKey } from '../../vocabulary';

/** Where the client's first version kept the student's choice of folders. */
const KEYS_BY_OLD_NAME = { CacheFilePath: FILE_DIR.cacheVideo, ImgFilePath: FILE_DIR.screenShot } as const;

/** Takes the old choice over, once: the student may choose other folders while older lessons still wait to be moved. */
export async function transferOldPath(): Promise<void> {
  const { OFFLINE_TRANSFER_DONE, OLD_FOLDERS_TAKEN } = LocalDataKey;
  if (!isWindows || localData.get(OFFLINE_TRANSFER_DONE) || localData.get(OLD_FOLDERS_TAKEN)) return;
  for (const [name, folderKey] of Object.entries(KEYS_BY_OLD_NAME)) {
    const path = await BaseRegedit.getRegeditValue(VodeZoruduvSetting, name);
    if (path) takeOver(folderKey, path);
  }
}

function takeOver(folderKey: FILE_DIR, path: string): void {
  try {
    userSettingManager.setSetting(folderKey, path);
    localData.set(LocalDataKey.OLD_FOLDERS_TAKEN, 1);
    FileManagerLog.info('transferOldPath - settings updated via userSettingManager', folderKey, path);
  } catch (error) {
    FileManagerLog.error('transferOldPath - failed to update settings via userSettingManager', error);
  }
}
