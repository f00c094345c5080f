import { basename, dirname, join } from 'node:path';
import { rm } from '../shell/tools/held-files';
import { transfer } from './transfer';

/** Fetches in the process that calls it: for small files, and for the download process itself. */
export async function fetchFile(
  url: string,
  path: string,
  signal = new AbortController().signal,
): Promise<void> {
  const folder = dirname(path);
  const fileName = basename(path);
  // Always the same, so that the next fetch replaces what a killed client has left. No caller fetches one file twice at
  // the same time.
  const partialName = `${fileName}.part`;
  const context = { report: () => {}, signal };
  // What comes here runs in the service's pages. A server may lead on to plain http, where anybody in the same network could
  // change it.
  const isHttpsOnly = url.startsWith('https:');
  try {
    await transfer({ url, folder, fileName, partialName, override: true, isHttpsOnly }, context);
  } finally {
    await rm(join(folder, partialName), { force: true });
  }
}
