import { inBackground } from '../../base/log/background';
import { SystemInfoLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import {
  getOSVersion,
  getSystemArch,
  isMac,
  isWindows,
  macSystemVersion,
} from '../../base/tools/environment';
import { appInfoDefault, runtimeConfig, systemDefault } from '../../config';
import { IAPMToolPointName, LocalDataKey } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { asRecord } from '../senders/values';
import {
  findLocalInterface,
  readHomeDisk,
  readMemoryBytes,
  readOperatingSystem,
  readProcessor,
  readScreenFacts,
} from './machine';
import { slowFacts } from './slow-facts';
import {
  checkSystemPath,
  isCurrent,
  publishAppInfo,
  reportBrand,
  type SystemInformation,
} from './system-records';

const COLLECTED_KEY = 'SYSTEM_INFO_COLLECTED';

/**
 * The collector behind the gray switch `PC_RUST_SYSTEM_V1`. Publishes a record as soon as the quick facts are there,
 * and a new one when the device is known. If there is a stored record of the same client version, it uses that instead.
 */
export class SystemInfoService {
  private systemInfo: SystemInformation = { ...systemDefault, arch: getSystemArch(), SystemInfo: {} };

  constructor() {
    if (runtimeConfig.clearSystemCache) this._clear();
  }

  getSystemINfo(): SystemInformation {
    return this.systemInfo;
  }

  async _bootstrap(): Promise<void> {
    const start = Date.now();
    const storedInfo = asRecord(localData.get(LocalDataKey.NATIVE_SYSTEM_INFO));
    const isCached = isCurrent(storedInfo) && localData.get(COLLECTED_KEY) === true;
    if (isCached) await this.useStoredInfo(storedInfo);
    else await this._query();
    const { cpuLogicNumber, totalMemory, arch } = this.systemInfo;
    publishAppInfo(this.systemInfo, { arch, cpus: cpuLogicNumber ?? 0, ram: totalMemory });
    checkSystemPath('[环境变量检查]');
    apmTool._log2APMV2({
      point: IAPMToolPointName.SYSTEM_INFO_METRICS,
      costTime: Date.now() - start,
      gpu: this.systemInfo.GpuInfo,
      cached: isCached ? 1 : 0,
      type: 'rust',
    });
  }

  _clear(): void {
    localData.set(COLLECTED_KEY, false);
    localData.set(LocalDataKey.NATIVE_SYSTEM_INFO, systemDefault);
  }

  private async useStoredInfo(storedInfo: SystemInformation): Promise<void> {
    this.systemInfo = { ...storedInfo, ...appInfoDefault, ...(await readDiskFacts()) };
    appState.setState(STATE.APP.QEL_SYS_INFO, this.systemInfo);
    inBackground('screen', this.completeScreen());
    SystemInfoLog.info('数据来自缓存: ', this.systemInfo);
    reportBrand(this.systemInfo.deviceInfo);
  }

  private async _query(): Promise<void> {
    const disk = await readDiskFacts();
    Object.assign(this.systemInfo, readProcessorAndMemory(), disk, readNetworkFacts(), readSystemFacts());
    localData.set(LocalDataKey.SYSTEM_TYPE, this.systemInfo.systemTypeName);
    this._done();
    SystemInfoLog.info('本机无缓存信息或未收集完毕, 执行查询');
    inBackground('screen', this.completeScreen());
    inBackground('device query', this.addSlowFacts());
  }

  /**
   * Takes a while, because a page has to tell the screen's size, and pages are busy loading while the client starts.
   */
  private async completeScreen(): Promise<void> {
    const screen = await readScreenFacts();
    const { ResolutionX: screenResolutionX = 0, ResolutionY: screenResolutionY = 0 } = screen;
    Object.assign(this.systemInfo, screen, { screenResolutionX, screenResolutionY });
    this._done();
  }

  /** Adds the facts that some computers need seconds for. */
  private async addSlowFacts(): Promise<void> {
    const start = Date.now();
    const [device, processorFacts, disks] = await Promise.all([
      slowFacts.device(),
      slowFacts.processor(),
      slowFacts.disks(),
    ]);
    SystemInfoLog.info(`获取外接设备耗时: ${(Date.now() - start) / 1000}s`);
    const { uuid, model } = asRecord(device);
    Object.assign(this.systemInfo, {
      deviceInfo: device,
      uuid,
      deviceModle: model,
      cpuNum: processorFacts?.physicalCores ?? this.systemInfo.cpuNum,
      diskType: disks?.[0]?.type || this.systemInfo.diskType,
    });
    reportBrand(device);
    this._done();
  }

  /** Publishes a new record each time, and never changes an earlier one. */
  private _done(): void {
    const { platform, arch, release, totalMemory, freeMemory } = this.systemInfo;
    const record = {
      ...this.systemInfo,
      ...appInfoDefault,
      uid: appState.getState(STATE.USER.UID),
      osInfo: { platform, arch, release, totalmem: totalMemory, freemem: freeMemory },
    };
    localData.set(COLLECTED_KEY, true);
    localData.set(LocalDataKey.NATIVE_SYSTEM_INFO, record);
    appState.setState(STATE.APP.QEL_SYS_INFO, record);
    SystemInfoLog.info('收集系统信息完成,信息如下', this.systemInfo);
  }
}

function readProcessorAndMemory(): SystemInformation {
  const { name, threadCount } = readProcessor();
  const { total, free } = readMemoryBytes();
  return {
    cpuName: name,
    cpuLogicNumber: threadCount,
    totalMemory: total,
    usedMemory: total - free,
    freeMemory: free,
    SystemInfo: {
      'CPU Name': name,
      'CPU Num': threadCount,
      'Physical Memory': total,
      'Available Physical Memory': free,
      systemVersion: readSystemVersion().inSummary,
    },
  };
}

async function readDiskFacts(): Promise<SystemInformation> {
  return readHomeDisk().catch(() => ({}));
}

function readNetworkFacts(): SystemInformation {
  const network = findLocalInterface();
  return {
    ip: network?.ip ?? '127.0.0.1',
    networkName: network?.name ?? 'WLAN',
    MAC: network ? (isWindows ? network.mac.replaceAll(':', '-') : network.mac) : 'default',
  };
}

function readSystemVersion() {
  const { os, version, fullVersion } = readOperatingSystem();
  const short = isWindows ? (/\d+/.exec(fullVersion)?.[0] ?? '10') : version.replace(/ \(\d+\)/, '');
  const full = isMac ? `macOS${macSystemVersion()}` : `${os}${short}`;
  return { short, full, inSummary: isWindows ? `${os}${short}` : full };
}

function readSystemFacts(): SystemInformation {
  const { os, family, kernelVersion, hostName, fullVersion } = readOperatingSystem();
  const { short, full } = readSystemVersion();
  const code = isWindows ? `${short}.0.${kernelVersion}` : short;
  return {
    sp: os,
    sv: short,
    systemVersion: full,
    systemVersionCode: code,
    release: code,
    systemTypeName: isMac ? full : getOSVersion(),
    arch: getSystemArch(),
    platform: `${family}_${getSystemArch()}`,
    hostname: hostName,
    fullVersion,
  };
}
