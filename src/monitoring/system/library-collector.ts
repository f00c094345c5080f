import { arch, platform, release, type, uptime } from 'node:os';
import { inBackground } from '../../base/log/background';
import { SystemInfoLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import {
  getOSVersion,
  getSystemArch,
  isMac,
  macSystemVersion,
  macVersion,
} from '../../base/tools/environment';
import { messageOf } from '../../base/tools/failures';
import { runtimeConfig } from '../../config';
import { readNetworkInterfaces } from '../../shell/tools/network-interfaces';
import { IAPMToolPointName, LocalDataKey } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { toSystemName } from '../senders/tracking';
import { asRecord } from '../senders/values';
import { readMemoryBytes, readProcessor, readScreenFacts } from './machine';
import { NO_GRAPHICS, slowFacts } from './slow-facts';
import {
  checkSystemPath,
  isCurrent,
  publishAppInfo,
  reportBrand,
  type SystemInformation,
} from './system-records';

const createDefaults = (): SystemInformation => ({
  osInfo: null,
  GpuInfo: 'default',
  MAC: 'default',
  ResolutionX: 'default',
  ResolutionY: 'default',
  ResolutionHeight: 0,
  ResolutionWidth: 0,
  SystemInfo: { ErrorInfo: 'systemInfo.SystemInfo ERR' },
  VersionName: 'default',
  versionName: 'default',
  versionCode: 'default',
  appName: 'default',
  sp: 'windows',
  sv: 'default',
  systemVersionCode: 'default',
  systemTypeName: 'default',
  systemVersion: 'default',
  networkType: 'WIFI',
  uuid: 'default',
  deviceModle: 'default',
  appId: 'default',
  appOs: 'default',
  deviceInfo: null,
});

/**
 * The collector that runs unless the gray switch says otherwise. It has one record for the whole run. Facts that take
 * longer are added to that record later, so everyone who holds it sees them.
 */
export class SYSInfo {
  private sysInfo: SystemInformation = createDefaults();
  /** When the reported time began. */
  private costTime = Date.now();

  getSYSInfo(): SystemInformation {
    return this.sysInfo;
  }

  /** Always completes with true. */
  async init(): Promise<true> {
    try {
      const storedInfo = asRecord(localData.get(LocalDataKey.LIBRARY_SYSTEM_INFO));
      const isCached = isCurrent(storedInfo);
      if (isCached) this.useStoredInfo(storedInfo);
      else this.startQuery();
      inBackground('screen', this.completeScreen());
      this.costTime = Date.now();
      this.publishAppInfo();
      this.reportMetrics(isCached);
      checkSystemPath('[环境变量]');
    } catch (error) {
      SystemInfoLog.error('init catch', messageOf(error));
    }
    return true;
  }

  private useStoredInfo(storedInfo: SystemInformation): void {
    // An operator may have edited the configuration since, without raising the version.
    this.sysInfo = { ...storedInfo, ...readVersionFacts() };
    this.publish();
    reportBrand(this.sysInfo.deviceInfo);
    SystemInfoLog.info('sysinfo already exists');
  }

  private startQuery(): void {
    this.sysInfo = createDefaults();
    inBackground('getGPUInfo', this.getGPUInfo());
    inBackground('getDeviceInfo', this.getDeviceInfo());
    Object.assign(this.sysInfo, readSystemFacts(), readVersionFacts());
    this.sysInfo.MAC = findHardwareAddress(readNetworkInterfaces() ?? {});
    localData.set(LocalDataKey.SYSTEM_TYPE, this.sysInfo.systemTypeName);
    this.publish();
  }

  private publish(): void {
    appState.setState(STATE.APP.QEL_SYS_INFO, this.sysInfo);
    localData.set(LocalDataKey.LIBRARY_SYSTEM_INFO, this.sysInfo);
  }

  /**
   * Takes a while, because a page has to tell the screen's size, and pages are busy loading while the client starts.
   */
  private async completeScreen(): Promise<void> {
    Object.assign(this.sysInfo, await readScreenFacts());
    this.checkAllDone();
  }

  private publishAppInfo(): void {
    const summary = asRecord(this.sysInfo.SystemInfo);
    publishAppInfo(this.sysInfo, {
      arch: getSystemArch() || arch(),
      cpus: summary['CPU Num'] ?? 0,
      ram: readMemoryBytes().total,
    });
  }

  private async getGPUInfo(): Promise<void> {
    const adapters = await slowFacts.graphics();
    const adapter = typeof adapters === 'string' ? undefined : adapters[0];
    this.sysInfo.GpuInfo = adapter ? `${adapter.model}(${adapter.vram})MB` : NO_GRAPHICS;
    this.reportMetrics(false);
    SystemInfoLog.debug('getGPUInfo done', this.sysInfo.GpuInfo);
    this.checkAllDone();
  }

  private async getDeviceInfo(): Promise<void> {
    const device = await slowFacts.device();
    const { model, uuid } = asRecord(device);
    Object.assign(this.sysInfo, { deviceModle: model || 'unknown', deviceInfo: device, uuid });
    reportBrand(device);
    SystemInfoLog.debug('getDeviceInfo done', device);
    this.checkAllDone();
  }

  /** Stores the record again when the two slowest facts are there. The next start can then use it instead of asking. */
  private checkAllDone(): void {
    if (this.sysInfo.GpuInfo === 'default' || this.sysInfo.deviceModle === 'default') return;
    SystemInfoLog.info('【SYSTEM INFO】', this.sysInfo);
    localData.set(LocalDataKey.LIBRARY_SYSTEM_INFO, this.sysInfo);
  }

  private reportMetrics(isCached: boolean): void {
    apmTool._log2APMV2({
      point: IAPMToolPointName.SYSTEM_INFO_METRICS,
      costTime: Date.now() - this.costTime,
      cached: isCached ? 1 : 0,
      gpu: this.sysInfo.GpuInfo,
      type: 'node',
    });
  }
}

/** Processor, memory and system version, under the names that reports and pages read. */
export function readSystemSummary() {
  const { name, threadCount } = readProcessor();
  const { total, free } = readMemoryBytes();
  return {
    'CPU Name': name,
    'CPU Num': threadCount,
    'Physical Memory': total,
    'Available Physical Memory': free,
    systemVersion: isMac ? `macOS${macSystemVersion()}` : toSystemName(type(), release()),
  };
}

function readSystemFacts(): SystemInformation {
  const summary = readSystemSummary();
  const osRelease = isMac ? macVersion() : release();
  return {
    osInfo: {
      platform: isMac ? 'macOS' : platform(),
      arch: getSystemArch() || arch(),
      release: osRelease,
      uptime: uptime(),
      totalmem: summary['Physical Memory'],
      freemem: summary['Available Physical Memory'],
    },
    SystemInfo: summary,
    sp: isMac ? 'macOS' : 'windows',
    sv: osRelease.slice(0, 2).replace('.', ''),
    systemVersionCode: osRelease,
    systemTypeName: isMac ? `macOS${macSystemVersion()}` : getOSVersion(),
    systemVersion: summary.systemVersion,
  };
}

function readVersionFacts(): SystemInformation {
  const { appVersion, appVersionCode, appId, appName, appOs } = runtimeConfig;
  return {
    VersionName: appVersion,
    versionName: appVersion,
    versionCode: appVersionCode,
    appId,
    appName,
    appOs,
  };
}

/** MAC address of the last interface in the system's list that has one. */
export function findHardwareAddress(interfaces: NodeJS.Dict<{ mac: string }[]>): string {
  const realAddresses = Object.values(interfaces)
    .map(addresses => addresses?.[0]?.mac ?? '')
    .filter(mac => /[^0:]/.test(mac));
  return realAddresses.at(-1)?.replaceAll(':', '-') ?? '默认地址';
}
