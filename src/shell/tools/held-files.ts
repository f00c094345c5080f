/**
 * What Node does with files, for those that another program may hold open. Virus scanners do that to every new file for a
 * moment, and Windows refuses until they let go: what is refused there is tried again for two seconds.
 */
import * as files from 'node:fs';
import * as later from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

const LIMIT = 2000;
/** A folder of new files is held until the scanner has looked at all of them: a weak computer takes its time over that. */
const FOLDER_LIMIT = 30_000;
const PAUSE = 50;
const REFUSALS = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];

export const rename = (from: string, to: string): Promise<void> => patiently(() => later.rename(from, to));
export const renameNewFolder = (from: string, to: string): Promise<void> =>
  patiently(() => later.rename(from, to), FOLDER_LIMIT);
export const rm = (path: string, options?: files.RmOptions): Promise<void> =>
  patiently(() => later.rm(path, options));
export const renameSync = (from: string, to: string): void => patientlySync(() => files.renameSync(from, to));
export const rmSync = (path: string, options?: files.RmOptions): void =>
  patientlySync(() => files.rmSync(path, options));

export const appendSync = (path: string, text: string): void =>
  patientlySync(() => files.appendFileSync(path, text));

export const readTextSync = (path: string): string => patientlySync(() => files.readFileSync(path, 'utf8'));

/** For an action of several steps; the process has others to do while it waits. */
export async function patiently(action: () => void | Promise<void>, limit = LIMIT): Promise<void> {
  for (const end = performance.now() + limit; ; await delay(PAUSE)) {
    try {
      return await action();
    } catch (error) {
      if (!mayPass(error) || performance.now() >= end) throw error;
    }
  }
}

function patientlySync<Result>(action: () => Result): Result {
  const clock = new Int32Array(new SharedArrayBuffer(4));
  for (const end = performance.now() + LIMIT; ; Atomics.wait(clock, 0, 0, PAUSE)) {
    try {
      return action();
    } catch (error) {
      if (!mayPass(error) || performance.now() >= end) throw error;
    }
  }
}

/** Elsewhere such an answer is about rights, and stays the same. */
const mayPass = (error: unknown): boolean =>
  process.platform === 'win32' && REFUSALS.includes((error as NodeJS.ErrnoException).code ?? '');
