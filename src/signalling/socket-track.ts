import { SocketTrackLog } from '../base/log/logger';
import type { APMPointData } from '../monitoring/senders/apm';
import { AjaxCountType, ConnectType, DisConnectType, ReConnectType } from './protocol';

const ZERO_COUNTS = {
  sCount: 0,
  reSCount: 0,
  disSCount: 0,
  eCount: 0,
  reConPing6: 0,
  reConError: 0,
  disConAst: 0,
  disConPong: 0,
  reConEnotfound: 0,
  disConSign: 0,
  ajaxSCount: 0,
  ajaxECount: 0,
  ajaxDisconnected: 0,
};
type Counter = keyof typeof ZERO_COUNTS;

/** What isn't named here isn't counted. */
const OPEN_COUNTERS: Record<string, Counter> = {
  [ConnectType.INCLASS]: 'sCount',
  [ConnectType.RECON]: 'reSCount',
  [ConnectType.DISCON]: 'disSCount',
};
const RECONNECT_COUNTERS: Record<string, Counter> = {
  [ReConnectType.PING6]: 'reConPing6',
  [ReConnectType.ERROR]: 'reConError',
  [ReConnectType.ATS]: 'disConAst',
  [ReConnectType.PONG]: 'disConPong',
  [ReConnectType.ENOTFOUND]: 'reConEnotfound',
};
const POLL_COUNTERS: Record<string, Counter> = {
  [AjaxCountType.SUCCESS]: 'ajaxSCount',
  [AjaxCountType.ERROR]: 'ajaxECount',
  [AjaxCountType.DISCONNECTED]: 'ajaxDisconnected',
};

/** Counts how a class's connection fares; reported once, when the class connection stops. */
export class SocketTrack {
  private record = { point: 'socket_track', version: 'v1', uid: '', lessonId: '', ...ZERO_COUNTS };

  constructor(private readonly report: (point: APMPointData) => void) {}

  /** Every new connection starts the counts afresh. */
  bootstrap(uid: string, lessonId: string, version = 'v1'): void {
    this.record = { point: 'socket_track', version, uid, lessonId, ...ZERO_COUNTS };
  }

  conSuccess(type?: string): void {
    this.count(OPEN_COUNTERS, type);
  }

  conError(type?: string): void {
    if (type === ConnectType.INCLASS) this.record.eCount++;
  }

  reConnect(type: string): void {
    this.count(RECONNECT_COUNTERS, type);
  }

  disConnect(type?: string): void {
    if (type === DisConnectType.SIGN) this.record.disConSign++;
    if (type !== DisConnectType.STOP) return;
    SocketTrackLog.debug('停止长连接服务, 上报长连接监控数据', this.record);
    this.logPoint();
  }

  ajaxCount(type: string): void {
    this.count(POLL_COUNTERS, type);
  }

  logPoint(): void {
    this.report({ ...this.record });
  }

  private count(counters: Record<string, Counter>, type = ''): void {
    const counter = counters[type];
    if (counter) this.record[counter]++;
  }
}
