import { IpcLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { endpoints } from '../../config';
import { healthInstance } from '../../monitoring/reports/reports';
import { LocalDataKey } from '../../vocabulary';

export interface SystemVersion {
  versionCode: unknown;
  versionName: unknown;
}

/** The operating system's version, from this run or else as stored by an earlier one. Undefined if neither knows it. */
export function readSystemVersion(): SystemVersion | undefined {
  const system = appState.getState(STATE.APP.QEL_SYS_INFO);
  const storedInfo = localData.get(LocalDataKey.APP_INFO) as Record<string, unknown> | undefined;
  if (!system && !storedInfo) return undefined;
  return {
    versionCode: system?.systemVersionCode || storedInfo?.systemVersionCode,
    versionName: system?.systemVersion || storedInfo?.systemVersionName,
  };
}

let currentPing: ReturnType<typeof pingBoth> | undefined;

/**
 * Pings the courseware's server, then the service's site. Later health reports contain the results. Pages that ask
 * meanwhile get the same answer.
 */
export function pingService() {
  currentPing ??= pingBoth().finally(() => {
    currentPing = undefined;
  });
  return currentPing;
}

async function pingBoth() {
  const coursewarePing = await healthInstance.ping(endpoints.pingCourseware);
  appState.setState(STATE.PERFORMANCE.PING_CDN_PKT_LOSS, coursewarePing.lost);
  appState.setState(STATE.PERFORMANCE.PING_CDN_AVG_TIME, coursewarePing.time);
  const sitePing = await healthInstance.ping(endpoints.pingWeb);
  appState.setState(STATE.PERFORMANCE.PING_HOST_PKT_LOSS, sitePing.lost);
  appState.setState(STATE.PERFORMANCE.PING_HOST_AVG_TIME, sitePing.time);
  IpcLog.info('v1', '课前网络ping操作完成, cdn结果', coursewarePing, 'qel结果', sitePing);
  return sitePing;
}
