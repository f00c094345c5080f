import { downloadFile } from '../download-file';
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

async function store(url: string, root: string, name: string): Promise<string> {
  const file = pathBelow(root, decodeURIComponent(name));
  if (!file) throw new Error(`${name} leads out of the module`);
  await downloadFile(url, file);
  return file;
}
