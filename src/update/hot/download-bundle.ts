import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { Agent, request } from 'undici';
import { TransferError } from '../../downloads/transfer-records';

/** The download fails when nothing has arrived for so long. Milliseconds. */
const SILENCE = 30_000;

const dispatcher = new Agent({
  connect: { timeout: SILENCE },
  headersTimeout: SILENCE,
  bodyTimeout: SILENCE,
});

/**
 * Fetches what will run on this computer: over https, and from nowhere else than the service has said. Whatever is
 * answered becomes the file, since a page in the bundle's place shows when it is unpacked.
 */
export async function downloadBundle(url: string, file: string): Promise<void> {
  if (new URL(url).protocol !== 'https:')
    throw new TransferError('refused', `${url} does not begin with https`);
  const { body } = await request(url, { dispatcher });
  await pipeline(body, createWriteStream(file));
}
