import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { isWindows } from '../../base/tools/environment';
import { TaskWorker } from '../../base/tools/task-worker';
import { PROJECT_PATH } from '../../config';
import { findSystemProgram } from '../../shell/desktop/programs';
import type { Tasks } from '../child';

/** Starts the thread that runs `child.ts`. The thread doesn't keep the client from quitting. */
export function startTaskThread(scriptPath = join(PROJECT_PATH, 'child/monitoring.js')): Worker {
  // The thread starts programs by their bare names, also some that don't come with Windows. So it finds only those in Windows'
  // own folder: into others on the path, every user of the computer may write.
  const systemFolder = dirname(findSystemProgram('netsh'));
  // A thread's variables are case-sensitive, and the package asks for `WINDIR`, to find PowerShell.
  const env = isWindows ? { ...process.env, PATH: systemFolder, WINDIR: dirname(systemFolder) } : process.env;
  const thread = new Worker(scriptPath, { execArgv: [], env });
  thread.unref();
  return thread;
}

export const taskThread = new TaskWorker<Tasks>(startTaskThread);
