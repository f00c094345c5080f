/** The computer and the client on it. Two collectors fill it with different members: read with fallbacks. */
export interface SystemInformation {
  [member: string]: unknown;
}

export interface ClientUsage {
  /** Per cent. */
  cpu: number;
  /** Megabytes. */
  ram: number;
  peak: number;
  private: number;
}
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

/** The one door to system information. */
export class SystemAdapter {
  private static instance: SystemAdapter | undefined;
  static getInstance(): SystemAdapter {
    SystemAdapter.instance ??= new SystemAdapter();
    return SystemAdapter.instance;
  }

  async bootstrap(): Promise<void> {}
  query(): SystemInformation {
    return {};
  }
  async show(): Promise<void> {}
  async checkNetWork(): Promise<boolean> {
    return true;
  }
  async queryPerfromance(): Promise<PerformanceFigures | undefined> {
    return undefined;
  }
  async getDeviceInfo(): Promise<DeviceSummary | undefined> {
    return undefined;
  }
  async checkDevicePerformance(): Promise<void> {}
}

export const systemAdapter = SystemAdapter.getInstance();
