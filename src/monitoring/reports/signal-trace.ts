import { commonData } from '../../base/class-data/common-data';
import { PerformanceLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { isMac } from '../../base/tools/environment';
import { failureText } from '../../base/tools/failures';
import { SignFrom, SignLogCode, SOCKET_CHANNEL } from '../../vocabulary';
import { postReport, REPORT_KINDS } from '../senders/collector';
import { asRecord } from '../senders/values';

/** What the trace reads of a classroom signal. */
export interface TracedSignal {
  sig_no?: number | string;
  sig_v?: number;
  trace_id?: string | number;
  lesson_id?: string | number;
  room_id?: string | number;
  data?: unknown;
}

/** Follows classroom signals through the client, one report for each node that they pass. */
export class SignService {
  /** A signal that reaches the central dispatch is also reported as received, when its channel is known. */
  async signLogUpload(
    signal: TracedSignal | string,
    nodeNum: number,
    channel = '',
    from: number = SignFrom.UnKnow,
  ): Promise<void> {
    try {
      const pendingReports = [this.startReport(signal, nodeNum, channel, from)];
      if (nodeNum === SignLogCode.CenterSign && channel) {
        const originNode =
          channel === SOCKET_CHANNEL.LOCAL ? SignLogCode.GetSignFromLocal : SignLogCode.KeepLiveSign;
        pendingReports.push(this.startReport(signal, originNode, channel, from));
      }
      await Promise.all(pendingReports);
    } catch (error) {
      PerformanceLog.error(
        `[信令打点]-异常捕获_ :${JSON.stringify(signal)}_${nodeNum}${from}_${failureText(error)}`,
      );
    }
  }

  async siginLog(
    signal: TracedSignal | string,
    nodeNum: number,
    from: number = SignFrom.UnKnow,
  ): Promise<void> {
    const parsedSignal = readSignal(signal);
    const traceId = traceIdOf(parsedSignal);
    if (traceId === undefined) {
      PerformanceLog.debug('[信令打点]-traceId 不存在, 不上报该信令, sig_no:', parsedSignal.sig_no);
      return;
    }
    const record = createTraceRecord(parsedSignal, traceId, nodeNum, from);
    PerformanceLog.debug('[信令打点]-上报参数', JSON.stringify(record));
    await postReport(REPORT_KINDS.signal, record, {
      onSuccess: answer => PerformanceLog.debug('[信令打点]-上报成功', answer),
      onRefusal: answer => PerformanceLog.error('[信令打点]-上报失败', answer),
      onFailure: error => PerformanceLog.error('[信令打点]-上报异常', failureText(error)),
    });
  }

  private startReport(signal: TracedSignal | string, nodeNum: number, channel: string, from: number) {
    const { sig_no = '' } = readSignal(signal);
    PerformanceLog.debug(`[信令打点]-开始上报: ${sig_no} _ ${nodeNum} ${channel} ${from}`);
    return this.siginLog(signal, nodeNum, from);
  }
}

export const signInstance = new SignService();

function readSignal(signal: TracedSignal | string): TracedSignal {
  return typeof signal === 'string' ? JSON.parse(signal) : signal;
}

function traceIdOf(signal: TracedSignal): string | undefined {
  const id = signal.sig_v === 1 ? signal.trace_id : asRecord(signal.data).traceId;
  return id ? String(id) : undefined;
}

function createTraceRecord(signal: TracedSignal, traceId: string, node: number, from: number) {
  const isFirstVersion = signal.sig_v === 1;
  const uid = String(appState.getState(STATE.USER.UID));
  const system = asRecord(appState.getState(STATE.APP.QEL_SYS_INFO));
  const now = String(Date.now());
  return {
    cd: String(commonData.courseId || 0),
    ld: String(commonData.lessonId || (isFirstVersion && signal.lesson_id) || 0),
    trd: traceId,
    si: isFirstVersion ? String(signal.room_id ?? '') : '',
    uid,
    cuid: uid,
    mg: String(signal.sig_no),
    no: '9',
    ro: String(node),
    t: now,
    li: now,
    xt: '3',
    crcl: 1,
    av: system.VersionName,
    an: system.appName,
    sp: isMac ? 'mac-electron' : 'pc-electron',
    smt: String(from),
    crt: appState.getState(STATE.ROOM.ROOM_TYPE) || commonData.roomType,
  };
}
