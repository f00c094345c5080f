/**
 * Pages don't always wait for an answer: they delete a picture, and at once save the next one under its name. So whatever
 * concerns a path waits for the earlier changes of it and of the folders around it, and a change also for earlier reads.
 * Other files don't wait, because a drive may be slow, or never answer.
 */
import { writeFile } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { makeFolder } from '../../base/files/file-system';
import { pathStrFormat } from '../../base/tools/path-format';

interface Extent {
  /** Also concerns all that is in the folder. */
  withContent?: boolean;
}

type Kind = 'read' | 'change';

/** What is under way. */
const pendingWork = new Set<{ kind: Kind; key: string; whenDone: Promise<unknown> }>();

/** The key of a folder begins those of its files. On Windows, capitals make no difference. */
const keyOf = (path: string): string => join(pathStrFormat(String(path)), sep).toLowerCase();

/** Reads don't wait for each other. */
async function waitForEarlier(kind: Kind, path: string, { withContent }: Extent = {}): Promise<void> {
  const key = keyOf(path);
  const earlierWork = [...pendingWork].filter(
    other =>
      (kind === 'change' || other.kind === 'change') &&
      (key.startsWith(other.key) || (withContent && other.key.startsWith(key))),
  );
  await Promise.all(earlierWork.map(({ whenDone }) => whenDone));
}

export const waitForChanges = (path: string, extent?: Extent): Promise<void> =>
  waitForEarlier('read', path, extent);

async function runInOrder<Result>(
  kind: Kind,
  path: string,
  work: () => Promise<Result>,
  extent?: Extent,
): Promise<Result> {
  const result = waitForEarlier(kind, path, extent).then(work);
  const pending = { kind, key: keyOf(path), whenDone: result.catch(() => {}) };
  pendingWork.add(pending);
  try {
    return await result;
  } finally {
    pendingWork.delete(pending);
  }
}

/** `work` must not wait for changes itself: it would wait for its own end. */
export const changeInOrder = <Result>(
  path: string,
  work: () => Promise<Result>,
  extent?: Extent,
): Promise<Result> => runInOrder('change', path, work, extent);

/** Later changes wait for this read, in the middle of which they would do harm. */
export const readInOrder = <Result>(path: string, work: () => Promise<Result>): Promise<Result> =>
  runInOrder('read', path, work);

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
