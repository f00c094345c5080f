import { rm } from 'node:fs/promises';
import { dirname, normalize } from 'node:path';
import { localData } from '../src/base/local-data';
import { APPInitLog } from '../src/base/logger';
import { application } from '../src/shell';

const INSTALLER_KEY = 'upDateExeName';

/**
 * The installer of an earlier update has done its work. Pages can write the stored path, so only a file that lies
 * where installers are put is deleted.
 */
export async function removeOldInstaller(): Promise<void> {
  const stored = localData.get(INSTALLER_KEY);
  if (typeof stored !== 'string' || !stored) return;
  const path = normalize(stored);
  try {
    const isOurs = dirname(path) === normalize(application.getPath('downloads')) && /Update\.exe$/.test(path);
    if (!isOurs) throw new Error('not the place of an installer');
    await rm(path, { force: true });
    APPInitLog.info('删除上次下载的更新包', path);
  } catch (error) {
    APPInitLog.info('删除上次下载的更新包', path, error);
  }
  localData.del(INSTALLER_KEY);
}
