import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { TaskWorker } from '../../base/tools/task-worker';
import { PROJECT_PATH } from '../../config';
import type { Tasks } from '../child';

/** Starts the thread that runs `child.ts`. The thread doesn't keep the client from quitting. */
export function startTaskThread(program = join(PROJECT_PATH, 'child/monitoring.js')): Worker {
  const thread = new Worker(program, { execArgv: [] });
  thread.unref();
  return thread;
}

export const taskThread = new TaskWorker<Tasks>(startTaskThread);
