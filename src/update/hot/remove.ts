import { rm } from '../../shell/tools/held-files';
import type { WorkerLog } from './worker-log';

/** What can't be deleted now is replaced by the next update. */
export async function removeIfPossible(path: string, log: WorkerLog): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(error => {
    log.error(`删除文件失败, ${JSON.stringify(error)}`);
  });
}
