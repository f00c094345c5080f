import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { SystemInfoLog } from '../../base/log/logger';
import { isWindows } from '../../base/tools/environment';
import { messageOf } from '../../base/tools/failures';
import { taskThread } from './task-thread';

/** Returns the work's result, or `fallback` if it fails or exceeds the time limit. Never rejects. */
export function resultOrFallback<T, F>(work: Promise<T>, limitMs: number, fallback: F): Promise<T | F> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(fallback), limitMs);
    work
      .catch(error => {
        SystemInfoLog.error('run fn error: ', messageOf(error));
        return fallback;
      })
      .then(result => {
        clearTimeout(timer);
        resolve(result);
      });
  });
}

const HOME_LIMIT_MS = 15_000;

/**
 * Holds the queries back until the home page is there. On Windows each of them starts a PowerShell, which would slow
 * down the start of the client on a weak computer.
 */
const whenHomeReady = new Promise<void>(resolve => {
  if (!isWindows) return resolve();
  globalEventHub.once(IAppGlobalEventEnumV2.APP_INDEXED_LAUNCHED, resolve);
  setTimeout(resolve, HOME_LIMIT_MS).unref();
});

async function query<T, F>(startQuery: () => Promise<T>, limitMs: number, fallback: F): Promise<T | F> {
  await whenHomeReady;
  return resultOrFallback(startQuery(), limitMs, fallback);
}

const NO_DEVICE = 'timeout';
export const NO_GRAPHICS = '获取GPU信息失败';

/** Facts that take seconds on some computers. One that fails or comes too late is a text instead, or undefined. */
export const slowFacts = {
  device: () => query(() => taskThread.run('device'), 15_000, NO_DEVICE),
  graphics: () => query(() => taskThread.run('graphicsAdapters'), 10_000, NO_GRAPHICS),
  processor: () => query(() => taskThread.run('processor'), 15_000, undefined),
  disks: () => query(() => taskThread.run('disks'), 15_000, undefined),
};
