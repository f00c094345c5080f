import { fork } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ChildProcessLog } from '../src/base/log/logger';
import { PROJECT_PATH } from '../src/config';
import { renameSync } from '../src/shell/tools/held-files';

/**
 * Deletes the browser's caches, so that the next start loads the service's pages anew. Called when the browser has
 * ended and the client still holds its lock. The caches are first moved aside, so that they can't be mixed up with
 * those of a client that starts meanwhile. Deleting them takes time, and is done by a process of its own.
 */
export function clearCache(cacheFolder: string): void {
  try {
    const clearedFolder = join(cacheFolder, 'cleared');
    mkdirSync(clearedFolder, { recursive: true });
    for (const name of ['Cache', 'Code Cache']) {
      const folder = join(cacheFolder, 'Default', name);
      if (existsSync(folder)) renameSync(folder, join(clearedFolder, `${name} ${Date.now()}`));
    }
    const remover = fork(join(PROJECT_PATH, 'child/remover.js'), [clearedFolder], {
      detached: true,
      stdio: 'ignore',
    });
    remover.disconnect();
    remover.unref();
  } catch (error) {
    ChildProcessLog.error('清理缓存错误', error);
  }
}
