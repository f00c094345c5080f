/**
 * The bytes of `bcryptprimitives.dll`, which Wine 8 lacks and without which esbuild and vite don't start. It holds no
 * code: its one function, ProcessPrng, is forwarded to the random numbers of advapi32.dll.
 */
export function randomNumbersLibrary(): Uint8Array {
  const file = Buffer.alloc(1024);
  const text = (offset: number, value: string) => file.write(value, offset, 'latin1');
  const shorts = (offset: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeUInt16LE(value, offset + 2 * index));
  const longs = (offset: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeUInt32LE(value, offset + 4 * index));

  // The old DOS header, of which only the offset of the new header matters.
  text(0, 'MZ');
  longs(60, 64);
  // A library for 64-bit processors, with one section.
  text(64, 'PE');
  shorts(68, 0x8664, 1);
  shorts(84, 240, 0x2022);
  // Sizes, addresses and the minimum version of Windows.
  shorts(88, 0x20b);
  longs(96, 512);
  longs(112, 0x70000000, 1, 4096, 512);
  shorts(128, 6, 0, 0, 0, 6);
  longs(144, 8192, 512);
  shorts(156, 2, 0x160);
  longs(160, 1 << 20, 0, 4096, 0, 1 << 20, 0, 4096, 0, 0, 16, 4096, 512);
  // The section, at 512 in the file and 4096 in memory: a table of one exported name.
  text(328, '.rdata');
  longs(336, 512, 4096, 512, 512);
  longs(364, 0x40000040);
  longs(524, 4160, 1, 1, 1, 4136, 4140, 4144);
  longs(552, 4288, 4224);
  text(576, 'bcryptprimitives.dll');
  text(640, 'ProcessPrng');
  text(704, 'advapi32.SystemFunction036');
  return file;
}
