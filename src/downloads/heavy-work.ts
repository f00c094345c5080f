import { fork } from 'node:child_process';
import { join } from 'node:path';
import { TaskWorker } from '../base/tools/task-worker';
import { PROJECT_PATH } from '../config';
import { application } from '../shell';
import type { HeavyTasks } from './child';

/** Transfers, digests and unpacking, apart from the main process. */
export const heavyWork = new TaskWorker<HeavyTasks>(() => {
  // Some virus scanners and schools read all connections: only the system trusts their certificates.
  const env = { ...process.env, NODE_USE_SYSTEM_CA: '1' };
  const child = fork(join(PROJECT_PATH, 'child/downloads.js'), { stdio: 'inherit', env });
  return application.children.track(child);
});
