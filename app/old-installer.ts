import { APPInitLog } from '../src/base/log/logger';
import { localData } from '../src/base/store/local-data';
import { storedInstaller } from '../src/bridge/main/installer';
import { rm } from '../src/shell/tools/held-files';
import { LocalDataKey } from '../src/vocabulary';

/** The installer of an earlier update has done its work. */
export async function removeOldInstaller(): Promise<void> {
  const stored = localData.get(LocalDataKey.INSTALLER);
  if (!stored) return;
  try {
    const path = storedInstaller();
    if (!path) throw new Error('not the place of an installer');
    await rm(path, { force: true });
    APPInitLog.info('删除上次下载的更新包', path);
  } catch (error) {
    APPInitLog.info('删除上次下载的更新包', stored, error);
  }
  localData.del(LocalDataKey.INSTALLER);
}
