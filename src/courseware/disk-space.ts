import { freeMegabytes, GetDiskList } from '../base/files/free-space';
import { isWindows } from '../base/tools/environment';
import { APP_USER_LOCAL_TEMP_PATH } from '../config';
import { MINI_TEMP_DISK_SIZE } from '../vocabulary';

/** Free megabytes on the drive of this letter; by default, and where drives have no letters, on that of the packages. */
export async function getDiskSize(drive?: string): Promise<number> {
  if (!drive || !isWindows) return freeMegabytes(APP_USER_LOCAL_TEMP_PATH);
  const drives = await GetDiskList();
  return drives[`${drive.toUpperCase()}:\\`]?.available ?? 0;
}

/** Whether so many megabytes are free. A drive that can't be read counts as having `MINI_TEMP_DISK_SIZE` free. */
export async function checkDiskSpace(neededMegabytes?: number, drive?: string): Promise<boolean> {
  const freeMB = (await getDiskSize(drive)) || MINI_TEMP_DISK_SIZE;
  return neededMegabytes ? freeMB > neededMegabytes : freeMB >= MINI_TEMP_DISK_SIZE;
}
