import { closeSync, fstatSync, mkdirSync, openSync, readSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { crc32 } from 'node:zlib';
import { InflateRaw, type ZlibOptions } from 'minizlib';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { hasTooLongName } from './plain-names';
import { roomIn } from './unpacking-room';
import { nameOfEntry } from './zip-names';

/** Bytes read at once. Small pieces stay in the processor's cache, and all of them can use the same memory. */
const PIECE = 64 * 1024;
/** Milliseconds after which unpacking pauses, so that other work on this thread gets its turn. */
const LONGEST_BLOCK = 3;

/** The library's type lacks `chunkSize`, but the library passes it on to Node. */
const INFLATE: ZlibOptions & { chunkSize: number } = { chunkSize: PIECE };

const FILE_TYPE = 0o170000;
const LINK = 0o120000;
const STORED = 0;
const DEFLATED = 8;

/**
 * Unpacks a zip into a folder. Reads and writes without streams and without other threads, whose handovers take longer
 * than the work on a small file. Names that are absolute or lead upwards are refused, and so are links.
 */
export async function unzip(archive: string, folder: string): Promise<void> {
  const source = openSync(archive, 'r');
  try {
    const { size } = fstatSync(source);
    const zip = await fromRandomAccessReaderPromise(new DirectReader(source), size, { decodeStrings: false });
    const makeFolder = folderMaker();
    const rest = pauseMaker();
    const takeRoom = roomIn(folder);
    for await (const entry of zip.eachEntry()) {
      entry.fileName = nameOfEntry(entry);
      refuseUnknown(entry);
      const target = join(folder, entry.fileName);
      const isFolder = entry.fileName.endsWith('/');
      makeFolder(isFolder ? target : dirname(target));
      if (isFolder) continue;
      const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
      const pieces = piecesOf(source, fileDataStart, entry.compressedSize);
      await unpackFile(entry, pieces, target, { rest, takeRoom });
    }
  } finally {
    closeSync(source);
  }
}

class DirectReader extends RandomAccessReader {
  constructor(private readonly file: number) {
    super();
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    done: (error: Error | null) => void,
  ): void {
    const read = readSync(this.file, target, offset, length, position);
    done(read < length ? new Error('the archive ends too early') : null);
  }
}

function folderMaker(): (path: string) => void {
  const made = new Set<string>();
  return path => {
    if (!made.has(path)) mkdirSync(path, { recursive: true });
    made.add(path);
  };
}

function pauseMaker(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < LONGEST_BLOCK) return undefined;
    return nextTurn().then(() => {
      since = performance.now();
    });
  };
}

function refuseUnknown(entry: Entry): void {
  const { fileName, externalFileAttributes, compressionMethod } = entry;
  if (hasTooLongName(fileName)) throw new Error('a name in the archive is too long for any system');
  if (((externalFileAttributes >>> 16) & FILE_TYPE) === LINK) {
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
  { rest, takeRoom }: { rest: () => Promise<void> | undefined; takeRoom: (size: number) => void },
): Promise<void> {
  const rights = (entry.externalFileAttributes >>> 16) & 0o777 || 0o666;
  // Always writable: Windows can't replace a read-only file, and some files of a package are changed after unpacking.
  const file = openSync(target, 'w', rights | 0o200);
  let checksum = 0;
  const write = (piece: Buffer) => {
    takeRoom(piece.length);
    checksum = crc32(piece, checksum);
    for (let from = 0; from < piece.length; ) from += writeSync(file, piece, from);
  };
  try {
    const inflater = entry.compressionMethod === DEFLATED ? new InflateRaw(INFLATE) : undefined;
    inflater?.on('data', write);
    for (const piece of pieces) {
      if (inflater) inflater.write(piece);
      else write(piece);
      await rest();
    }
    inflater?.end();
  } finally {
    closeSync(file);
  }
  if (checksum !== entry.crc32) throw new Error(`"${entry.fileName}" is damaged`);
}

/** Reads a part of a file in pieces. They share one buffer, so a piece is valid only until the next one is read. */
function* piecesOf(file: number, start: number, length: number): Iterable<Buffer> {
  const buffer = Buffer.allocUnsafe(Math.min(PIECE, length));
  const end = start + length;
  for (let position = start; position < end; ) {
    const read = readSync(file, buffer, 0, Math.min(buffer.length, end - position), position);
    if (read === 0) throw new Error('the archive ends too early');
    yield buffer.subarray(0, read);
    position += read;
  }
}
