/**
 * Pages don't always wait for an answer: they delete a picture, and at once save the next one under its name. So whatever
 * concerns a path waits for the earlier changes of it and of the folders around it. Other files don't wait, because a drive
 * may be slow, or never answer.
 */
import { writeFile } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { makeFolder } from '../../base/files/file-system';
import { pathStrFormat } from '../../base/tools/path-format';

/** The changes that are under way. */
const changes = new Set<{ key: string; whenDone: Promise<unknown> }>();

/** The key of a folder begins those of its files. On Windows, capitals make no difference. */
const keyOf = (path: string): string => join(pathStrFormat(String(path)), sep).toLowerCase();

/** `withContent`: also for those of all that is in the folder. */
export async function waitForChanges(path: string, { withContent = false } = {}): Promise<void> {
  const key = keyOf(path);
  const earlierChanges = [...changes].filter(
    other => key.startsWith(other.key) || (withContent && other.key.startsWith(key)),
  );
  await Promise.all(earlierChanges.map(({ whenDone }) => whenDone));
}

/** `work` must not wait for changes itself: it would wait for its own end. */
export async function changeInOrder<Result>(
  path: string,
  work: () => Promise<Result>,
  extent?: { withContent: boolean },
): Promise<Result> {
  const result = waitForChanges(path, extent).then(work);
  const change = { key: keyOf(path), whenDone: result.catch(() => {}) };
  changes.add(change);
  try {
    return await result;
  } finally {
    changes.delete(change);
  }
}

/** The folder is made when it isn't there. */
export function saveInOrder(
  path: string,
  content: string | Uint8Array,
  options?: { encoding?: BufferEncoding },
): Promise<void> {
  return changeInOrder(path, async () => {
    await makeFolder(dirname(path));
    await writeFile(path, content, options);
  });
}
