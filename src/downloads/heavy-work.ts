import { fork } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import { join } from 'node:path';
import { PROJECT_PATH } from '../config';
import { application } from '../shell';
import { DownloadProcess } from './download-process';

/** Transfers, digests and unpacking, apart from the main process. */
export const heavyWork = new DownloadProcess(() => {
  const child = fork(join(PROJECT_PATH, 'child/downloads.js'), { stdio: 'inherit' });
  // The lesson comes first. From here it holds for all threads of the process: they take it over from the first one.
  if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
  return application.children.track(child);
});
