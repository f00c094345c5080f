import { readArchived } from '../../base/files/resource-archive';
import { flushFile } from '../../base/files/whole-folders';
import { readJSON, writeDurably } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { rename, retryWhileHeld } from '../../shell/tools/held-files';
import { HotUpdateError, runOrFailAs } from './hot-update-error';
import { removeIfPossible } from './remove';
import { CONFIG_PATH, type Manifest, resourcePaths, toJsonText, updatePaths } from './resources';
import type { WorkerLog } from './worker-log';

/**
 * Puts the staged archive and its version number in place. The client starts even if this is killed at any moment: the
 * archive changes in one step, and so does the configuration. The archive comes first. With a new archive and the old
 * number, the update is only offered again. With the old archive and the new number, it would never be offered again.
 */
export async function replaceArchive(folder: string, manifest: Manifest, log: WorkerLog): Promise<void> {
  const { archive: archivePath, config: configPath, staged } = resourcePaths(folder);
  const newArchivePath = updatePaths(staged).archive;
  // Two users of the computer may do this at the same time.
  const newConfigPath = `${configPath}.${process.pid}.new`;
  log.info('runtime文件开始替换');
  const currentConfig = await runOrFailAs('runtimeError', () => readConfig(configPath, newArchivePath));
  await setRuntime(currentConfig, newConfigPath, manifest);
  try {
    log.info('asar文件开始覆盖');
    await renameArchive(newArchivePath, archivePath, log);
    await runOrFailAs('runtimeError', () => rename(newConfigPath, configPath));
    log.info('runtime文件修改成功');
  } finally {
    await removeIfPossible(newConfigPath, log);
    await removeIfPossible(staged, log);
    log.info('已删除解压文件');
  }
}

/** A client whose configuration is lost starts with the one in its archive, and must get updates like any other. */
async function readConfig(configPath: string, newArchivePath: string): Promise<object> {
  try {
    return (await readJSON(configPath)) as object;
  } catch (error) {
    const isLost = error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (!isLost) throw error;
    return JSON.parse(String(readArchived(newArchivePath, CONFIG_PATH)));
  }
}

async function setRuntime(currentConfig: object, newConfigPath: string, manifest: Manifest): Promise<void> {
  const { appVersionCode, appVersion } = manifest;
  if (!appVersionCode) throw new HotUpdateError('updateJsonError', 'update.json中不存在appVersionCode');
  const updatedConfig = { ...currentConfig, appVersionCode, ...(appVersion && { appVersion }) };
  await runOrFailAs('runtimeError', () => writeDurably(newConfigPath, toJsonText(updatedConfig)));
}

async function renameArchive(from: string, to: string, log: WorkerLog): Promise<void> {
  try {
    await retryWhileHeld(() => flushFile(from));
    await rename(from, to);
    log.info('asar文件覆盖成功');
  } catch (error) {
    log.error(`asar文件覆盖失败：${messageOf(error)}`);
    throw new HotUpdateError('replaceError', error);
  }
}
