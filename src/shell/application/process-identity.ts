import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { performance } from 'node:perf_hooks';

/** Identifies a process, and tells it from a later one with the same process id. */
export interface ProcessIdentity {
  pid: number;
  /** When it began: an exact text on Linux, elsewhere milliseconds since the epoch. */
  started: string | number;
}

const CLOCK_TOLERANCE_MS = 2000;

export function readOwnIdentity(): ProcessIdentity {
  return { pid: process.pid, started: readLinuxStartTime(process.pid) ?? Math.round(performance.timeOrigin) };
}

/** Null if the process has ended, or the system doesn't tell when it began. */
export function identityOf(pid: number): ProcessIdentity | null {
  const started = process.platform === 'linux' ? readLinuxStartTime(pid) : readStartTimeFromPs(pid);
  return started === null ? null : { pid, started };
}

export function isRunning({ pid, started }: ProcessIdentity): boolean {
  if (!processExists(pid)) return false;
  if (process.platform === 'linux') return readLinuxStartTime(pid) === started;
  const startTime = readStartTimeFromPs(pid);
  // Where the start time is unknown, the process id alone has to decide.
  return startTime === null || Math.abs(startTime - Number(started)) < CLOCK_TOLERANCE_MS;
}

function processExists(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/**
 * When the process began: the id of the machine's last start, and ticks since then. Null for a process that has
 * ended.
 */
function readLinuxStartTime(pid: number): string | null {
  if (process.platform !== 'linux') return null;
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
    // The program's name stands in brackets and may hold anything.
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ');
    const isZombie = fields[0] === 'Z';
    const bootId = readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim();
    return isZombie ? null : `${bootId}:${fields[19]}`;
  } catch {
    return null;
  }
}

/** Null on Windows. Only `waitForPredecessor` calls it there, and waits for a few seconds at most. */
function readStartTimeFromPs(pid: number): number | null {
  if (process.platform === 'win32') return null;
  try {
    const env = { ...process.env, LC_ALL: 'C' };
    const args = ['-o', 'lstart=', '-p', String(pid)];
    return Date.parse(execFileSync('ps', args, { encoding: 'utf8', env, timeout: 5000 }).trim()) || null;
  } catch {
    return null;
  }
}
