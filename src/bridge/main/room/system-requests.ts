import { IPCEvent } from '../../../base/events/event-bus';
import { FeLog } from '../../../base/log/logger';
import { localData } from '../../../base/store/local-data';
import { appState, STATE } from '../../../base/store/state-hub';
import { stateKeyOf } from '../../../base/store/state-keys';
import { idleStateCheck } from '../../../base/tools/idle-state';
import { containerManager } from '../../../classroom';
import { getAllPathConfig, studentAppConfig } from '../../../config';
import { markPointInstance } from '../../../monitoring/reports/reports';
import { systemAdapter } from '../../../monitoring/system/system';
import { grayControl } from '../../../settings/gray-control';
import { within } from '../../../shell/tools/time-limit';
import { LocalDataKey, OSKAL_KEY } from '../../../vocabulary';
import type { PageFileRequest, systemRequests } from '../../../vocabulary/contracts/second-generation';
import { executeMethod } from './execute-methods';
import { AnswerMembers, enveloped, type RoomHandlers } from './room-call';

/** No page waits longer for a disk. */
const DISK_LIMIT_MS = 2000;

/** For answers that don't repeat the request's arguments, and have "" as data after a failure. */
const emptyEnvelope = { arg: 'empty', fallback: '' } as const;

export const systemHandlers: RoomHandlers<typeof systemRequests> = {
  EV2IsNetWorkAlive: enveloped(async () => ({ isAlive: Boolean(await systemAdapter.checkNetWork()) }), {
    rejectsOnFailure: true,
  }),
  EV2IsSystemIdle: enveloped(async (_, options) => ({
    isIdle: await idleStateCheck.checkIdleState(options?.idleThreshold),
  })),
  GetAppInfo: enveloped(() => factsOrError(appInformation, '获取APP信息失败')),
  EV2GetOSVersion: enveloped(() => factsOrError(classroomSystemVersion, '版本号检测获取参数失败')),
  EV2ApmSwitchMatch: enveloped(
    () => new AnswerMembers({ apmSwitchMatchData: grayControl.queryGrayConfig(OSKAL_KEY.TUVOAPMSWITCHELE) }),
  ),
  EV2GetBaseOrigin: enveloped(() => studentAppConfig._get('appHost'), emptyEnvelope),
  GetPCPathConfig: enveloped(getAllPathConfig, { arg: 'empty' }),

  PCGetMemoryData: enveloped((_, { key }) => appState.getState(stateKeyOf(key)), emptyEnvelope),
  PCSetMemoryData: enveloped((_, { key, value }) => {
    appState.setState(stateKeyOf(key), value as never);
    return 0;
  }, emptyEnvelope),
  EV2FeStorageLocalData: enveloped((_, file) => useFrontEndFile(file)),
  EV2MarkPoint: enveloped(
    (_, { type, data }) => markPointInstance.handleMarkPoint(type, data),
    emptyEnvelope,
  ),
  EV2logcat: enveloped((_, record) => {
    FeLog.info(`【logcat action】 ${JSON.stringify(record)}`, 'fe/logcat');
  }),

  EV2RealTimeClient: (_, order) => {
    IPCEvent.emit('realTimeClient', order);
    return true;
  },
  hookFinished: ({ event }, report) => containerManager._callHookFinished(event.page, report),
  recoverFinished: ({ event }) => containerManager._callRecoverFinished(event.page),
  EV2ExecuteMethod: enveloped((_, { method, options }) => executeMethod(method, options), {
    arg: 'empty',
    fallback: null,
  }),
};

/** Returns the facts that `read` finds. If they aren't known yet, returns error number 2 with the text `failure`. */
function factsOrError<Facts>(read: () => Facts, failure: string): Facts | AnswerMembers {
  try {
    return read();
  } catch {
    console.log(failure);
    return new AnswerMembers({ errNo: 2, errMsg: failure });
  }
}

function systemInformation(): Record<string, unknown> {
  const system = appState.getState(STATE.APP.QEL_SYS_INFO);
  if (!system) throw new Error('the system is not known yet');
  return system;
}

function appInformation(): Record<string, unknown> {
  const { systemTypeName } = systemInformation();
  const uid = appState.getState(STATE.USER.UID);
  return {
    ...studentAppConfig._config,
    uid,
    systemTypeName,
    na__qel_source__: studentAppConfig._get('appId'),
  };
}

/** `versionCode` is the client's, not the system's, once the system's information has been read. Pages expect that. */
function classroomSystemVersion() {
  const system = appState.getState(STATE.APP.QEL_SYS_INFO);
  const storedInfo = localData.get(LocalDataKey.APP_INFO) as Record<string, unknown> | undefined;
  if (!system && !storedInfo) throw new Error('the system is not known yet');
  const { systemVersion: version } = (system?.SystemInfo ?? {}) as { systemVersion?: unknown };
  return {
    name: 'RetOSVersion',
    versionCode: system?.versionCode || storedInfo?.systemVersionCode,
    versionName: version || storedInfo?.systemVersionName,
  };
}

/**
 * Reads, writes or deletes a page's file, which is an entry of the store with the prefix "FE_". A write is answered
 * only when it is on the disk, because pages rely on it, for example on the note that the child has handed in the work.
 */
async function useFrontEndFile(file: PageFileRequest): Promise<unknown> {
  const key = `FE_${file.name}`;
  console.log('feStorageLocalData', file.type, key);
  if (file.type === 'read') return localData.get(key);
  if (file.type === 'write') {
    localData.set(key, file);
    await within(localData.save(), DISK_LIMIT_MS);
  } else if (file.type === 'delete') localData.del(key);
  else throw new Error('type is error');
  return undefined;
}
