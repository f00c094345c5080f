/**
 * Node's file functions, with retries for files that another program holds open. Virus scanners open every new file
 * for a moment, and until they close it Windows refuses to change it: such a call is repeated for two seconds.
 */
import * as files from 'node:fs';
import * as later from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

const LIMIT_MS = 2000;
/** A virus scanner holds a new folder until it has checked all files in it, which takes long on a weak computer. */
const FOLDER_LIMIT_MS = 30_000;
const PAUSE_MS = 50;
const REFUSALS = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];

export const rename = (from: string, to: string): Promise<void> => patiently(() => later.rename(from, to));
export const renameNewFolder = (from: string, to: string): Promise<void> =>
  patiently(() => later.rename(from, to), FOLDER_LIMIT_MS);
export const rm = (path: string, options?: files.RmOptions): Promise<void> =>
  patiently(() => later.rm(path, options));
export const renameSync = (from: string, to: string): void => patientlySync(() => files.renameSync(from, to));
export const rmSync = (path: string, options?: files.RmOptions): void =>
  patientlySync(() => files.rmSync(path, options));

export const appendSync = (path: string, text: string): void =>
  patientlySync(() => files.appendFileSync(path, text));

export const readTextSync = (path: string): string => patientlySync(() => files.readFileSync(path, 'utf8'));

/** Retries an action of one or several steps for `limit` milliseconds, without blocking the process in between. */
export async function patiently(action: () => void | Promise<void>, limit = LIMIT_MS): Promise<void> {
  for (const end = performance.now() + limit; ; await delay(PAUSE_MS)) {
    try {
      return await action();
    } catch (error) {
      if (!mayPass(error) || performance.now() >= end) throw error;
    }
  }
}

function patientlySync<Result>(action: () => Result): Result {
  const clock = new Int32Array(new SharedArrayBuffer(4));
  for (const end = performance.now() + LIMIT_MS; ; Atomics.wait(clock, 0, 0, PAUSE_MS)) {
    try {
      return action();
    } catch (error) {
      if (!mayPass(error) || performance.now() >= end) throw error;
    }
  }
}

/**
 * Only Windows refuses with these codes because a file is open. Elsewhere they mean missing rights, and a retry
 * doesn't help.
 */
const mayPass = (error: unknown): boolean =>
  process.platform === 'win32' && REFUSALS.includes((error as NodeJS.ErrnoException).code ?? '');
