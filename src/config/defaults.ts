import { basename } from 'node:path';
import { application } from '../shell';
import { runtimeConfig } from './runtime';

const ownProgramName = basename(process.execPath);

/** The client's main process in the system's list of processes. From a checkout, Node runs it. */
export const PROCESS_NAME = application.isPackaged
  ? { windows: `${runtimeConfig.appExeName}.exe`, mac: runtimeConfig.appTitle }
  : { windows: ownProgramName, mac: ownProgramName };

/** Application facts before the system has been looked at. */
export const appInfoDefault = {
  appName: runtimeConfig.appName || 'Orvane',
  appId: runtimeConfig.appId,
  appOs: runtimeConfig.appOs,
  VersionName: runtimeConfig.appVersion,
  versionName: runtimeConfig.appVersion,
  versionCode: runtimeConfig.appVersionCode,
};

/** System facts before they have been collected. */
export const systemDefault = {
  GpuInfo: 'default',
  MAC: 'default',
  ResolutionX: 0,
  ResolutionY: 0,
  ResolutionWidth: 0,
  ResolutionHeight: 0,
  ip: 'default',
  networkType: 'WIFI',
  networkName: 'default',
  platform: 'windows',
  arch: 'x64',
  release: '10.0.0',
  totalMemory: 0,
  usedMemory: 0,
  freeMemory: 0,
  cpuName: 'default',
  cpuNum: 0,
  cpuLogicNumber: 0,
  systemVersion: '10.0.0',
  systemTypeName: 'win10',
  sp: 'windows',
  systemVersionCode: '10',
  sv: '10',
  screenResolutionX: 0,
  screenResolutionY: 0,
  diskName: 'default',
  diskType: 'HDD',
  diskTotal: 0,
  diskAvailable: 0,
  ipAddress: 'default',
  hostname: 'default',
  fullVersion: 'default',
  deviceModle: 'default',
  uuid: 'default',
  ...appInfoDefault,
  osInfo: {},
  deviceInfo: {},
};
