/** Serves a file as a content network does, or in one of the ways in which such a network fails. */
import { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { ServiceAnswer, ServiceRequest } from './server';

export interface FileFaults {
  /** Answers this status and no file. */
  status?: number;
  /** The first so many requests for a file get 503. */
  failFirst?: number;
  /** Only this host has the files; the others answer 503. */
  onlyHost?: string;
  /** Bytes a second. */
  speed?: number;
  /** Every answer breaks off after so many bytes. */
  cutAfter?: number;
  /** Nothing more comes after so many bytes, and the connection stays open. */
  silentAfter?: number;
  ignoresRanges?: boolean;
  /** The first byte is wrong, and with it the digest. */
  wrongDigest?: boolean;
  /** Answers with an HTML page instead of the file, as the sign-in page of a hotel's network. */
  notZip?: boolean;
  /** Answers with a JSON error instead of the file, but with the status of a success. */
  error?: boolean;
  /** Only so many bytes of the file, whatever was asked for. */
  piece?: number;
  /** Compressed by gzip, although the client hasn't asked for it. */
  packed?: boolean;
  /** From the second request on the file has another content. */
  changes?: boolean;
}

const PIECE = 64 * 1024;

/** `earlier`: how often this file was asked for before. */
export function answerFile(
  whole: Buffer,
  request: Pick<ServiceRequest, 'headers' | 'host'>,
  faults: FileFaults = {},
  earlier = 0,
): ServiceAnswer {
  if (faults.status) return { status: faults.status, body: 'no such file' };
  if (earlier < (faults.failFirst ?? 0) || (faults.onlyHost && faults.onlyHost !== request.host)) {
    return { status: 503, body: 'come back later' };
  }
  const content = spoiled(whole, faults, earlier);
  if (faults.packed) return { headers: { 'content-encoding': 'gzip' }, body: gzipSync(content) };
  if (faults.piece) {
    const headers = { 'content-range': `bytes 0-${faults.piece - 1}/${content.length}` };
    return { status: 206, headers, body: content.subarray(0, faults.piece) };
  }
  const etag = `"${content.length}-${faults.changes ? Math.min(earlier, 1) : 0}"`;
  const from = faults.ignoresRanges ? 0 : firstByte(request.headers, etag);
  if (from > 0 && from >= content.length) {
    return { status: 416, headers: { 'content-range': `bytes */${content.length}` } };
  }
  return {
    status: from > 0 ? 206 : 200,
    headers: {
      etag,
      'content-type': faults.notZip ? 'text/html' : 'application/octet-stream',
      'content-length': String(content.length - from),
      ...(from > 0 && { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}` }),
    },
    body: Readable.from(pieces(content.subarray(from), faults), { objectMode: false, highWaterMark: PIECE }),
  };
}

function spoiled(
  content: Buffer,
  { notZip, error, wrongDigest, changes }: FileFaults,
  earlier: number,
): Buffer {
  if (error) return Buffer.from('{"code":403,"msg":"expired"}');
  if (notZip) return Buffer.from('<!doctype html><title>Please sign in</title>');
  if (!wrongDigest && !(changes && earlier > 0)) return content;
  const other = Buffer.from(content);
  // Changes the first byte, so that it shows if a client joins the rest of this file to the beginning of the older one.
  other[0]! ^= 1;
  return other;
}

function firstByte(headers: Record<string, string>, etag: string): number {
  const validator = headers['if-range'];
  if (validator && validator !== etag) return 0;
  return Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0);
}

async function* pieces(
  content: Buffer,
  { speed, cutAfter, silentAfter }: FileFaults,
): AsyncGenerator<Buffer> {
  const end = Math.min(cutAfter ?? content.length, silentAfter ?? content.length);
  const size = speed ? Math.max(1, Math.min(PIECE, Math.ceil(speed / 20))) : PIECE;
  for (let from = 0; from < end; from += size) {
    yield content.subarray(from, Math.min(end, from + size));
    if (speed) await sleep((size / speed) * 1000);
  }
  if (silentAfter !== undefined && end < content.length) await new Promise(() => {});
  if (end < content.length) throw new Error('broken off, as wished');
}
