import { closeSync, fstatSync, mkdirSync, openSync, readSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { crc32 } from 'node:zlib';
import { InflateRaw, type ZlibOptions } from 'minizlib';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { createSpaceReserver } from './disk-space-guard';
import { hasTooLongName } from './plain-names';
import { nameOfEntry } from './zip-names';

/** Bytes read at once. Small pieces stay in the processor's cache, and all of them can use the same memory. */
const PIECE_SIZE = 64 * 1024;
/** How long unpacking may block this thread before it lets other work run. */
const MAX_BLOCKING_MS = 3;

/** The library's type lacks `chunkSize`, but the library passes it on to Node. */
const INFLATE_OPTIONS: ZlibOptions & { chunkSize: number } = { chunkSize: PIECE_SIZE };

const FILE_TYPE_MASK = 0o170000;
const SYMBOLIC_LINK = 0o120000;
const STORED = 0;
const DEFLATED = 8;

/**
 * Unpacks a zip into a folder. Reads and writes without streams and without other threads, whose handovers take longer
 * than the work on a small file. Names that are absolute or lead upwards are refused, and so are links.
 */
export async function unzip(archivePath: string, folder: string): Promise<void> {
  const descriptor = openSync(archivePath, 'r');
  try {
    const { size } = fstatSync(descriptor);
    const zip = await fromRandomAccessReaderPromise(new DirectReader(descriptor), size, {
      decodeStrings: false,
    });
    const makeFolder = createFolderMaker();
    const pauseIfDue = createPauser();
    const reserveSpace = createSpaceReserver(folder);
    for await (const entry of zip.eachEntry()) {
      entry.fileName = nameOfEntry(entry);
      refuseUnsupported(entry);
      const target = join(folder, entry.fileName);
      const isFolder = entry.fileName.endsWith('/');
      makeFolder(isFolder ? target : dirname(target));
      if (isFolder) continue;
      const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
      const pieces = readPieces(descriptor, fileDataStart, entry.compressedSize);
      await unpackFile(entry, pieces, target, { pauseIfDue, reserveSpace });
    }
  } finally {
    closeSync(descriptor);
  }
}

class DirectReader extends RandomAccessReader {
  constructor(private readonly descriptor: number) {
    super();
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    const bytesRead = readSync(this.descriptor, buffer, offset, length, position);
    callback(bytesRead < length ? new Error('the archive ends too early') : null);
  }
}

function createFolderMaker(): (path: string) => void {
  const madeFolders = new Set<string>();
  return path => {
    if (!madeFolders.has(path)) mkdirSync(path, { recursive: true });
    madeFolders.add(path);
  };
}

function createPauser(): () => Promise<void> | undefined {
  let lastPause = performance.now();
  return () => {
    if (performance.now() - lastPause < MAX_BLOCKING_MS) return undefined;
    return nextTurn().then(() => {
      lastPause = performance.now();
    });
  };
}

function refuseUnsupported(entry: Entry): void {
  const { fileName, externalFileAttributes, compressionMethod } = entry;
  if (hasTooLongName(fileName)) throw new Error('a name in the archive is too long for any system');
  if (((externalFileAttributes >>> 16) & FILE_TYPE_MASK) === SYMBOLIC_LINK) {
    throw new Error(`"${fileName}" is a link, which archives may not hold`);
  }
  if (entry.isEncrypted() || ![STORED, DEFLATED].includes(compressionMethod)) {
    throw new Error(`"${fileName}" is packed in an unknown way`);
  }
}

async function unpackFile(
  entry: Entry,
  pieces: Iterable<Buffer>,
  target: string,
  {
    pauseIfDue,
    reserveSpace,
  }: { pauseIfDue: () => Promise<void> | undefined; reserveSpace: (size: number) => void },
): Promise<void> {
  const mode = (entry.externalFileAttributes >>> 16) & 0o777 || 0o666;
  // Always writable: Windows can't replace a read-only file, and some files of a package are changed after unpacking.
  const descriptor = openSync(target, 'w', mode | 0o200);
  let checksum = 0;
  const write = (piece: Buffer) => {
    reserveSpace(piece.length);
    checksum = crc32(piece, checksum);
    for (let offset = 0; offset < piece.length; ) offset += writeSync(descriptor, piece, offset);
  };
  try {
    const inflater = entry.compressionMethod === DEFLATED ? new InflateRaw(INFLATE_OPTIONS) : undefined;
    inflater?.on('data', write);
    for (const piece of pieces) {
      if (inflater) inflater.write(piece);
      else write(piece);
      await pauseIfDue();
    }
    inflater?.end();
  } finally {
    closeSync(descriptor);
  }
  if (checksum !== entry.crc32) throw new Error(`"${entry.fileName}" is damaged`);
}

/** Reads a part of a file in pieces. They share one buffer, so a piece is valid only until the next one is read. */
function* readPieces(descriptor: number, start: number, length: number): Iterable<Buffer> {
  const buffer = Buffer.allocUnsafe(Math.min(PIECE_SIZE, length));
  const end = start + length;
  for (let position = start; position < end; ) {
    const bytesRead = readSync(descriptor, buffer, 0, Math.min(buffer.length, end - position), position);
    if (bytesRead === 0) throw new Error('the archive ends too early');
    yield buffer.subarray(0, bytesRead);
    position += bytesRead;
  }
}
