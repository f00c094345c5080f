import { existsSync } from 'node:fs';
import { readJSON, writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { isDiskFull } from '../../downloads/transfer-records';
import { diffMd5 } from './check-bundle';
import type { HotUpdateError } from './failures';
import { remove } from './remove';
import { replaceArchive } from './replace-archive';
import { type HotUpdateResult, jsonText, resourceFiles } from './resources';
import { WorkerLog } from './worker-log';

/**
 * Ends a hot update on Windows, in a program of its own: the client that has staged it is quitting. It needn't have
 * ended: a running client has its archive closed.
 */
export async function finishHotUpdate(folder: string): Promise<void> {
  const { staged, result: path } = resourceFiles(folder);
  // Somebody else has done it, when the student quits twice.
  if (!existsSync(staged)) return;
  const started = Date.now();
  const log = new WorkerLog();
  const failure = await putInPlace(folder, log);
  // Whatever can't be put in place would be tried at each start.
  await remove(staged, log);
  // The next client may have read the result by now.
  if (!existsSync(path)) return;
  const result = (await readJSON(path)) as HotUpdateResult;
  await writeWhole(
    path,
    jsonText({ ...result, ...failure, replaceTime: Date.now() - started, winLogList: log.entries }),
  );
}

/** Answers what is to be told of a failure. */
async function putInPlace(folder: string, log: WorkerLog): Promise<Partial<HotUpdateResult>> {
  try {
    // It was whole when it was staged. Since then the computer may have lost its power, and parts of the files with it.
    const manifest = await diffMd5(resourceFiles(folder).staged, log);
    await replaceArchive(folder, manifest, log);
    return {};
  } catch (error) {
    const { code, cause } = error as HotUpdateError;
    log.error(`${code}: ${messageOf(cause)}`);
    return { isSuccess: false, msg: code, ...(isDiskFull(cause) && { isDiskFull: true }) };
  }
}
