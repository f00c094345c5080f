/** Where a page may put an installer, and where the client looks for it. */
import { dirname, join, normalize } from 'node:path';
import { localData } from '../base/store/local-data';
import { runtimeConfig } from '../config';
import { application } from '../shell';
import { LocalDataKey } from '../vocabulary';

const ENDING = 'Update.exe';

const folder = () => normalize(application.getPath('downloads'));

/** Where the page puts the installer. */
export function chooseInstallerPath(): string {
  const path = join(folder(), runtimeConfig.appName + ENDING);
  localData.set(LocalDataKey.INSTALLER, path);
  return path;
}

/**
 * Whether the installer has to come over https: over plain http an attacker could send a program of his own. A service
 * that uses http itself has no better way.
 */
export const installerNeedsHttps = (): boolean => runtimeConfig.appHost.startsWith('https:');

/** Pages can write the stored path: it counts only for a file that lies where installers are put. */
export function storedInstaller(): string | undefined {
  const path = normalize(String(localData.get(LocalDataKey.INSTALLER) ?? ''));
  return dirname(path) === folder() && path.endsWith(ENDING) ? path : undefined;
}
