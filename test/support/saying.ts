import type { Readable } from 'node:stream';

/** When a program has printed this line, or has ended. Its log comes by the same way. */
export async function saying(output: Readable, line: string): Promise<void> {
  let rest = '';
  for await (const data of output.iterator({ destroyOnReturn: false })) {
    const lines = (rest + data).split(/\r?\n/);
    if (lines.includes(line)) break;
    rest = lines.at(-1) ?? '';
  }
  // A program whose output nobody takes would stand still.
  output.resume();
}
