/** Where a page may put an installer, where the client looks for it, and how it is downloaded. */
import { dirname, join, normalize } from 'node:path';
import { localData } from '../base/store/local-data';
import { runtimeConfig } from '../config';
import { application } from '../shell';
import { LocalDataKey } from '../vocabulary';
import type { FileDownloadOptions } from './downloader';

const INSTALLER_SUFFIX = 'Update.exe';

const getInstallerFolder = () => normalize(application.getPath('downloads'));

/** Where the page puts the installer. */
export function chooseInstallerPath(): string {
  const path = join(getInstallerFolder(), runtimeConfig.appName + INSTALLER_SUFFIX);
  localData.set(LocalDataKey.INSTALLER, path);
  return path;
}

/** The installer that a page has downloaded last. */
export const installerByPage = { url: '' };

/**
 * How an installer is downloaded, whoever asks for it. Over plain http an attacker could send another program; a
 * service that uses http itself has no better way.
 *
 * The download survives a silent server, a broken connection and a short loss of the network (times in milliseconds): if
 * it failed, the next one would begin with the first byte.
 */
export const createInstallerOptions = (): FileDownloadOptions => ({
  isHttpsOnly: runtimeConfig.appHost.startsWith('https:'),
  timeout: 60_000,
  reconnectAfter: 10_000,
  recoveryLimit: 30_000,
  resumesAfterBreak: true,
});

/** Pages can write the stored path: it counts only for a file that lies where installers are put. */
export function readInstallerPath(): string | undefined {
  const path = normalize(String(localData.get(LocalDataKey.INSTALLER) ?? ''));
  return dirname(path) === getInstallerFolder() && path.endsWith(INSTALLER_SUFFIX) ? path : undefined;
}
