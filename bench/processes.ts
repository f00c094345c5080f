/** Measures the memory and processor time of a process together with all processes that it has started. */
import { readdirSync, readFileSync } from 'node:fs';

/**
 * The memory of a process and all that it has started, in MB. What they share counts once. Mapped files are left out:
 * all clients on this computer share the browser's program, so each one's part of it grows as soon as another client
 * ends.
 */
export function readMemoryMB(pid: number): number {
  const kilobytes = listFamily(pid).flatMap(id =>
    Array.from(
      readProcFile(`/proc/${id}/smaps_rollup`).matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm),
      ([, size]) => Number(size),
    ),
  );
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}

/** The processor time that a process and all that it has started have used so far, in seconds. */
export function readProcessorSeconds(pid: number): number {
  const ticks = listFamily(pid).map(id => {
    const fields = readProcFile(`/proc/${id}/stat`).split(') ')[1]?.split(' ') ?? [];
    return Number(fields[11] ?? 0) + Number(fields[12] ?? 0);
  });
  return ticks.reduce((sum, tickCount) => sum + tickCount, 0) / 100;
}

function listFamily(pid: number): number[] {
  const childIds = new Map<number, number[]>();
  for (const processId of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    const [, parentId] = /\) \S (\d+)/.exec(readProcFile(`/proc/${processId}/stat`)) ?? [];
    if (parentId)
      childIds.set(Number(parentId), [...(childIds.get(Number(parentId)) ?? []), Number(processId)]);
  }
  const withDescendants = (id: number): number[] => [
    id,
    ...(childIds.get(id) ?? []).flatMap(withDescendants),
  ];
  return withDescendants(pid);
}

/** Reads a file below `/proc`. Returns an empty text if the process has ended meanwhile. */
function readProcFile(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
