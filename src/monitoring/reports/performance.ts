import { PerformanceLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { FlowHookId } from '../../vocabulary';
import { postReport, REPORT_KINDS } from '../senders/collector';
import { getCommonArgs, getDeviceInfo, getFeatureArgs, getPerformanceInfo, judgeFlag } from './report-fields';

export interface MetricsReport {
  hi: number;
}
export interface CrashFields {
  cr: number;
  elename?: string;
  eletype?: string;
  eleversion?: number;
  elereason?: string;
}
export interface FlowReport {
  /** A `FlowHookId`. */
  hookid: number;
  name: string;
  /** A `BrowserViewType`, for views without a name of their own. */
  type?: string | number;
  /** Milliseconds that the load took. */
  time?: number;
}

const ONE_OFF = -1;

export class PerformanceService {
  readonly detectionTime = 60_000;
  private timer: NodeJS.Timeout | undefined;
  /** When each window or view last began to be created. */
  private readonly nameTimeMap = new Map<string, string>();

  /** Sends a report every minute, the first one after a minute. */
  startDetection(): void {
    PerformanceLog.debug('[性能打点]-开启定时上报性能数据');
    clearInterval(this.timer);
    this.timer = setInterval(() => void this.performanceLog(0), this.detectionTime);
  }

  closeDetection(): void {
    PerformanceLog.debug('[性能打点]-关闭定时上报性能数据');
    clearInterval(this.timer);
    this.timer = undefined;
  }

  metricsReport(params: MetricsReport): void {
    PerformanceLog.debug('[性能打点]-指标监控', params);
    void this.performanceLog(ONE_OFF, { ...params });
  }

  crashReport(params: CrashFields): void {
    PerformanceLog.debug('[性能打点]-crash 监控', params);
    void this.performanceLog(ONE_OFF, { ...params });
  }

  bwbvReport(params: FlowReport): void {
    PerformanceLog.debug('[性能打点]-容器监控', params);
    const { hookid, name, type, time } = params;
    if (hookid === FlowHookId.CREATE) this.nameTimeMap.set(name, String(Date.now()));
    if (hookid < 0) {
      PerformanceLog.debug('[性能打点]-容器监控-容器创建失败，上报当前性能数据');
      void this.performanceLog(0);
    }
    void this.performanceLog(ONE_OFF, {
      whookid: hookid,
      wbrowerid: `${name}_${this.nameTimeMap.get(name) ?? ''}`,
      wbus: judgeFlag(name, type),
      wbrowername: name,
      ...(time && { wloadtimer: time }),
    });
  }

  /** A one-off report carries `ext`, a periodic one the current performance figures. Never rejects. */
  async performanceLog(loop: number, ext: Record<string, unknown> = {}): Promise<void> {
    try {
      const commonFields = { ...getCommonArgs(), ...getFeatureArgs() };
      if (commonFields.uid === '') return;
      const device = await getDeviceInfo();
      const record =
        loop === ONE_OFF
          ? { ...commonFields, ...device, ...ext, t: String(Date.now()) }
          : { ...commonFields, ...(await getPerformanceInfo()), ...device, t: String(Date.now()) };
      if (loop !== ONE_OFF) PerformanceLog.debug('[性能打点]-性能数据上报：', record);
      await this.send(record);
    } catch (error) {
      PerformanceLog.error('[性能打点]-上报异常', messageOf(error));
    }
  }

  private send(record: Record<string, unknown>): Promise<void> {
    return postReport(REPORT_KINDS.performance, record, {
      onSuccess: answer => {
        // Clears only the error that this report has carried: most carry none, and a newer one may have come since.
        if (record.ee && record.ee === appState.getState(STATE.APP.APM_EE))
          appState.setState(STATE.APP.APM_EE, '');
        PerformanceLog.debug('[性能打点]-上报成功', answer);
      },
      onRefusal: answer => PerformanceLog.error('[性能打点]-上报失败', answer),
      onFailure: error => PerformanceLog.error('[性能打点]-上报异常', messageOf(error)),
    });
  }
}

export const performanceInstance = new PerformanceService();
