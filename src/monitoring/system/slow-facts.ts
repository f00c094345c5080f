import { SystemInfoLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { taskThread } from './task-thread';

/** The work's result, or `otherwise` when it fails or takes longer than `limit` milliseconds. Never rejects. */
export function limited<T, F>(work: Promise<T>, limit: number, otherwise: F): Promise<T | F> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(otherwise), limit);
    work
      .catch(error => {
        SystemInfoLog.error('run fn error: ', messageOf(error));
        return otherwise;
      })
      .then(result => {
        clearTimeout(timer);
        resolve(result);
      });
  });
}

const TIMEOUT = 'timeout';
export const NO_GRAPHICS = '获取GPU信息失败';

/** What a computer may need seconds to tell. A text, or nothing, takes the place of what did not come. */
export const slowFacts = {
  device: () => limited(taskThread.run('device'), 15_000, TIMEOUT),
  graphics: () => limited(taskThread.run('graphicsAdapters'), 10_000, NO_GRAPHICS),
  processor: () => limited(taskThread.run('processor'), 15_000, undefined),
  disks: () => limited(taskThread.run('disks'), 15_000, undefined),
};
