/**
 * Node's file functions, with retries for files that another program holds open. Virus scanners open every new file
 * for a moment, and until they close it Windows refuses to change it: such a call is repeated for two seconds.
 */
import * as fs from 'node:fs';
import * as fsPromises from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

const LIMIT_MS = 2000;
/** A virus scanner holds a new folder until it has checked all files in it, which takes long on a weak computer. */
const FOLDER_LIMIT_MS = 30_000;
const PAUSE_MS = 50;
const HELD_FILE_CODES = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];

export const rename = (from: string, to: string): Promise<void> =>
  retryWhileHeld(() => fsPromises.rename(from, to));
export const renameNewFolder = (from: string, to: string): Promise<void> =>
  retryWhileHeld(() => fsPromises.rename(from, to), FOLDER_LIMIT_MS);
export const rm = (path: string, options?: fs.RmOptions): Promise<void> =>
  retryWhileHeld(() => fsPromises.rm(path, options));
export const renameSync = (from: string, to: string): void =>
  retryWhileHeldSync(() => fs.renameSync(from, to));
export const rmSync = (path: string, options?: fs.RmOptions): void =>
  retryWhileHeldSync(() => fs.rmSync(path, options));

export const appendSync = (path: string, text: string): void =>
  retryWhileHeldSync(() => fs.appendFileSync(path, text));

export const readTextSync = (path: string): string => retryWhileHeldSync(() => fs.readFileSync(path, 'utf8'));

/** Retries an action of one or several steps for `limitMs`, without blocking the process in between. */
export async function retryWhileHeld(action: () => void | Promise<void>, limitMs = LIMIT_MS): Promise<void> {
  for (const endTime = performance.now() + limitMs; ; await delay(PAUSE_MS)) {
    try {
      return await action();
    } catch (error) {
      if (!isTemporary(error) || performance.now() >= endTime) throw error;
    }
  }
}

function retryWhileHeldSync<Result>(action: () => Result): Result {
  const pauseLock = new Int32Array(new SharedArrayBuffer(4));
  for (const endTime = performance.now() + LIMIT_MS; ; Atomics.wait(pauseLock, 0, 0, PAUSE_MS)) {
    try {
      return action();
    } catch (error) {
      if (!isTemporary(error) || performance.now() >= endTime) throw error;
    }
  }
}

/**
 * Only Windows refuses with these codes because a file is open. Elsewhere they mean missing rights, and a retry
 * doesn't help.
 */
const isTemporary = (error: unknown): boolean =>
  process.platform === 'win32' && HELD_FILE_CODES.includes((error as NodeJS.ErrnoException).code ?? '');
