import { existsSync } from 'node:fs';
import { readJSON, writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { isDiskFull } from '../../downloads/transfer-records';
import { diffMd5 } from './check-bundle';
import type { HotUpdateError } from './hot-update-error';
import { removeIfPossible } from './remove';
import { replaceArchive } from './replace-archive';
import { type HotUpdateResult, resourcePaths, toJsonText } from './resources';
import { WorkerLog } from './worker-log';

/**
 * Puts a staged update in place on Windows, in a program of its own, when the client quits. The client needn't have
 * ended yet, because it doesn't keep its archive open.
 */
export async function finishHotUpdate(folder: string): Promise<void> {
  const { staged, result: resultPath } = resourcePaths(folder);
  // Another helper has done it already, for example when the student has quit twice.
  if (!existsSync(staged)) return;
  const startedAt = Date.now();
  const log = new WorkerLog();
  const failureFields = await putInPlace(folder, log);
  // Deleted after a failure too, because otherwise every start would try it again.
  await removeIfPossible(staged, log);
  // The next client may have read the result by now.
  if (!existsSync(resultPath)) return;
  const result = (await readJSON(resultPath)) as HotUpdateResult;
  await writeWhole(
    resultPath,
    toJsonText({ ...result, ...failureFields, replaceTime: Date.now() - startedAt, winLogList: log.entries }),
  );
}

/** Returns what a failure adds to the result. */
async function putInPlace(folder: string, log: WorkerLog): Promise<Partial<HotUpdateResult>> {
  try {
    // Checked once more: a power cut may have damaged the files since they were staged.
    const manifest = await diffMd5(resourcePaths(folder).staged, log);
    await replaceArchive(folder, manifest, log);
    return {};
  } catch (error) {
    const { code, cause } = error as HotUpdateError;
    log.error(`${code}: ${messageOf(cause)}`);
    return { isSuccess: false, msg: code, ...(isDiskFull(cause) && { isDiskFull: true }) };
  }
}
