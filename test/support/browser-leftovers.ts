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

/** A browser keeps its socket in a temporary folder, which only one that ends in order removes. */
export function socketFolder(profile: string): string | undefined {
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')));
    return dirname(folder) === tmpdir() ? folder : undefined;
  } catch {
    return undefined;
  }
}
