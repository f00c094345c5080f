import { inflateSync } from 'node:zlib';

export type Color = [red: number, green: number, blue: number];

/** The colour of one point in a PNG picture of 8 bits a channel, as browsers write them. */
export function colorAt(png: Uint8Array, x: number, y: number): Color {
  const { width, channelCount, data } = decodePixels(Buffer.from(png));
  const offset = (y * width + x) * channelCount;
  return [data[offset]!, data[offset + 1]!, data[offset + 2]!];
}

function decodePixels(png: Buffer) {
  const width = png.readUInt32BE(16);
  const channelCount = png[25] === 6 ? 4 : 3;
  const packedParts: Buffer[] = [];
  for (let offset = 8; offset < png.length; offset += png.readUInt32BE(offset) + 12) {
    if (png.toString('latin1', offset + 4, offset + 8) === 'IDAT') {
      packedParts.push(png.subarray(offset + 8, offset + 8 + png.readUInt32BE(offset)));
    }
  }
  return {
    width,
    channelCount,
    data: unfilter(inflateSync(Buffer.concat(packedParts)), width * channelCount, channelCount),
  };
}

/** Undoes PNG's filters: each byte is stored as its difference from a value that is predicted from its neighbours. */
function unfilter(rows: Buffer, rowLength: number, channelCount: number): Uint8Array {
  const data = new Uint8Array((rows.length / (rowLength + 1)) * rowLength);
  for (let row = 0; row * rowLength < data.length; row++) {
    const filterType = rows[row * (rowLength + 1)]!;
    for (let column = 0; column < rowLength; column++) {
      const index = row * rowLength + column;
      const left = column >= channelCount ? data[index - channelCount]! : 0;
      const above = row > 0 ? data[index - rowLength]! : 0;
      const corner = row > 0 && column >= channelCount ? data[index - rowLength - channelCount]! : 0;
      const predicted = [0, left, above, (left + above) >> 1, paeth(left, above, corner)][filterType]!;
      data[index] = rows[row * (rowLength + 1) + 1 + column]! + predicted;
    }
  }
  return data;
}

function paeth(left: number, above: number, corner: number): number {
  const [a, b, c] = [left, above, corner].map(value => Math.abs(left + above - corner - value)) as Color;
  if (a <= b && a <= c) return left;
  return b <= c ? above : corner;
}
