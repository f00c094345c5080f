/** What browsers that were killed leave behind. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** The processes of browsers that work in the folder; those of one kind when it is given. Linux only. */
export function browserProcesses(folder: string, kind = ''): string[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc').filter(pid => {
    try {
      const command = /^\d+$/.test(pid) ? readFileSync(`/proc/${pid}/cmdline`, 'latin1') : '';
      return command.includes(`--user-data-dir=${folder}`) && command.includes(kind);
    } catch {
      return false;
    }
  });
}

/** The temporary folder with the browser's socket. A browser removes it only when it ends normally. */
export function socketFolder(profile: string): string | undefined {
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')));
    return dirname(folder) === tmpdir() ? folder : undefined;
  } catch {
    return undefined;
  }
}
