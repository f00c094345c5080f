import { commonData } from '../../base/class-data/common-data';
import { GoClassRoomLog } from '../../base/log/logger';
import { getDiskSize } from '../../courseware/disk-space';
import { grayControl } from '../../settings/gray-control';
import type { RoomUrlArguments } from '../rooms/room-request';
import type { RoomKind } from './room-kinds';

/** With less free space, nothing is fetched ahead. */
const MIN_DISK_SPACE_MB = 1024;

/** Whether this student's computer fetches courseware ahead at all. */
export async function shouldEnablePreDownload(
  { label, grayKey }: Pick<RoomKind, 'label' | 'grayKey'>,
  urlArguments: RoomUrlArguments,
): Promise<boolean> {
  const switchValue = grayControl.queryGrayConfig(grayKey);
  if (!switchValue || urlArguments.isTeacher || commonData.getLowDevice()) {
    GoClassRoomLog.info(
      `[${label}预下载]: 开关未打开或设备不支持，不开启课件预下载 gray=${switchValue} ${JSON.stringify(urlArguments)}`,
    );
    return false;
  }
  if ((await getDiskSize()) > MIN_DISK_SPACE_MB) return true;
  GoClassRoomLog.info(`[${label}预下载]: 磁盘空间不足1024MB，不开启课件预下载`);
  return false;
}
