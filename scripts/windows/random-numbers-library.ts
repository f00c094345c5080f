/**
 * The bytes of `bcryptprimitives.dll`, which Wine 8 lacks and without which esbuild and vite don't start. It holds no
 * code: its one function, ProcessPrng, is forwarded to the random numbers of advapi32.dll.
 */
export function createRandomNumbersLibrary(): Uint8Array {
  const file = Buffer.alloc(1024);
  const writeText = (offset: number, value: string) => file.write(value, offset, 'latin1');
  const writeShorts = (offset: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeUInt16LE(value, offset + 2 * index));
  const writeLongs = (offset: number, ...values: number[]) =>
    values.forEach((value, index) => void file.writeUInt32LE(value, offset + 4 * index));

  // The old DOS header, of which only the offset of the new header matters.
  writeText(0, 'MZ');
  writeLongs(60, 64);
  // A library for 64-bit processors, with one section.
  writeText(64, 'PE');
  writeShorts(68, 0x8664, 1);
  writeShorts(84, 240, 0x2022);
  // Sizes, addresses and the minimum version of Windows.
  writeShorts(88, 0x20b);
  writeLongs(96, 512);
  writeLongs(112, 0x70000000, 1, 4096, 512);
  writeShorts(128, 6, 0, 0, 0, 6);
  writeLongs(144, 8192, 512);
  writeShorts(156, 2, 0x160);
  writeLongs(160, 1 << 20, 0, 4096, 0, 1 << 20, 0, 4096, 0, 0, 16, 4096, 512);
  // The section, at 512 in the file and 4096 in memory: a table of one exported name.
  writeText(328, '.rdata');
  writeLongs(336, 512, 4096, 512, 512);
  writeLongs(364, 0x40000040);
  writeLongs(524, 4160, 1, 1, 1, 4136, 4140, 4144);
  writeLongs(552, 4288, 4224);
  writeText(576, 'bcryptprimitives.dll');
  writeText(640, 'ProcessPrng');
  writeText(704, 'advapi32.SystemFunction036');
  return file;
}
