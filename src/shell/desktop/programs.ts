import { execFile, fork } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, dirname, join, win32 } from 'node:path';

export interface ProgramCall {
  /** A program of the system, or a script of the client (`.js`). */
  program: string;
  args: readonly string[];
  env?: Record<string, string>;
}
export interface ProgramResult {
  /** -1 when the program could not be started, or a script of the client has failed. */
  code: number;
  output: string;
  error: string;
}

/**
 * The name by which one of the system's programs must be started. On Windows that is its full path: a bare name is
 * looked up in the current folder first, where a downloaded program of the same name may lie.
 */
export function findSystemProgram(name: string, { platform, env } = process): string {
  if (platform !== 'win32') return name;
  return win32.join(env.SystemRoot ?? 'C:\\Windows', name === 'explorer' ? '' : 'System32', `${name}.exe`);
}

/** Runs a program to its end. Arguments are a list: no shell reads them. */
export function runProgram({ program, args, env }: ProgramCall): Promise<ProgramResult> {
  if (program.endsWith('.js')) return runScript(program, args);
  return new Promise(resolve => {
    const options = {
      encoding: 'buffer',
      env: { ...process.env, ...env },
      windowsHide: true,
      maxBuffer: 16 * 1024 * 1024,
    } as const;
    execFile(program, args, options, (failure, output, error) => {
      const code = failure ? (typeof failure.code === 'number' ? failure.code : -1) : 0;
      resolve({ code, output: decodeOutput(output), error: decodeOutput(error) || (failure?.message ?? '') });
    });
  });
}

/**
 * Runs a script that sends its result as a message. It can't print the result: a program that the script has opened may
 * keep the output open.
 */
function runScript(scriptPath: string, args: readonly string[]): Promise<ProgramResult> {
  return new Promise(resolve => {
    const fail = (reason: unknown) => resolve({ code: -1, output: '', error: String(reason) });
    try {
      const child = fork(scriptPath, args);
      child.once('message', result => resolve(result as ProgramResult));
      child.once('disconnect', () => fail(`"${args[0]}" has ended without a result`));
      child.once('error', fail);
    } catch (error) {
      fail(error);
    }
  });
}

/** Windows programs write in the system's code page, which is the Chinese one where they don't use UTF-8. */
export function decodeOutput(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gbk').decode(bytes);
  }
}

export function isInstalled(programName: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, programName), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

export type WindowsApiTask = 'errorBox' | 'openDialog' | 'notify' | 'open' | 'setDefaultDevice';

/** The call that carries out a task of `windows/child.ts`. */
export const createWindowsApiCall = (taskName: WindowsApiTask, ...args: string[]): ProgramCall => ({
  program: join(dirname(process.argv[1]!), 'child/windows.js'),
  args: [taskName, ...args],
});

/** Texts reach the script as items of `argv`. */
export function createAppleScriptCall(script: string, ...argv: string[]): ProgramCall {
  return { program: 'osascript', args: ['-e', `on run argv\n${script}\nend run`, ...argv] };
}
