import { tryCatchDecorator } from '../../base/events/guard';
import { APPInitLog, systemAdapterLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { runtimeConfig } from '../../config';
import { grayControl } from '../../settings/gray-control';
import { application } from '../../shell';
import { OSKAL_KEY } from '../../vocabulary';
import { asRecord, round } from '../senders/values';
import { measureClientTotals, toClientUsage } from './client-usage';
import { describeRatings, devicePerformance } from './device-rating';
import { readSystemSummary, SYSInfo } from './library-collector';
import { measureCpuShare, readMemoryBytes } from './machine';
import { SystemInfoService } from './native-collector';
import { baseCheckWork } from './network-check';
import { systemHelper } from './system-helper';
import type { DeviceSummary, PerformanceFigures, SystemInformation } from './system-records';
import { taskThread } from './task-thread';
import { startUsageLog } from './usage-log';

export type { DeviceSummary, PerformanceFigures, SystemInformation };

const BYTES_PER_MB = 1_048_576;
const formatMegabytes = (bytes: unknown) => (Number(bytes ?? 0) / BYTES_PER_MB).toFixed(2);

/** All system information is read here. A gray switch chooses the collector at the first use, for the whole run. */
export class SystemAdapter {
  private static instance: SystemAdapter | undefined;

  static getInstance(): SystemAdapter {
    SystemAdapter.instance ??= new SystemAdapter();
    return SystemAdapter.instance;
  }

  private nativeSystemEnabled: boolean | undefined;
  private createdCollector: SystemInfoService | undefined;
  private readonly libraryCollector = new SYSInfo();

  /** Collects what is known at once; the rest follows by itself. */
  async bootstrap(): Promise<void> {
    this.logChoice('系统收集启动方式');
    await (this.usesNativeCollector ? this.nativeCollector._bootstrap() : this.libraryCollector.init());
  }

  query(): SystemInformation {
    this.logChoice('系统收集查询方式');
    const record = this.usesNativeCollector
      ? this.nativeCollector.getSystemINfo()
      : this.libraryCollector.getSYSInfo();
    return record ?? asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
  }

  async show(): Promise<void> {
    startUsageLog();
  }

  checkNetWork(): Promise<boolean> {
    this.logChoice('网络检测方式');
    return this.usesNativeCollector ? systemHelper.checkNetWork() : baseCheckWork.init();
  }

  @tryCatchDecorator()
  queryPerfromance(): Promise<PerformanceFigures | undefined> {
    this.logChoice('性能上报需要的数据字段，获取方式');
    const whenMeasured = this.usesNativeCollector ? this.queryNativePerformance() : queryLibraryPerformance();
    return whenMeasured.catch(error => {
      systemAdapterLog.error('queryPerfromance', messageOf(error));
      return undefined;
    });
  }

  async getDeviceInfo(): Promise<DeviceSummary> {
    this.logChoice('获取设备信息需要的数据字段，获取方式');
    const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
    const readText = (member: string, fallback: string) => String(system[member] ?? fallback);
    const summary = readSystemSummary();
    return {
      appName: readText('appName', this.usesNativeCollector ? 'Orvane' : 'default'),
      versionName: readText('versionName', 'default'),
      versionCode: readText('versionCode', 'default'),
      sp: readText('sp', 'default'),
      systemTypeName: readText('systemTypeName', 'default'),
      uuid: readText('uuid', ''),
      networkType: readText('networkType', 'WIFI'),
      cpuName: this.usesNativeCollector ? readText('cpuName', 'default') : summary['CPU Name'],
      cpuLogicNumber: this.usesNativeCollector ? Number(system.cpuLogicNumber ?? 0) : summary['CPU Num'],
      gpu: readText('GpuInfo', 'default') || (await systemInfo.getGraphics()),
    };
  }

  /** Only for the start-up log. */
  async checkDevicePerformance(): Promise<void> {
    try {
      APPInitLog.info('【RUNTIME CONFIG】: ', runtimeConfig);
      APPInitLog.info('【PROCESS_ENV】: ', application.versions);
      const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
      const summary = asRecord(system.SystemInfo);
      const memoryMB = Number(asRecord(system.osInfo).totalmem ?? 1024) / 1_000_000;
      const threads = Number(summary['CPU Num'] ?? 4);
      APPInitLog.info(
        `【设备信息】: cpu=${summary['CPU Name'] ?? 'unknown'} 线程数=${threads} ` +
          `内存=${(memoryMB / 1000).toFixed(0)}G  操作系统=${summary.systemVersion ?? 'unknown'} ` +
          `sku=${asRecord(system.deviceInfo).sku ?? ''}`,
      );
      APPInitLog.info(`【设备性能检测】: ${describeRatings(devicePerformance(memoryMB, threads))}`);
    } catch (error) {
      APPInitLog.error(`【设备性能检测 异常】: ${messageOf(error)}`);
    }
  }

  private get usesNativeCollector(): boolean {
    this.nativeSystemEnabled ??= Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_RUST_SYSTEM_V1));
    return this.nativeSystemEnabled;
  }

  private get nativeCollector(): SystemInfoService {
    this.createdCollector ??= new SystemInfoService();
    return this.createdCollector;
  }

  private logChoice(subject: string): void {
    systemAdapterLog.info(`${subject}: ${this.usesNativeCollector ? 'native' : 'library'}`);
  }

  private async queryNativePerformance(): Promise<PerformanceFigures> {
    const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO) ?? this.query());
    const [cpu, totals] = await Promise.all([systemHelper.getCpuUsage(), measureClientTotals()]);
    const total = Number(system.totalMemory ?? 0);
    return {
      cpu: round(cpu),
      memoryUsage: formatMegabytes(totals.workingSetKB * 1024),
      totalMemory: formatMegabytes(total),
      freeMemory: formatMegabytes(system.freeMemory),
      appUseInfo: toClientUsage(totals),
      cpuUsage: round(totals.cpu),
      memoryPercentage: total > 0 ? round((totals.workingSetKB * 1024) / total) : 0,
    };
  }
}

export const systemAdapter = SystemAdapter.getInstance();

async function queryLibraryPerformance(): Promise<PerformanceFigures> {
  const [cpuShare, totals] = await Promise.all([measureCpuShare(), measureClientTotals()]);
  const { total, free } = readMemoryBytes();
  const memoryShare = (totals.workingSetKB * 1024) / total;
  return {
    cpu: Math.ceil(cpuShare * 100),
    memoryUsage: memoryShare * 100 < 1 ? 1 : (memoryShare * 100).toFixed(2),
    totalMemory: formatMegabytes(total),
    freeMemory: free / BYTES_PER_MB,
    appUseInfo: toClientUsage(totals),
    cpuUsage: Math.max(1, round(totals.cpu)),
    memoryPercentage: round(memoryShare),
  };
}

/** Facts that the collectors' record lacks. The system is asked for them at each call. */
export const systemInfo = {
  /** The machine's network interfaces. */
  getNetwork: () => taskThread.run('networkInterfaces'),
  /** The names of all graphics adapters. */
  getGraphics: async () => {
    const adapters = await taskThread.run('graphicsAdapters');
    return adapters.map(adapter => adapter.model).join(' / ');
  },
};
