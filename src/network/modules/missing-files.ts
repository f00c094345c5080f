import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { pathBelow } from '../local-files';

const running = new Map<string, Promise<string>>();

/** Fetches a file of a module's version that is not there, and answers its path. Askers for one file share a fetch. */
export function fetchMissing(url: string, root: string, name: string): Promise<string> {
  const known = running.get(url);
  if (known) return known;
  const fetching = store(url, root, name).finally(() => running.delete(url));
  running.set(url, fetching);
  return fetching;
}

/** Only a whole file appears under its name. */
async function store(url: string, root: string, name: string): Promise<string> {
  const file = pathBelow(root, decodeURIComponent(name));
  if (!file) throw new Error(`${name} leads out of the module`);
  const response = await fetch(url);
  if (!response.ok || !response.body) throw new Error(`${url} answered ${response.status}`);
  await mkdir(dirname(file), { recursive: true });
  const part = `${file}.part`;
  try {
    await pipeline(Readable.fromWeb(response.body), createWriteStream(part));
    await rename(part, file);
    return file;
  } finally {
    await rm(part, { force: true });
  }
}
