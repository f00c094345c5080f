/**
 * Starts programs for pages. Callers must have checked that the page may do so. A value that names no program is
 * reported as a program that can't be started.
 */

import { type ChildProcess, execFile, type SpawnOptions, spawn } from 'node:child_process';
import { messageOf } from '../../base/tools/failures';
import { readRecord, readText } from './page-call';

export interface ProgramResult {
  /** 0 success, 1 failure. */
  status: 0 | 1;
  message: string;
}

const TIME_LIMIT_MS = 5000;
const SUCCESS: ProgramResult = { status: 0, message: '' };
const createFailure = (error: unknown): ProgramResult => ({
  status: 1,
  message: messageOf(error),
});

interface ProgramRecord {
  cmd: string;
  args?: string[];
  options?: SpawnOptions;
}

/** Starts a program that outlives the call. Takes what pages give: its name, or a record. */
export function trySpawn(program: unknown): Promise<ProgramResult> {
  return startProgram(() => {
    const record = typeof program === 'string' ? { cmd: program } : readRecord(program);
    const { cmd, args, options } = record as unknown as ProgramRecord;
    return spawn(readText(cmd), args ?? [], { stdio: 'ignore', ...options });
  });
}

/** Gives a command line to the system's shell; how the command ends isn't told. */
export function tryExec(command: unknown): Promise<ProgramResult> {
  return startProgram(() => spawn(readText(command), { shell: true, stdio: 'ignore', windowsHide: true }));
}

/** Runs a program to its end, or for five seconds. */
export function tryExecFile(program: unknown): Promise<ProgramResult> {
  return new Promise(resolve => {
    try {
      execFile(readText(program), { timeout: TIME_LIMIT_MS, maxBuffer: Infinity }, error =>
        resolve(error ? createFailure(error) : SUCCESS),
      );
    } catch (error) {
      resolve(createFailure(error));
    }
  });
}

function startProgram(start: () => ChildProcess): Promise<ProgramResult> {
  return new Promise(resolve => {
    try {
      const child = start();
      child.once('spawn', () => resolve(SUCCESS));
      // Also hears later errors, which would end the client otherwise.
      child.on('error', error => resolve(createFailure(error)));
      child.unref();
    } catch (error) {
      resolve(createFailure(error));
    }
  });
}
