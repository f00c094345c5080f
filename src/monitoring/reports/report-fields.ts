import { commonData } from '../../base/class-data/common-data';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { BrowserViewNameAlias, BrowserViewType, ContainerFlagId, LocalDataKey } from '../../vocabulary';
import { systemAdapter } from '../system/system';
import type { DeviceSummary, PerformanceFigures } from '../system/system-records';

type Fields = Record<string, unknown>;

/** Who and where: user, room type, course, lesson. */
export function getCommonArgs(): Fields & { uid: unknown } {
  return {
    uid: appState.getState(STATE.USER.UID),
    crt: String(appState.getState(STATE.ROOM.ROOM_TYPE) || commonData.roomType || 0),
    cd: String(appState.getState(STATE.ROOM.COURSE_ID) || 0),
    ld: String(appState.getState(STATE.ROOM.LESSON_ID) || -1),
  };
}

/** Which native rendering flag is told depends on the kind of room: 1 AI, 2 replay, 3 live. */
const RENDER_FLAGS: Record<number, [key: string, storeKey: string]> = {
  1: ['d3d_ai', LocalDataKey.USE_D3D_AI],
  2: ['d3d_replay', LocalDataKey.USE_D3D_REPLAY],
  3: ['d3d_live', LocalDataKey.USE_D3D_LIVE],
};

export function getFeatureArgs(): Fields {
  const [key, storeKey] = RENDER_FLAGS[Number(localData.get(LocalDataKey.D3D_TYPE) ?? 0)] ?? [];
  const flag = storeKey && localData.get(storeKey);
  return key && flag !== undefined && flag !== null ? { [key]: String(flag) } : {};
}

/** Read anew for each report: the device's id and graphics are known only some seconds after the start. */
export async function getDeviceInfo(): Promise<Fields> {
  const device: Partial<DeviceSummary> = (await systemAdapter.getDeviceInfo()) ?? {};
  return {
    an: device.appName ?? 'Orvane',
    av: device.versionName ?? 'default',
    vc: device.versionCode ?? 'default',
    i: device.uuid ?? '',
    sp: device.sp ?? 'default',
    sv: device.systemTypeName ?? 'default',
    n: device.networkType ?? 'WIFI',
    syscpu: device.cpuName ?? 'default',
    syscpunum: device.cpuLogicNumber ?? 0,
    sysgpu: device.gpu ?? 'default',
  };
}

export async function getPerformanceInfo(): Promise<Fields> {
  const time = String(Date.now());
  const figures: Partial<PerformanceFigures> = (await systemAdapter.queryPerfromance()) ?? {};
  const ram = Math.trunc(figures.appUseInfo?.ram ?? 0);
  return {
    li: time,
    t: time,
    st: appState.getState(STATE.PERFORMANCE.TIME_LAUNCH_SHOW),
    mh: appState.getState(STATE.PERFORMANCE.TIME_MAIN_SHOW),
    crcl: appState.getState(STATE.ROOM.CRCL),
    cp: Math.trunc(figures.appUseInfo?.cpu ?? 0),
    om: ram / 10,
    memt: Math.trunc(Number(figures.totalMemory ?? 0)),
    memc: ram,
    ee: appState.getState(STATE.APP.APM_EE) ?? '',
  };
}

const FLAGS_BY_NAME: Record<string, ContainerFlagId> = {
  [BrowserViewNameAlias.COURSECONTAINER]: ContainerFlagId.COCOS,
  [BrowserViewNameAlias.SHULTCONTAINER]: ContainerFlagId.SHULT,
  [BrowserViewNameAlias.FENMAR]: ContainerFlagId.VRELL,
  [BrowserViewNameAlias.NOBOOK]: ContainerFlagId.NOBOOK,
  [BrowserViewNameAlias.GGB]: ContainerFlagId.GGB,
  [BrowserViewNameAlias.ROOM]: ContainerFlagId.ROOM,
};
const FLAGS_BY_TYPE: Record<string, ContainerFlagId> = {
  [BrowserViewType.UIBV]: ContainerFlagId.UI,
  [BrowserViewType.COMMONACT]: ContainerFlagId.COMMON,
};

/** What a window or view is there for; its name tells more than its type. */
export function judgeFlag(name: string, type?: string | number): ContainerFlagId {
  console.log('判断业务标识', name, type);
  return FLAGS_BY_NAME[name] ?? FLAGS_BY_TYPE[String(type)] ?? ContainerFlagId.OTHER;
}
