import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { ChildProcessLog } from '../src/base/log/logger';

const REMOVE = "require('node:fs').rmSync(process.argv[1], { recursive: true, force: true })";

/**
 * Lets the next start load the service's pages afresh. Called when the browser has ended and the client still holds
 * its lock: once moved aside, the old caches can't be mixed up with those of a client that starts in the meantime, and
 * a process of its own may take its time over deleting them.
 */
export function clearCache(cacheFolder: string): void {
  try {
    const aside = join(cacheFolder, 'cleared');
    mkdirSync(aside, { recursive: true });
    for (const name of ['Cache', 'Code Cache']) {
      const folder = join(cacheFolder, 'Default', name);
      if (existsSync(folder)) renameSync(folder, join(aside, `${name} ${Date.now()}`));
    }
    spawn(process.execPath, ['--eval', REMOVE, aside], { detached: true, stdio: 'ignore' }).unref();
  } catch (error) {
    ChildProcessLog.error('清理缓存错误', error);
  }
}
