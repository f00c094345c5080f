import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** A browser on a busy computer has ended by then. One that hangs must not keep the client from starting for longer. */
const WAIT_LIMIT_MS = 20_000;

/**
 * Waits until the browser of an earlier start has left its folder. After a killed client it still writes its data for a
 * moment, and two browsers on one folder damage it.
 */
export async function waitForFreeProfile(profileFolder: string): Promise<void> {
  const deadline = performance.now() + WAIT_LIMIT_MS;
  while (performance.now() < deadline && isProfileInUse(profileFolder)) await delay(20);
}

export const isProfileInUse = process.platform === 'win32' ? isLockFileOpen : isLockOwnerRunning;

/** Windows refuses to remove the lock file of a running browser, and removes it when that one ends. */
function isLockFileOpen(profileFolder: string): boolean {
  try {
    rmSync(join(profileFolder, 'lockfile'), { force: true });
    return false;
  } catch {
    return true;
  }
}

function isLockOwnerRunning(profileFolder: string): boolean {
  try {
    // "host-1234"
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(join(profileFolder, 'SingletonLock'))) ?? [];
    if (host !== hostname()) return false;
    process.kill(Number(pid), 0);
    // The process id may belong to another program by now.
    if (process.platform !== 'linux') return true;
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profileFolder);
  } catch {
    return false;
  }
}
