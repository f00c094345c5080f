import { pathBelow } from '../local-files';

/** The fetches that are running, by the file that they write: addresses of one file may differ in their query. */
const runningFetches = new Map<string, Promise<void>>();

/** Fetches a file of a module's version that is not there, and returns its path. Calls for one file share a fetch. */
export async function fetchMissingFile(url: string, root: string, name: string): Promise<string> {
  const filePath = pathBelow(root, decodeURIComponent(name));
  if (!filePath) throw new Error(`${name} leads out of the module`);
  if (!runningFetches.has(filePath)) {
    runningFetches.set(
      filePath,
      fetchTo(filePath, url).finally(() => runningFetches.delete(filePath)),
    );
  }
  await runningFetches.get(filePath);
  return filePath;
}

/** The code for downloads is large, and few starts need it in this process. */
async function fetchTo(filePath: string, url: string): Promise<void> {
  const { fetchFile } = await import('../../downloads/fetch-file');
  await fetchFile(url, filePath);
}
