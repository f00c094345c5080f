/** The older way to update: the page downloads the installer, the client starts it and ends. */
import { existsSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import { IpcLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { runtimeConfig } from '../../config';
import { application, desktop } from '../../shell';
import { LocalDataKey } from '../../vocabulary';

const ENDING = 'Update.exe';

const folder = () => normalize(application.getPath('downloads'));

/** Where the page puts the installer. */
export function chooseInstallerPath(): string {
  const path = join(folder(), runtimeConfig.appName + ENDING);
  localData.set(LocalDataKey.INSTALLER, path);
  return path;
}

/** Pages can write the stored path: it counts only for a file that lies where installers are put. */
export function storedInstaller(): string | undefined {
  const path = normalize(String(localData.get(LocalDataKey.INSTALLER) ?? ''));
  return dirname(path) === folder() && path.endsWith(ENDING) ? path : undefined;
}

/** The client stays when there is nothing that could take its place. */
export async function startInstaller(): Promise<void> {
  const path = storedInstaller();
  const error = path && existsSync(path) ? await desktop.openPath(path) : 'no installer';
  if (error) IpcLog.error('v1', '下载完成, 安装包无法打开', path, error);
  else application.quit();
}
