import { fork } from 'node:child_process';
import { join } from 'node:path';
import { PROJECT_PATH } from '../config';
import { application } from '../shell';
import { DownloadProcess } from './download-process';

/** Transfers, digests and unpacking, apart from the main process. */
export const heavyWork = new DownloadProcess(() =>
  application.children.track(fork(join(PROJECT_PATH, 'child/downloads.js'), { stdio: 'inherit' })),
);
