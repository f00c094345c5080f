/** The older way to update: the page downloads the installer, the client starts it and ends. */
import { existsSync } from 'node:fs';
import { join, normalize } from 'node:path';
import { localData } from '../../base/local-data';
import { IpcLog } from '../../base/logger';
import { runtimeConfig } from '../../config';
import { application, desktop } from '../../shell';

const INSTALLER_KEY = 'upDateExeName';

/** Where the page puts the installer. */
export function chooseInstallerPath(): string {
  const path = normalize(join(application.getPath('downloads'), `${runtimeConfig.appName}Update.exe`));
  localData.set(INSTALLER_KEY, path);
  return path;
}

/** The client stays when there is nothing that could take its place. */
export async function startInstaller(): Promise<void> {
  const path = String(localData.get(INSTALLER_KEY) ?? '');
  const error = existsSync(path) ? await desktop.openPath(path) : 'no installer';
  if (error) IpcLog.error('v1', '下载完成, 安装包无法打开', path, error);
  else application.quit();
}
