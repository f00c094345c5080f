import { spawn } from 'node:child_process';
import { application } from '../../shell';
import { findSystemProgram } from '../../shell/desktop/programs';

export interface CommandEnd {
  /** Nothing when the program could not be started or was ended by a signal. */
  code: number | null;
  error?: Error;
}

/** Runs a program of the system with an argument list, never through a command line. Never rejects. */
export function runCommand(
  program: string,
  args: readonly string[],
  onOutput: (chunk: Buffer) => void,
): Promise<CommandEnd> {
  return new Promise(resolve => {
    const child = application.children.track(
      spawn(findSystemProgram(program), args, { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true }),
    );
    child.stdout.on('data', onOutput);
    child.on('error', error => resolve({ code: null, error }));
    child.on('close', code => resolve({ code }));
  });
}

/** Host names come from pages; one that begins with a dash would be read as an option. */
export const isHostName = (host: string) => /^[\p{L}\p{N}][\p{L}\p{N}.:_-]*$/u.test(host);
