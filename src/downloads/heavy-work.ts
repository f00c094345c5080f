import { type ChildProcess, fork } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import { join } from 'node:path';
import { PROJECT_PATH } from '../config';
import { application } from '../shell';
import { DownloadProcess } from './download-process';

/** Transfers, digests and unpacking, apart from the main process. */
export const heavyWork = new DownloadProcess(() => {
  const child = fork(join(PROJECT_PATH, 'child/downloads.js'), { stdio: 'inherit' });
  giveWayToLesson(child);
  return application.children.track(child);
});

/** Set from here it holds for all threads of the process: they take it over from the first one. */
function giveWayToLesson({ pid }: ChildProcess): void {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already, or the system doesn't let us: it works all the same.
  }
}
