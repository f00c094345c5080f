/** Programs that pages ask for. Whoever calls these has made sure that the page may. */
import { type ChildProcess, execFile, type SpawnOptions, spawn } from 'node:child_process';
import { readRecord, readText } from './page-call';

export interface ProgramResult {
  /** 0 success, 1 failure. */
  status: 0 | 1;
  message: string;
}

const TIME_LIMIT = 5000;
const SUCCESS: ProgramResult = { status: 0, message: '' };
const failure = (error: unknown): ProgramResult => ({
  status: 1,
  message: error instanceof Error ? error.message : String(error),
});

/** Starts a program that outlives the call. */
export function trySpawn(program: string, args?: string[], options?: SpawnOptions): Promise<ProgramResult> {
  return started(() => spawn(program, args ?? [], { stdio: 'ignore', ...options }));
}

/** Takes what pages give: a program's name, or a record {cmd, args, options}. */
export function startProgram(program: unknown): Promise<ProgramResult> {
  if (typeof program === 'string') return trySpawn(program);
  const { cmd, args, options } = readRecord(program) as {
    cmd: string;
    args?: string[];
    options?: SpawnOptions;
  };
  return trySpawn(readText(cmd), args, options);
}

/** Gives a command line to the system's shell; how the command ends isn't told. */
export function tryExec(command: string): Promise<ProgramResult> {
  return started(() => spawn(command, { shell: true, stdio: 'ignore', windowsHide: true }));
}

/** Runs a program to its end, or for five seconds. */
export function tryExecFile(program: string): Promise<ProgramResult> {
  return new Promise(resolve => {
    try {
      execFile(program, { timeout: TIME_LIMIT }, error => resolve(error ? failure(error) : SUCCESS));
    } catch (error) {
      resolve(failure(error));
    }
  });
}

function started(start: () => ChildProcess): Promise<ProgramResult> {
  return new Promise(resolve => {
    try {
      const child = start();
      child.once('spawn', () => resolve(SUCCESS));
      // Also hears later errors, which would end the client otherwise.
      child.on('error', error => resolve(failure(error)));
      child.unref();
    } catch (error) {
      resolve(failure(error));
    }
  });
}
