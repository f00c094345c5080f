import { hostname } from 'node:os';
import { PerformanceLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { isWindows } from '../../base/tools/environment';
import { failureText, messageOf } from '../../base/tools/failures';
import { studentAppConfig } from '../../config';
import { postReport, REPORT_KINDS } from '../senders/collector';
import { asRecord, parseRecord } from '../senders/values';
import { systemAdapter } from '../system/system';
import { isHostName, runCommand } from '../system/system-commands';

export interface PingResult {
  host: string;
  /** Average echo time in milliseconds; 0 when it was not told. */
  time: number;
  /** Per cent; 0 when it was not told. */
  lost: number;
  success: boolean;
}

const ECHO_COUNT = '10';

/**
 * Tells whether the student's computer reaches the service, and how well it runs. Nothing here rejects. Both commands
 * print code page 936 on the Chinese editions of the systems.
 */
export class HealthService {
  async ping(host: string): Promise<PingResult> {
    PerformanceLog.info('开始 ping 检查, host: ', host);
    const result: PingResult = { host, time: 0, lost: 0, success: false };
    if (!isHostName(host)) return result;
    const decoder = new TextDecoder('gbk');
    let output = '';
    // The options first: macOS takes none behind the host.
    const { code, error } = await runCommand('ping', [isWindows ? '-n' : '-c', ECHO_COUNT, host], chunk => {
      const text = formatSpace(decoder.decode(chunk, { stream: true }));
      PerformanceLog.info(`${host} ping task stdout: ${text}`);
      output += text;
    });
    Object.assign(result, readPingSummary(output));
    if (error) {
      PerformanceLog.error(`${host} ping task 错误, error code: ${failureText(error)}`);
      return result;
    }
    PerformanceLog.info(`${host} ping task 关闭, close code: ${code}`);
    result.success = code === 0;
    if (result.success) {
      PerformanceLog.info(`${host}，丢包率：${result.lost}`);
      PerformanceLog.info(`${host}，ping 时间平均值：${result.time} ms`);
    } else {
      PerformanceLog.error(`${host} ping task 退出, exit code: ${code}`);
    }
    return result;
  }

  async tracert(host: string): Promise<string> {
    PerformanceLog.info('开始路由跟踪, host: ', host);
    if (!isHostName(host)) return 'tracert task error';
    const program = isWindows ? 'tracert' : 'traceroute';
    const chunks: Buffer[] = [];
    const { error } = await runCommand(program, ['-d', host], chunk => chunks.push(chunk));
    if (error) {
      PerformanceLog.error(`${host}, 路由跟踪错误: ${failureText(error)}`);
      return `${program} 出错`;
    }
    const text = new TextDecoder('gbk').decode(Buffer.concat(chunks));
    PerformanceLog.info('路由跟踪结果：', text);
    return text;
  }

  /** Takes a record, its JSON text, or a list that begins with one of these. */
  async healthLog(pageData: unknown): Promise<void> {
    try {
      const pageFields = readPageData(pageData);
      const record = {
        ...(await collectHealthRecord()),
        ...pageFields,
        uid: pageFields.uid ?? (studentAppConfig._getUid() || 0),
      };
      if (Number(record.uid) === 0) {
        PerformanceLog.info('[健康度],uid为0，拦截上报，上报了也对应不上相关的用户');
        return;
      }
      PerformanceLog.debug('[健康度]上报参数', record);
      await postReport(REPORT_KINDS.health, record, {
        onSuccess: answer => PerformanceLog.debug('[健康度]上报成功', answer),
        onRefusal: answer => PerformanceLog.info('[健康度]上报失败', answer),
        onFailure: error => PerformanceLog.info('[健康度]上报异常', messageOf(error)),
      });
    } catch (error) {
      PerformanceLog.info('[健康度]上报异常', messageOf(error));
    }
  }
}

export const healthInstance = new HealthService();

/** Without any whitespace. */
export const formatSpace = (text: string) => text.replace(/\s/g, '');

/**
 * The words of the summary depend on the system and its language, so only the numbers are read: "(10% loss), [...]
 * Average = 23ms" on Windows, "10% packet loss, [...] = 22.1/23.4/24.0/0.5 ms" elsewhere.
 */
function readPingSummary(text: string): { lost: number; time: number } {
  const [, lost, times = ''] = /([\d.]+)%([^%]*)$/.exec(text) ?? [];
  if (!lost) return { lost: 0, time: 0 };
  const [, average] = /.*=(?:[\d.]+\/)?([\d.]+)/.exec(times) ?? [];
  // Windows counts a router's answer "Destination host unreachable" as a received packet, but tells no average then.
  if (!average) return { lost: 100, time: 0 };
  return { lost: Number(lost), time: Math.round(Number(average)) };
}

function readPageData(value: unknown): Record<string, unknown> {
  const parsedValue: unknown = typeof value === 'string' ? JSON.parse(value) : value;
  return parseRecord(Array.isArray(parsedValue) ? parsedValue[0] : parsedValue);
}

async function collectHealthRecord(): Promise<Record<string, unknown>> {
  const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
  const figures = await systemAdapter.queryPerfromance();
  return {
    cpu: Number(figures?.cpu ?? 0),
    memorySystemTotal: toReportedNumber(figures?.totalMemory),
    memorySystemAvailable: toReportedNumber(figures?.freeMemory),
    memoryAppUsed: toReportedNumber(figures?.memoryUsage),
    traceRoutes: '',
    phoneModel: hostname(),
    phoneResolution: `${system.ResolutionX ?? 0} * ${system.ResolutionY ?? 0}`,
    systemVersion: system.systemVersion ?? 'Windows10',
    appVersion: system.versionCode ?? '0',
    networkType: system.networkType ?? 'Wlan',
    networkOperator: system.ip ?? '127.0.0.1',
    pingCdnPktLoss: appState.getState(STATE.PERFORMANCE.PING_CDN_PKT_LOSS),
    pingCdnAvgTime: appState.getState(STATE.PERFORMANCE.PING_CDN_AVG_TIME),
    pingHostPktLoss: appState.getState(STATE.PERFORMANCE.PING_HOST_PKT_LOSS),
    pingHostAvgTime: appState.getState(STATE.PERFORMANCE.PING_HOST_AVG_TIME),
    t: String(Date.now()),
  };
}

/** The number to report. A text is read as a whole number, a number stays as it is. */
const toReportedNumber = (value: string | number = 0) =>
  typeof value === 'string' ? Number.parseInt(value, 10) : value;
