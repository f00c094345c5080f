/** Measures the memory and processor time of a process together with all processes that it has started. */
import { readdirSync, readFileSync } from 'node:fs';

/**
 * The memory of a process and all that it has started, in MB. What they share counts once. Mapped files are left out:
 * all clients on this computer share the browser's program, so each one's part of it grows as soon as another client
 * ends.
 */
export function memoryOf(pid: number): number {
  const kilobytes = familyOf(pid).flatMap(id =>
    Array.from(
      readProcFile(`/proc/${id}/smaps_rollup`).matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm),
      ([, size]) => Number(size),
    ),
  );
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}

/** The processor time that a process and all that it has started have used so far, in seconds. */
export function processorTimeOf(pid: number): number {
  const ticks = familyOf(pid).map(id => {
    const fields = readProcFile(`/proc/${id}/stat`).split(') ')[1]?.split(' ') ?? [];
    return Number(fields[11] ?? 0) + Number(fields[12] ?? 0);
  });
  return ticks.reduce((sum, tickCount) => sum + tickCount, 0) / 100;
}

function familyOf(pid: number): number[] {
  const children = new Map<number, number[]>();
  for (const entry of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    const [, parent] = /\) \S (\d+)/.exec(readProcFile(`/proc/${entry}/stat`)) ?? [];
    if (parent) children.set(Number(parent), [...(children.get(Number(parent)) ?? []), Number(entry)]);
  }
  const family = (id: number): number[] => [id, ...(children.get(id) ?? []).flatMap(family)];
  return family(pid);
}

/** Reads a file below `/proc`. Returns an empty text if the process has ended meanwhile. */
function readProcFile(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
