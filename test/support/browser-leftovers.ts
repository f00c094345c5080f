/** What browsers that were killed leave behind. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** The ids of processes whose browser works in the folder: of all, or of one kind. On other systems than Linux, none. */
export function listBrowserPids(folder: string, processKind = ''): string[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc').filter(pid => {
    try {
      const commandLine = /^\d+$/.test(pid) ? readFileSync(`/proc/${pid}/cmdline`, 'latin1') : '';
      return commandLine.includes(`--user-data-dir=${folder}`) && commandLine.includes(processKind);
    } catch {
      return false;
    }
  });
}

/** The temporary folder with the browser's socket. A browser removes it only when it ends normally. */
export function findSocketFolder(profileFolder: string): string | undefined {
  try {
    const folder = dirname(readlinkSync(join(profileFolder, 'SingletonSocket')));
    return dirname(folder) === tmpdir() ? folder : undefined;
  } catch {
    return undefined;
  }
}
