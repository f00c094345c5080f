/** Serves a file as a content network does, or in one of the ways in which such a network fails. */
import { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { ServiceAnswer, ServiceRequest } from './server';

export interface FileFaults {
  /** Answers this status and no file. */
  status?: number;
  /** Answers this many requests for a file with 503, and gives the file to later ones. */
  failFirst?: number;
  /** Only this host has the files; the others answer 503. */
  onlyHost?: string;
  /** Bytes a second. */
  speed?: number;
  /** Breaks off every answer after this many bytes. */
  cutAfter?: number;
  /** Sends nothing more after this many bytes, and leaves the connection open. */
  silentAfter?: number;
  ignoresRanges?: boolean;
  /** The first byte is wrong, and with it the digest. */
  wrongDigest?: boolean;
  /** Answers with an HTML page instead of the file, as the sign-in page of a hotel's network. */
  notZip?: boolean;
  /** Answers with a JSON error instead of the file, but with the status of a success. */
  error?: boolean;
  /** Sends only the first bytes of the file, this many, whatever range was asked for. */
  piece?: number;
  /** Compresses the file by gzip, although the client hasn't asked for it. */
  packed?: boolean;
  /** The file has another content from the second request on. */
  changes?: boolean;
}

const MAX_CHUNK_SIZE = 64 * 1024;

/** `earlierRequestCount`: how many requests for this file came before. */
export function answerFile(
  file: Buffer,
  request: Pick<ServiceRequest, 'headers' | 'host'>,
  faults: FileFaults = {},
  earlierRequestCount = 0,
): ServiceAnswer {
  if (faults.status) return { status: faults.status, body: 'no such file' };
  if (
    earlierRequestCount < (faults.failFirst ?? 0) ||
    (faults.onlyHost && faults.onlyHost !== request.host)
  ) {
    return { status: 503, body: 'come back later' };
  }
  const content = applyContentFaults(file, faults, earlierRequestCount);
  if (faults.packed) return { headers: { 'content-encoding': 'gzip' }, body: gzipSync(content) };
  if (faults.piece) {
    const headers = { 'content-range': `bytes 0-${faults.piece - 1}/${content.length}` };
    return { status: 206, headers, body: content.subarray(0, faults.piece) };
  }
  const etag = `"${content.length}-${faults.changes ? Math.min(earlierRequestCount, 1) : 0}"`;
  const start = faults.ignoresRanges ? 0 : readRangeStart(request.headers, etag);
  if (start > 0 && start >= content.length) {
    return { status: 416, headers: { 'content-range': `bytes */${content.length}` } };
  }
  return {
    status: start > 0 ? 206 : 200,
    headers: {
      etag,
      'content-type': faults.notZip ? 'text/html' : 'application/octet-stream',
      'content-length': String(content.length - start),
      ...(start > 0 && { 'content-range': `bytes ${start}-${content.length - 1}/${content.length}` }),
    },
    body: Readable.from(sendInChunks(content.subarray(start), faults), {
      objectMode: false,
      highWaterMark: MAX_CHUNK_SIZE,
    }),
  };
}

function applyContentFaults(
  content: Buffer,
  { notZip, error, wrongDigest, changes }: FileFaults,
  earlierRequestCount: number,
): Buffer {
  if (error) return Buffer.from('{"code":403,"msg":"expired"}');
  if (notZip) return Buffer.from('<!doctype html><title>Please sign in</title>');
  if (!wrongDigest && !(changes && earlierRequestCount > 0)) return content;
  const changedContent = Buffer.from(content);
  // Changes the first byte, so that it shows if a client joins the rest of this file to the beginning of the older one.
  changedContent[0]! ^= 1;
  return changedContent;
}

function readRangeStart(headers: Record<string, string>, etag: string): number {
  const validator = headers['if-range'];
  if (validator && validator !== etag) return 0;
  return Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0);
}

async function* sendInChunks(
  content: Buffer,
  { speed, cutAfter, silentAfter }: FileFaults,
): AsyncGenerator<Buffer> {
  const end = Math.min(cutAfter ?? content.length, silentAfter ?? content.length);
  const chunkSize = speed ? Math.max(1, Math.min(MAX_CHUNK_SIZE, Math.ceil(speed / 20))) : MAX_CHUNK_SIZE;
  for (let start = 0; start < end; start += chunkSize) {
    yield content.subarray(start, Math.min(end, start + chunkSize));
    if (speed) await sleep((chunkSize / speed) * 1000);
  }
  if (silentAfter !== undefined && end < content.length) await new Promise(() => {});
  if (end < content.length) throw new Error('broken off, as wished');
}
