/**
 * The transfer engine: brings one file from an address to the disk, in whatever process it is called. The file gets its
 * name when it is whole; until then it is a partial file beside, from which a later transfer can go on.
 */
import { createWriteStream } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { TaskContext } from '../base/tools/remote-tasks';
import { rename, rm } from '../shell/tools/held-files';
import { type Answer, openAnswer } from './answer';
import type { GrowingDigest } from './digest';
import { freeName, nameFromAnswer } from './file-names';
import {
  type TransferEnd,
  TransferError,
  type TransferReport,
  type TransferRequest,
  type TransferStats,
  transferError,
} from './transfer-records';

export interface TransferHelp extends TaskContext<TransferReport> {
  /** Needed for files with a digest only. */
  digestOf?(path: string): GrowingDigest;
}

/** Bytes that are written in one go. */
const BLOCK = 1024 * 1024;
const PROGRESS_INTERVAL_MS = 500;

export async function transfer(request: TransferRequest, help: TransferHelp): Promise<TransferEnd> {
  const partial = join(request.folder, request.partialName);
  const digest = request.digest ? help.digestOf?.(partial) : undefined;
  try {
    await mkdir(request.folder, { recursive: true });
    // Without a digest or a validator there is no way to tell whether the part on the disk is from the same file.
    const present = request.digest || request.validator ? await sizeOf(partial) : 0;
    const answer = await openAnswer(request, present, help.signal);
    const size = await receive(answer, partial, request, help, digest);
    if (digest) await compare(await digest.end(size), request.digest!, partial);
    const wanted = request.fileName || nameFromAnswer(answer.disposition, request.url);
    const fileName = request.replaces ? wanted : await freeName(request.folder, wanted);
    const filePath = join(request.folder, fileName);
    await mkdir(dirname(filePath), { recursive: true });
    await rename(partial, filePath);
    return { filePath, fileName, totalSize: size, onDiskSize: size, downloadedSize: size - answer.from };
  } catch (error) {
    const failure = transferError(error);
    // Frees the disk again: on a full one the client couldn't even store its settings.
    if (failure.kind === 'diskFull') await rm(partial, { force: true });
    throw failure;
  } finally {
    await digest?.drop();
  }
}

/** Returns the size of the whole file. */
async function receive(
  { from, total, validator, body }: Answer,
  partial: string,
  request: TransferRequest,
  { report }: TransferHelp,
  digest?: GrowingDigest,
): Promise<number> {
  const pace = new Pace(from, total, request.progressInterval ?? PROGRESS_INTERVAL_MS);
  report({ started: { ...pace.stats(from), validator } });
  if (!body) return from;
  const file = createWriteStream(partial, {
    flags: from > 0 ? 'r+' : 'w',
    start: from,
    highWaterMark: BLOCK,
    // A file with a digest is checked before each use. One without has to be on the disk before it gets its name.
    flush: !request.digest,
  });
  let broken: unknown;
  await pipeline(async function* () {
    let received = from;
    try {
      for await (const piece of body) {
        yield piece;
        received += piece.length;
        digest?.upTo(from + file.bytesWritten);
        if (pace.isDue()) report({ progress: pace.stats(received) });
      }
    } catch (error) {
      // What has come until now is still written.
      broken = error;
    }
  }, file);
  if (broken) throw broken;
  const size = from + file.bytesWritten;
  if (total > 0 && size !== total) {
    throw new TransferError('network', `${size} of ${total} bytes have come`);
  }
  report({ progress: pace.stats(size) });
  return size;
}

async function compare(actual: string, expected: string, partial: string): Promise<void> {
  if (actual === expected) return;
  // No part of the file can be used. The next transfer has to start from the beginning.
  await rm(partial, { force: true });
  throw new TransferError('digest', `the file's digest is ${actual}`, actual);
}

const sizeOf = async (path: string): Promise<number> => (await stat(path).catch(() => undefined))?.size ?? 0;

/** Measures the speed from one report to the next. */
class Pace {
  private since = performance.now();

  constructor(
    private reported: number,
    private readonly total: number,
    private readonly interval: number,
  ) {}

  isDue(): boolean {
    return performance.now() - this.since >= this.interval;
  }

  stats(downloaded: number): TransferStats {
    const now = performance.now();
    const speed = Math.round(((downloaded - this.reported) * 1000) / Math.max(1, now - this.since));
    this.since = now;
    this.reported = downloaded;
    const progress = this.total > 0 ? Math.min(100, (downloaded / this.total) * 100) : 0;
    return { total: this.total, downloaded, progress, speed };
  }
}
