import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';

/** Fetches past the request chain. The file is there under its name only after a complete answer with a good status. */
export async function downloadFile(url: string, file: string): Promise<void> {
  const response = await fetch(url);
  const { body } = response;
  if (!response.ok || !body) throw new Error(`${url} answered ${response.status}`);
  const part = `${file}.part`;
  await mkdir(dirname(file), { recursive: true });
  try {
    await pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(part));
    await rename(part, file);
  } finally {
    await rm(part, { force: true });
  }
}
