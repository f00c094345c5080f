import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { inBackground } from '../tools/in-background';

const CHECK_INTERVAL_MS = 10_000;
/** The shell notices by itself when the browser or a page crashes. */
const MAIN_PROCESSES = ['browser', 'renderer'];
/** A dump names the kind of its process: "ptype", the length of the value, and the value. */
const PROCESS_TYPE_PATTERN = /ptype\0+.\0+([a-z-]+)/s;

/** Where the browser writes a dump for each of its processes that crashes. */
export const crashFolderOf = (profileFolder: string): string => join(profileFolder, 'Crash Reports');

/**
 * Announces crashes of the browser's helper processes, such as "gpu-process". The browser replaces such a process without
 * an event, so this looks for new dumps in `folder`.
 */
export function watchHelperProcesses(folder: string, onCrash: (type: string) => void): void {
  let knownDumpNames: Set<string> | undefined;
  const checkDumps = async () => {
    const paths = await readdir(folder, { recursive: true }).catch(() => []);
    const dumpPaths = paths.filter(file => file.endsWith('.dmp'));
    // Dumps that are there at the start are from earlier runs.
    knownDumpNames ??= new Set(dumpPaths.map(dump => basename(dump)));
    for (const dumpPath of dumpPaths) {
      if (knownDumpNames.has(basename(dumpPath))) continue;
      const [, type] =
        PROCESS_TYPE_PATTERN.exec(await readFile(join(folder, dumpPath), 'latin1').catch(() => '')) ?? [];
      // The browser may still be writing this dump.
      if (!type) continue;
      knownDumpNames.add(basename(dumpPath));
      if (!MAIN_PROCESSES.includes(type)) onCrash(type);
    }
  };
  // Each check waits for the last one. On a server that doesn't answer, it blocks one of the four threads that Node has for
  // files.
  const repeat = () =>
    inBackground(checkDumps().finally(() => setTimeout(repeat, CHECK_INTERVAL_MS).unref()));
  repeat();
}
