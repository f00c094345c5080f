import { release, type } from 'node:os';
import { TracingLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { isMac } from '../../base/tools/environment';
import { messageOf } from '../../base/tools/failures';
import { runtimeConfig } from '../../config';
import { postReport, REPORT_KINDS } from './collector';

/** Milestones in the client's life. */
export const TrackingPoint = {
  /** 1 online, -1 offline. */
  CheckNetworkResult: 'checknetworkresult',
  /** Average time of the sites that answered, in milliseconds. */
  CheckNetworkHttp: 'checknetworkrhttp',
  /** 1 the system path is complete, -1 entries are missing. */
  WindowsSysPath: 'windowssyspath',
  LaunchResult: 'launchresult',
  /** Seconds since the shell was ready. */
  LaunchTime: 'launchtime',
  BeforeClassResult: 'beforeclassresult',
  BeforeClassTime: 'beforeclasstime',
  AppUpgradeResult: 'appupgraderesult',
  CoursewareResult: 'coursewareresult',
} as const;

export class TrackService {
  log(pointName: string, value: unknown): void {
    const record = { ...collectCommonFields(), [pointName]: asText(value) };
    TracingLog.debug(`[链路埋点上报参数 -  ${pointName}]`, record);
    void postReport(REPORT_KINDS.tracking, record, {
      onSuccess: answer => TracingLog.debug('[链路埋点]上报成功：', answer),
      onRefusal: answer => TracingLog.error('[链路埋点]上报失败：', answer),
      onFailure: error => TracingLog.error('[链路埋点]上报异常：', messageOf(error)),
    });
  }
}

export const tracingInstance = new TrackService();

function collectCommonFields(): Record<string, unknown> {
  return {
    an: runtimeConfig.appName,
    uid: appState.getState(STATE.USER.UID),
    lessonid: String(appState.getState(STATE.ROOM.LESSON_ID) || 0),
    courseid: String(appState.getState(STATE.ROOM.COURSE_ID) || 0),
    av: String(runtimeConfig.appVersion),
    vc: String(runtimeConfig.appVersionCode),
    sysmodel: toSystemName(type(), release()),
    sysname: isMac ? 'macOS' : 'windows',
    timecr: String(Date.now()),
  };
}

/** "Windows10" for every 10.x, "Windows6" for 6.1. */
export function toSystemName(osType: string, osRelease: string): string {
  return osType.replace('_NT', '') + osRelease.slice(0, 2).replace('.', '');
}

const asText = (value: unknown) =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value);
