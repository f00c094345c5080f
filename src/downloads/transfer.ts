/**
 * The transfer engine: brings one file from an address to the disk, in whatever process it is called. The file gets its
 * name when it is whole; until then it is a partial file beside, from which a later transfer can go on.
 */
import { createWriteStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { makeFolder } from '../base/files/file-system';
import type { TaskContext } from '../base/tools/remote-tasks';
import { rename, rm } from '../shell/tools/held-files';
import type { GrowingDigest } from './digest';
import { findFreeName, nameFromResponse } from './file-names';
import { type FileResponse, requestFile } from './file-response';
import {
  type TransferEnd,
  TransferError,
  type TransferReport,
  type TransferRequest,
  type TransferStats,
  toTransferError,
} from './transfer-records';

export interface TransferContext extends TaskContext<TransferReport> {
  /** Needed for files with a digest only. */
  createDigest?(path: string): GrowingDigest;
}

/** Bytes that are written in one go. */
const WRITE_BLOCK_SIZE = 1024 * 1024;
const PROGRESS_INTERVAL_MS = 500;

export async function transfer(request: TransferRequest, context: TransferContext): Promise<TransferEnd> {
  const partialPath = join(request.folder, request.partialName);
  const growingDigest = request.digest ? context.createDigest?.(partialPath) : undefined;
  try {
    await makeFolder(request.folder);
    // Without a digest or a validator there is no way to tell whether the part on the disk is from the same file.
    const existingBytes = request.digest || request.validator ? await sizeOf(partialPath) : 0;
    const response = await requestFile(request, existingBytes, context.signal);
    const size = await receive(response, partialPath, request, context, growingDigest);
    if (growingDigest) await checkDigest(await growingDigest.end(size), request.digest!, partialPath);
    const requestedName = request.fileName || nameFromResponse(response.disposition, request.url);
    const fileName = request.override ? requestedName : await findFreeName(request.folder, requestedName);
    const filePath = join(request.folder, fileName);
    await makeFolder(dirname(filePath));
    await rename(partialPath, filePath);
    return { filePath, fileName, totalSize: size, onDiskSize: size, downloadedSize: size - response.start };
  } catch (error) {
    const failure = toTransferError(error);
    // Frees the disk again: on a full one the client couldn't even store its settings.
    if (failure.kind === 'diskFull') await rm(partialPath, { force: true });
    throw failure;
  } finally {
    await growingDigest?.drop();
  }
}

/** Returns the size of the whole file. */
async function receive(
  { start, total, validator, body }: FileResponse,
  partialPath: string,
  request: TransferRequest,
  { report }: TransferContext,
  growingDigest?: GrowingDigest,
): Promise<number> {
  const meter = new ProgressMeter(start, total, request.progressInterval ?? PROGRESS_INTERVAL_MS);
  report({ started: { ...meter.takeStats(start), validator } });
  if (!body) return start;
  const file = createWriteStream(partialPath, {
    flags: start > 0 ? 'r+' : 'w',
    start,
    highWaterMark: WRITE_BLOCK_SIZE,
    // A file with a digest is checked before each use. One without has to be on the disk before it gets its name.
    flush: !request.digest,
  });
  let readError: unknown;
  await pipeline(async function* () {
    let receivedBytes = start;
    try {
      for await (const piece of body) {
        yield piece;
        receivedBytes += piece.length;
        growingDigest?.followTo(start + file.bytesWritten);
        if (meter.isDue()) report({ progress: meter.takeStats(receivedBytes) });
      }
    } catch (error) {
      // What has come until now is still written.
      readError = error;
    }
  }, file);
  if (readError) throw readError;
  const size = start + file.bytesWritten;
  if (total > 0 && size !== total) {
    throw new TransferError('network', `${size} of ${total} bytes have come`);
  }
  report({ progress: meter.takeStats(size) });
  return size;
}

async function checkDigest(actualDigest: string, expectedDigest: string, partialPath: string): Promise<void> {
  if (actualDigest === expectedDigest) return;
  // No part of the file can be used. The next transfer has to start from the beginning.
  await rm(partialPath, { force: true });
  throw new TransferError('digest', `the file's digest is ${actualDigest}`, actualDigest);
}

const sizeOf = async (path: string): Promise<number> => (await stat(path).catch(() => undefined))?.size ?? 0;

/** Measures the speed from one report to the next. */
class ProgressMeter {
  private lastReportTime = performance.now();

  constructor(
    private reportedBytes: number,
    private readonly total: number,
    private readonly intervalMs: number,
  ) {}

  isDue(): boolean {
    return performance.now() - this.lastReportTime >= this.intervalMs;
  }

  takeStats(downloaded: number): TransferStats {
    const now = performance.now();
    const speed = Math.round(
      ((downloaded - this.reportedBytes) * 1000) / Math.max(1, now - this.lastReportTime),
    );
    this.lastReportTime = now;
    this.reportedBytes = downloaded;
    const progress = this.total > 0 ? Math.min(100, (downloaded / this.total) * 100) : 0;
    return { total: this.total, downloaded, progress, speed };
  }
}
