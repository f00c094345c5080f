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

/** How long a page waits for its file to be on the disk. */
const SAVE_LIMIT_MS = 2000;

/** For answers that don't repeat the request's arguments, and have "" as data after a failure. */
const EMPTY_ARG_AND_FALLBACK = { arg: 'empty', fallback: '' } as const;

export const systemHandlers: RoomHandlers<typeof systemRequests> = {
  EV2IsNetWorkAlive: enveloped(async () => ({ isAlive: Boolean(await systemAdapter.checkNetWork()) }), {
    rejectsOnFailure: true,
  }),
  EV2IsSystemIdle: enveloped(async (_, options) => ({
    isIdle: await idleStateCheck.checkIdleState(options?.idleThreshold),
  })),
  GetAppInfo: enveloped(() => readFacts(readAppInfo, '获取APP信息失败')),
  EV2GetOSVersion: enveloped(() => readFacts(readClassroomSystemVersion, '版本号检测获取参数失败')),
  EV2ApmSwitchMatch: enveloped(
    () => new AnswerMembers({ apmSwitchMatchData: grayControl.queryGrayConfig(OSKAL_KEY.TUVOAPMSWITCHELE) }),
  ),
  EV2GetBaseOrigin: enveloped(() => studentAppConfig._get('appHost'), EMPTY_ARG_AND_FALLBACK),
  GetPCPathConfig: enveloped(getAllPathConfig, { arg: 'empty' }),

  PCGetMemoryData: enveloped((_, { key }) => appState.getState(stateKeyOf(key)), EMPTY_ARG_AND_FALLBACK),
  PCSetMemoryData: enveloped((_, { key, value }) => {
    appState.setState(stateKeyOf(key), value as never);
    return 0;
  }, EMPTY_ARG_AND_FALLBACK),
  EV2FeStorageLocalData: enveloped((_, file) => handlePageFile(file)),
  EV2MarkPoint: enveloped(
    (_, { type, data }) => markPointInstance.handleMarkPoint(type, data),
    EMPTY_ARG_AND_FALLBACK,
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

/** Returns the facts that `read` finds. If they aren't known yet, returns error number 2 with the text `errMsg`. */
function readFacts<Facts>(read: () => Facts, errMsg: string): Facts | AnswerMembers {
  try {
    return read();
  } catch {
    console.log(errMsg);
    return new AnswerMembers({ errNo: 2, errMsg });
  }
}

function requireSystemInfo(): Record<string, unknown> {
  const system = appState.getState(STATE.APP.QEL_SYS_INFO);
  if (!system) throw new Error('the system is not known yet');
  return system;
}

function readAppInfo(): Record<string, unknown> {
  const { systemTypeName } = requireSystemInfo();
  const uid = appState.getState(STATE.USER.UID);
  return {
    ...studentAppConfig._config,
    uid,
    systemTypeName,
    na__qel_source__: studentAppConfig._get('appId'),
  };
}

/** Pages expect the client's version in `versionCode`. Until the system's facts are read, it has the system's version. */
function readClassroomSystemVersion() {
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
async function handlePageFile(request: PageFileRequest): Promise<unknown> {
  const key = `FE_${request.name}`;
  console.log('feStorageLocalData', request.type, key);
  if (request.type === 'read') return localData.get(key);
  if (request.type === 'write') {
    localData.set(key, request);
    await within(localData.save(), SAVE_LIMIT_MS);
  } else if (request.type === 'delete') localData.del(key);
  else throw new Error('type is error');
  return undefined;
}
