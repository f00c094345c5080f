/** What a process and all that it has started need of the computer. */
import { readdirSync, readFileSync } from 'node:fs';

/**
 * MB; what they share counts once. Without the files that are open: the browser's program weighs more on each client as
 * soon as another one on this computer ends.
 */
export function memoryOf(pid: number): number {
  const kilobytes = familyOf(pid).flatMap(one =>
    Array.from(read(`/proc/${one}/smaps_rollup`).matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm), ([, size]) =>
      Number(size),
    ),
  );
  return kilobytes.reduce((sum, one) => sum + one, 0) / 1024;
}

/** Seconds of one processor so far. */
export function workOf(pid: number): number {
  const ticks = familyOf(pid).map(one => {
    const fields = read(`/proc/${one}/stat`).split(') ')[1]?.split(' ') ?? [];
    return Number(fields[11] ?? 0) + Number(fields[12] ?? 0);
  });
  return ticks.reduce((sum, one) => sum + one, 0) / 100;
}

function familyOf(pid: number): number[] {
  const children = new Map<number, number[]>();
  for (const entry of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    const [, parent] = /\) \S (\d+)/.exec(read(`/proc/${entry}/stat`)) ?? [];
    if (parent) children.set(Number(parent), [...(children.get(Number(parent)) ?? []), Number(entry)]);
  }
  const family = (one: number): number[] => [one, ...(children.get(one) ?? []).flatMap(family)];
  return family(pid);
}

/** A process may end at any moment. */
function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
