import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { dateFormat } from '../../base/tools/dates';
import { APP_USER_LOCAL_Crash_LOG_PATH, apis, endpoints, runtimeConfig } from '../../config';
import { LocalDataKey } from '../../vocabulary';
import { asRecord } from '../senders/values';

export type CrashParameters = ReturnType<typeof crashParameters>;

/** Goes with every dump: the client, the student and the kind of process, a `CrashType` or "renderer". */
export function crashParameters(type: string) {
  const {
    appName = '',
    appVersion = '',
    appVersionCode = '',
    appOs,
    apmAppId,
    apmAppName,
    envType = 'Release',
  } = runtimeConfig;
  /** The stored user, who may differ while the first sign-in is under way. */
  const trueUid = String(asRecord(localData.get(LocalDataKey.APP_INFO)).uid ?? '0');
  const system = localData.get(LocalDataKey.SYSTEM_TYPE) ?? 'defwin7';
  const time = dateFormat(undefined, 'YYYY-MM-DD_HH:mm:ss');
  return {
    url: apis.CRASH,
    type: 'crash',
    uid: trueUid || String(appState.getState(STATE.USER.UID) || ''),
    version: `${appVersion}_${appVersionCode}`,
    source: appOs,
    logId: `${appName}_electron${time}_${trueUid}_${system}_${type}`,
    trueUid,
    did: trueUid,
    isUpLoad: envType === 'Release',
    uploadCrash: true,
    appName,
    isdebug: false,
    /** The outside service that collects dumps too. */
    host: endpoints.crashCollector,
    channel: 'website',
    rootPath: APP_USER_LOCAL_Crash_LOG_PATH as string,
    apmAppId,
    identifier: apmAppName ?? appName,
    crash_type: type,
  };
}
