import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { request } from 'undici';
import { createDispatcher } from '../../downloads/dispatcher';
import { TransferError } from '../../downloads/transfer-records';
import '../../shell/tools/address-order';

/** The download fails when nothing has arrived for so long. */
const IDLE_LIMIT_MS = 30_000;

const dispatcher = createDispatcher({
  connect: { timeout: IDLE_LIMIT_MS },
  headersTimeout: IDLE_LIMIT_MS,
  bodyTimeout: IDLE_LIMIT_MS,
});

/**
 * Downloads a bundle. Its content will run on this computer, so it has to come over https, and redirects are not
 * followed. Returns whether the server had the bundle. If not, its error page is saved, and can't be unpacked then. Some
 * servers send that page with the status of a success.
 */
export async function downloadBundle(url: string, path: string): Promise<boolean> {
  if (new URL(url).protocol !== 'https:')
    throw new TransferError('refused', `${url} does not begin with https`);
  const { statusCode, headers, body } = await request(url, { dispatcher });
  await pipeline(body, createWriteStream(path));
  return statusCode < 300 && !String(headers['content-type']).startsWith('text/html');
}
