/** Files that are complete as soon as they appear under their name. */
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';

export function writeWhole(file: string, text: string): Promise<void> {
  return inPlace(file, part => writeFile(part, text));
}

/** Fetches past the request chain; only a complete answer with a good status is kept. */
export async function downloadFile(url: string, file: string): Promise<void> {
  const response = await fetch(url);
  const { body } = response;
  if (!response.ok || !body) throw new Error(`${url} answered ${response.status}`);
  await inPlace(file, part => pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(part)));
}

async function inPlace(file: string, write: (part: string) => Promise<void>): Promise<void> {
  const part = `${file}.part`;
  await mkdir(dirname(file), { recursive: true });
  try {
    await write(part);
    await rename(part, file);
  } finally {
    await rm(part, { force: true });
  }
}
