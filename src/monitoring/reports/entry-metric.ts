import { netRequest } from '../../base/http/net-request';
import { GoClassRoomLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { messageOf } from '../../base/tools/failures';
import { apis, runtimeConfig } from '../../config';
import { LocalDataKey } from '../../vocabulary';
import { asRecord } from '../senders/values';

/** Tells the service that the student has begun to enter a class. Never rejects. */
export async function markGoClassPoint(
  courseId?: string | number,
  lessonId?: string | number,
): Promise<void> {
  try {
    const answer = await netRequest(apis.LOG_METRIC, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(createEntryRecord(courseId, lessonId)),
    });
    GoClassRoomLog.debug('打点成功', await answer.json());
  } catch (error) {
    GoClassRoomLog.error('打点失败', messageOf(error));
  }
}

function createEntryRecord(courseId?: string | number, lessonId?: string | number) {
  return {
    name: 'EnterRoom_Start',
    type: 0,
    time: Date.now(),
    traceId: '',
    uid: Number(asRecord(localData.get(LocalDataKey.APP_INFO)).uid) || 0,
    sysPlat: runtimeConfig.appOs === 'win_stu' ? 'windows' : 'mac',
    vcname: runtimeConfig.appVersion,
    appID: runtimeConfig.appId,
    isMixRoom: 1,
    isOfflineLocal: 0,
    courseId: Number(courseId) || 0,
    lessonId: Number(lessonId) || 0,
    vccode: runtimeConfig.appVersionCode,
    systemVersion: runtimeConfig.appSystemVersion,
  };
}
