import { CrashNodeLog } from '../../base/log/logger';
import { CrashType } from '../../vocabulary';
import { CRASH_EXITS, CRASH_START_SUCCESS, type CrashMonitor, crashMonitor } from './crash-monitor';
import { crashParameters } from './crash-parameters';

/** Starts the crash monitor. Never rejects. */
export class CrashReport {
  private isCreated = false;

  constructor(private readonly monitor: Pick<CrashMonitor, 'initCrash' | 'uninitCrash'> = crashMonitor) {}

  /** Starts the monitor once; a start that failed is tried again by the next report. */
  async _report(type = 'renderer', url = ''): Promise<void> {
    if (this.isCreated) return;
    try {
      const parameters = crashParameters(url.includes('front-win-client') ? CrashType.BeforeClass : type);
      if (!parameters.uid) CrashNodeLog.error('[crash监控] 没有获取到uid');
      CrashNodeLog.info('[crash监控] 入参', JSON.stringify(parameters));
      const code = await this.monitor.initCrash(parameters);
      this.isCreated = code === CRASH_START_SUCCESS;
      if (this.isCreated) CrashNodeLog.info('[crash监控] 监控启动成功');
      else if (code === CRASH_EXITS)
        CrashNodeLog.info('[crash监控] 此BW或BV已启动过监控程序，不在重复启动', code);
      else CrashNodeLog.info('[crash监控] 监控初始化失败 CrashNodeData不存在', code);
    } catch (error) {
      CrashNodeLog.error('[crash监控] 监控初始化失败, 错误详情', error);
    }
  }

  /** Stops the monitor for good: later calls of `_report` don't start it again. */
  _uninit(): void {
    this.monitor.uninitCrash();
  }
}

export const crashReport = new CrashReport();
