import type { Readable } from 'node:stream';

/** Resolves when a program has printed this line, or has ended. Lines of its log may come before. */
export async function waitForLine(output: Readable, line: string): Promise<void> {
  let incompleteLine = '';
  for await (const data of output.iterator({ destroyOnReturn: false })) {
    const lines = (incompleteLine + data).split(/\r?\n/);
    if (lines.includes(line)) break;
    incompleteLine = lines.at(-1) ?? '';
  }
  // A program whose output nobody reads would block.
  output.resume();
}
