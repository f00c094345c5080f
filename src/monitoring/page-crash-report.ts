import type { RuntimeConfig } from '../config';
import { type CrashMonitor, CrashReporter, crashTypeOf } from './crash-parameters';

export interface PageCrashFacts extends Partial<RuntimeConfig> {
  uid?: string | number;
  systemTypeName?: string;
}

/**
 * The reporter of a page process. It runs in the page, so whoever loads it hands in all that it needs to know, and
 * the monitor: a page can't see its own crash, the main process can.
 */
export class PageCrashReport {
  private readonly reporter: CrashReporter;

  constructor(
    monitor: CrashMonitor,
    private readonly addresses: { url: string; host: string },
  ) {
    this.reporter = new CrashReporter(monitor, { info: console.warn, error: console.error });
  }

  async _report(
    type: string,
    url: string,
    runtime?: PageCrashFacts,
    allPCPath?: { APP_USER_LOCAL_Crash_LOG_PATH?: string },
  ): Promise<void> {
    const rootPath = allPCPath?.APP_USER_LOCAL_Crash_LOG_PATH;
    console.log(`[crash监控] 启动${type}上报  ${JSON.stringify(runtime)} ${rootPath}`);
    if (!runtime || !rootPath) {
      console.error('crashReport 启动失败，缺少参数：runtime,crashLogPath');
      return;
    }
    const uid = String(runtime.uid ?? '');
    const { systemTypeName } = runtime;
    await this.reporter.start(runtime, () => ({
      runtime,
      type: crashTypeOf(type, url),
      uid,
      trueUid: uid,
      systemTypeName,
      rootPath,
      ...this.addresses,
    }));
  }

  _uninit(): void {
    this.reporter.stop();
  }
}
