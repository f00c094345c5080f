import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { inBackground } from '../tools/in-background';

const INTERVAL_MS = 10_000;
/** The shell notices by itself when the browser or a page crashes. */
const MAIN_PROCESSES = ['browser', 'renderer'];
/** A dump names the kind of its process: "ptype", the length of the value, and the value. */
const PROCESS_TYPE_PATTERN = /ptype\0+.\0+([a-z-]+)/s;

/** Where the browser writes a dump for each of its processes that crashes. */
export const crashFolder = (profileFolder: string): string => join(profileFolder, 'Crash Reports');

/**
 * Announces crashes of the browser's helper processes, such as "gpu-process". The browser replaces such a process without
 * an event, so this looks for new dumps in `folder`.
 */
export function watchHelpers(folder: string, onCrash: (type: string) => void): void {
  let knownDumps: Set<string> | undefined;
  const checkDumps = async () => {
    const files = await readdir(folder, { recursive: true }).catch(() => []);
    const dumps = files.filter(file => file.endsWith('.dmp'));
    // Dumps that are there at the start are from earlier runs.
    knownDumps ??= new Set(dumps.map(dump => basename(dump)));
    for (const dump of dumps) {
      if (knownDumps.has(basename(dump))) continue;
      const [, type] =
        PROCESS_TYPE_PATTERN.exec(await readFile(join(folder, dump), 'latin1').catch(() => '')) ?? [];
      // The browser may still be writing this dump.
      if (!type) continue;
      knownDumps.add(basename(dump));
      if (!MAIN_PROCESSES.includes(type)) onCrash(type);
    }
  };
  // Each check waits for the last one. On a server that doesn't answer, it blocks one of the four threads that Node has for
  // files.
  const repeat = () => inBackground(checkDumps().finally(() => setTimeout(repeat, INTERVAL_MS).unref()));
  repeat();
}
