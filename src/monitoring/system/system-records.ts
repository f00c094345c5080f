import { SystemInfoLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { isWindows } from '../../base/tools/environment';
import { runtimeConfig } from '../../config';
import { IAPMToolPointName, LocalDataKey } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { TrackingPoint, tracingInstance } from '../senders/tracking';
import { asRecord } from '../senders/values';
import type { ClientUsage } from './client-usage';

/**
 * The computer and the client on it, as reports, pages and requests read it. Two collectors fill it with different
 * members, so readers take what they need by name and have a fallback. The record in force is in the state, under
 * `QEL_SYS_INFO`. What a collector stores is for the next start.
 */
export type SystemInformation = Record<string, unknown>;

export interface PerformanceFigures {
  cpu: number;
  memoryUsage: string | number;
  totalMemory: string | number;
  freeMemory: string | number;
  appUseInfo: ClientUsage;
  cpuUsage: number;
  memoryPercentage: number;
}

export interface DeviceSummary {
  appName: string;
  versionName: string;
  versionCode: string | number;
  sp: string;
  systemTypeName: string;
  uuid: string;
  networkType: string;
  cpuName: string;
  cpuLogicNumber: number;
  gpu: string;
}

/** Whether a stored description can be used again: the client's version must be the same, and the device known. */
export function isCurrent(storedInfo: SystemInformation): boolean {
  return (
    String(storedInfo.versionCode) === String(runtimeConfig.appVersionCode) &&
    storedInfo.versionName === runtimeConfig.appVersion &&
    Object.keys(storedInfo.deviceInfo ?? {}).length > 0
  );
}

/** The client's own facts, stored for the next start and published for this one. */
export function publishAppInfo(
  system: SystemInformation,
  hardware: { cpus: unknown; ram: unknown; arch: unknown },
): void {
  const info = {
    name: 'qelInfo',
    versionCode: runtimeConfig.appVersionCode,
    version: runtimeConfig.appVersion,
    os: system.appOs,
    appId: system.appId,
    appName: system.appName,
    systemVersion: system.systemVersion,
    systemVersionName: system.systemVersion,
    systemVersionCode: system.systemVersionCode,
    ...hardware,
    uid: appState.getState(STATE.USER.UID) ?? '',
  };
  localData.set(LocalDataKey.APP_INFO, info);
  appState.setState(STATE.APP.APP_INFO, info);
}

export function reportBrand(device: unknown): void {
  const { manufacturer, model } = asRecord(device);
  apmTool._log2APMV2({ point: IAPMToolPointName.SYSTEM_BRAND, manufacturer, model });
}

const SYSTEM_PATHS = ['C:\\Windows\\system32', 'C:\\Windows', 'C:\\Windows\\System32\\Wbem'];

export const findMissingSystemPaths = (path = '') =>
  SYSTEM_PATHS.filter(entry => !path.split(';').includes(entry));

/** Without these folders in its path Windows does not find the tools that the client runs. */
export function checkSystemPath(label: string): void {
  if (!isWindows) return;
  const missingPaths = findMissingSystemPaths(process.env.Path);
  tracingInstance.log(TrackingPoint.WindowsSysPath, missingPaths.length > 0 ? -1 : 1);
  if (missingPaths.length > 0)
    SystemInfoLog.info(`${label}: windows缺少以下环境变量 ${missingPaths.join(';')}`);
  else SystemInfoLog.info(`${label}: windows环境变量正常`);
}
