/** The older way to update: the page downloads the installer, the client starts it and ends. */
import { APPInitLog, IpcLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { installerByPage, readInstallerPath } from '../downloads/installer-place';
import { application } from '../shell';
import { rm } from '../shell/tools/held-files';
import { LocalDataKey } from '../vocabulary';
import { pkgUpdateLogicCore } from './check';

/** Opens the installer and quits. When there is none, or when it can't be opened, the client goes on. */
export async function startInstaller(): Promise<void> {
  const path = readInstallerPath();
  if (path && (await pkgUpdateLogicCore.openPKG(path, installerByPage.url))) application.quit();
  else IpcLog.error('v1', '下载完成, 安装包无法打开', path);
}

/** Deletes the installer of an earlier update. */
export async function removeOldInstaller(): Promise<void> {
  const storedPath = localData.get(LocalDataKey.INSTALLER);
  if (!storedPath) return;
  try {
    const path = readInstallerPath();
    if (!path) throw new Error('not the place of an installer');
    await rm(path, { force: true });
    APPInitLog.info('删除上次下载的更新包', path);
  } catch (error) {
    APPInitLog.info('删除上次下载的更新包', storedPath, error);
  }
  localData.del(LocalDataKey.INSTALLER);
}
