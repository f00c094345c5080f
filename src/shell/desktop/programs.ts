import { execFile } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join, win32 } from 'node:path';

export interface ProgramCall {
  program: string;
  args: readonly string[];
  /**
   * Environment variables. They carry texts to scripts, which would otherwise have to be put together with these
   * texts inside.
   */
  env?: Record<string, string>;
}
export interface ProgramResult {
  /** -1 when the program could not be started. */
  code: number;
  output: string;
  error: string;
}

const WINDOWS_FOLDERS: Record<string, string> = {
  explorer: '',
  powershell: 'System32/WindowsPowerShell/v1.0',
};

/**
 * The name by which one of the system's programs must be started. On Windows that is its full path: a bare name is
 * looked up in the current folder first, where a downloaded program of the same name may lie.
 */
export function systemProgram(name: string, { platform, env } = process): string {
  if (platform !== 'win32') return name;
  return win32.join(env.SystemRoot ?? 'C:\\Windows', WINDOWS_FOLDERS[name] ?? 'System32', `${name}.exe`);
}

/** Runs one of the system's own programs to its end. Arguments are a list: no shell reads them. */
export function runProgram({ program, args, env }: ProgramCall): Promise<ProgramResult> {
  return new Promise(resolve => {
    const options = {
      encoding: 'buffer',
      env: { ...process.env, ...env },
      windowsHide: true,
      maxBuffer: 16 * 1024 * 1024,
    } as const;
    execFile(program, args, options, (failure, output, error) => {
      const code = failure ? (typeof failure.code === 'number' ? failure.code : -1) : 0;
      resolve({ code, output: readConsole(output), error: readConsole(error) || (failure?.message ?? '') });
    });
  });
}

/** Windows programs write in the system's code page, which is the Chinese one where they don't use UTF-8. */
export function readConsole(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gbk').decode(bytes);
  }
}

export function isInstalled(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Texts reach the script as `$env:` values, so nothing in them is read as a command. */
export function powershell(script: string, env: Record<string, string> = {}): ProgramCall {
  const utf8 = '[Console]::OutputEncoding = [Text.Encoding]::UTF8;';
  return {
    program: systemProgram('powershell'),
    args: ['-NoProfile', '-STA', '-Command', `${utf8} ${script}`],
    env,
  };
}

/** Texts reach the script as items of `argv`. */
export function appleScript(script: string, ...argv: string[]): ProgramCall {
  return { program: 'osascript', args: ['-e', `on run argv\n${script}\nend run`, ...argv] };
}
