import { inflateSync } from 'node:zlib';

export type Color = [red: number, green: number, blue: number];

/** The colour of one point in a PNG picture of 8 bits a channel, as browsers write them. */
export function colorAt(png: Uint8Array, x: number, y: number): Color {
  const { width, channels, data } = pixelsOf(Buffer.from(png));
  const at = (y * width + x) * channels;
  return [data[at]!, data[at + 1]!, data[at + 2]!];
}

function pixelsOf(png: Buffer) {
  const width = png.readUInt32BE(16);
  const channels = png[25] === 6 ? 4 : 3;
  const packed: Buffer[] = [];
  for (let at = 8; at < png.length; at += png.readUInt32BE(at) + 12) {
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') {
      packed.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)));
    }
  }
  return { width, channels, data: unfilter(inflateSync(Buffer.concat(packed)), width * channels, channels) };
}

/** Undoes PNG's filters: each byte is stored as its difference from a value that is predicted from its neighbours. */
function unfilter(rows: Buffer, length: number, channels: number): Uint8Array {
  const data = new Uint8Array((rows.length / (length + 1)) * length);
  for (let row = 0; row * length < data.length; row++) {
    const filter = rows[row * (length + 1)]!;
    for (let column = 0; column < length; column++) {
      const at = row * length + column;
      const left = column >= channels ? data[at - channels]! : 0;
      const above = row > 0 ? data[at - length]! : 0;
      const corner = row > 0 && column >= channels ? data[at - length - channels]! : 0;
      const expected = [0, left, above, (left + above) >> 1, paeth(left, above, corner)][filter]!;
      data[at] = rows[row * (length + 1) + 1 + column]! + expected;
    }
  }
  return data;
}

function paeth(left: number, above: number, corner: number): number {
  const [a, b, c] = [left, above, corner].map(value => Math.abs(left + above - corner - value)) as Color;
  if (a <= b && a <= c) return left;
  return b <= c ? above : corner;
}
