/** Whether a package that lies on the disk can be used. Nothing here fails: every outcome is an answer. */
import { stat } from 'node:fs/promises';
import { heavyWork } from '../downloads/heavy-work';
import { ICheckerStatus } from '../vocabulary';

export interface CheckResult {
  status: ICheckerStatus;
  /** Empty for a good one. */
  message: string;
}

const DAY_MS = 86_400_000;
/** In days. Older zips are fetched anew. */
export const ZIP_EXPIRES = 60;

const toFailure = (message: string): CheckResult => ({ status: ICheckerStatus.FAIL, message });
const GOOD: CheckResult = { status: ICheckerStatus.SUCCESS, message: '' };

export async function FILE_SIZE_CHECKER(path: string | undefined): Promise<CheckResult> {
  if (!path) return toFailure('pathStr not found');
  try {
    const stats = await stat(path);
    if (!stats.isFile()) return toFailure('file not found');
    return stats.size > 0 ? GOOD : toFailure('file is Empty');
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    return toFailure(['ENOENT', 'ENOTDIR'].includes(code) ? 'file not found' : 'find file error');
  }
}

/** Whether the file is older than so many days, or can't be looked at. */
export async function CHECK_FILE_MTIME(path: string, days: number): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined);
  return !stats || stats.mtimeMs + days * DAY_MS < Date.now();
}

export async function CHECK_ZIP_MD5(path: string, md5: string | undefined): Promise<CheckResult> {
  const presence = await FILE_SIZE_CHECKER(path);
  if (presence.status !== ICheckerStatus.SUCCESS) return presence;
  if (await CHECK_FILE_MTIME(path, ZIP_EXPIRES)) return toFailure('File expired');
  const actualDigest = await heavyWork.run('digest', path).catch(() => 'error');
  return actualDigest === md5
    ? GOOD
    : { status: ICheckerStatus.NOEQUAL, message: describeWrongDigest(path, md5, actualDigest) };
}

export const describeWrongDigest = (path: string, expected: string | undefined, actual: string) =>
  `MD5校验失败：${expected}!== ${actual} (${path})`;
