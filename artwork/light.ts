/**
 * Light that fades from a middle, as pixels. Large soft surfaces are the dearest thing that an animation can draw: as
 * a picture of few pixels they cost a fifth.
 */
import { crc32, deflateSync } from 'node:zlib';

/** A square in a colour such as "#fff3c4"; `strength` from 0 to 1 for each distance from the middle, which is 1 at the edges. */
export function light(
  size: number,
  color: string,
  strength: (distance: number, turn: number) => number,
): Buffer {
  const paint = Buffer.from(color.slice(1), 'hex');
  const rows = Buffer.alloc(size * (size * 4 + 1));
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const [right, down] = [(2 * x + 1) / size - 1, (2 * y + 1) / size - 1];
      const alpha = Math.max(0, Math.min(1, strength(Math.hypot(right, down), Math.atan2(down, right))));
      rows.set([...paint, Math.round(alpha * 255)], y * (size * 4 + 1) + 1 + x * 4);
    }
  }
  return png(size, rows);
}

/** Rows of red, green, blue and alpha, each behind a 0. */
function png(size: number, rows: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  header.set([8, 6], 8);
  const chunk = (name: string, data: Buffer) => {
    const content = Buffer.concat([Buffer.from(name), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(content));
    return Buffer.concat([length, content, sum]);
  };
  const start = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    start,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
