/**
 * Light that fades outwards from a centre, as a PNG. Large gradients are the slowest thing that an animation can draw;
 * a small picture, stretched, takes a fifth of the time.
 */
import { crc32, deflateSync } from 'node:zlib';

/**
 * Returns a square PNG in one colour, such as "#fff3c4". `strength` is its opacity, from 0 to 1, at a distance from the
 * centre (1 at the edges) and an angle in radians.
 */
export function lightPng(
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
  return encodePng(size, rows);
}

/** `rows` holds red, green, blue and alpha of each pixel. Each row starts with a 0, PNG's filter type "none". */
function encodePng(size: number, rows: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  header.set([8, 6], 8);
  const chunk = (name: string, data: Buffer) => {
    const content = Buffer.concat([Buffer.from(name), data]);
    const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    checksum.writeUInt32BE(crc32(content));
    return Buffer.concat([length, content, checksum]);
  };
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
