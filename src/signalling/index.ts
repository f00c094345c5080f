/** Creates the objects that receive the signals of classes, and connects them to the rest of the client. */
import { commonData } from '../base/class-data/common-data';
import { lcsEvent, signalEvent } from '../base/events/event-bus';
import { netRequest } from '../base/http/net-request';
import { time } from '../base/http/server-time';
import { localData } from '../base/store/local-data';
import { isDev, isWindows } from '../base/tools/environment';
import { BaseRegedit, SCSCacheSetting } from '../base/tools/registry-settings';
import { APP_LCS_LOG_PATH, apis, runtimeConfig } from '../config';
import { signInstance } from '../monitoring/reports/signal-trace';
import { apmTool } from '../monitoring/senders/apm';
import { markPointInstance } from '../monitoring/senders/mark-points';
import { asRecord } from '../monitoring/senders/values';
import { LocalDataKey, MARK_POINT_TYPE_ENUM } from '../vocabulary';
import { type Clock, computerTime } from './clock';
import type { ConnectionServices } from './connection-settings';
import { MarkLog } from './mark-log';
import { sendMarkArchive } from './mark-upload';
import { SignalNotices } from './notices';
import type { TraceSignal } from './pure-signal-manager';
import { RealTimeClient } from './real-time-client';
import { SignalFilter } from './signal-filter';
import { UlmoTest } from './signal-forwarder';
import { SignalPlayerManager } from './signal-player-manager';
import { SocketManager } from './socket-manager';
import { SocketMarkPoint } from './socket-mark-point';
import { SocketTrack } from './socket-track';
import { operatedSignals, readRoomFacts } from './stored-facts';

const clock: Clock = { ...computerTime, serverNow: () => time._getNowTimeStamp() };

const services: ConnectionServices = {
  clock,
  request: netRequest,
  store: localData,
  counters: new SocketTrack(point => apmTool._log2APMV2(point)),
  async saveToRegistry(name, version) {
    if (!isWindows) return;
    const mark = await BaseRegedit.getRegeditValue(SCSCacheSetting, 'scsMsgSign');
    const value = { value: version, type: 'REG_QWORD' } as const;
    await BaseRegedit.setRegeditValue(SCSCacheSetting, { [name + mark]: value });
  },
};

const trace: TraceSignal = (signal, code, channel) => signInstance.signLogUpload(signal, code, channel);

export const signalNotices = new SignalNotices();
export const signalFilter = new SignalFilter(operatedSignals, text => signalNotices.notify(text));

const forwarder = new UlmoTest(
  () => ({
    isOn: Boolean(runtimeConfig.interactDebug),
    serial: asRecord(asRecord(localData.get(LocalDataKey.LIBRARY_SYSTEM_INFO)).deviceInfo).serial as
      | string
      | undefined,
    address: isDev ? apis.ULMO_LCS_DEV : apis.ULMO_LCS,
  }),
  netRequest,
);

/**
 * Converts a time of this computer to the clock that media and class servers share. The classroom page knows the
 * difference more exactly than the client.
 */
function toClassTime(moment: number): number {
  const { ntpOffset } = time._getNowMediaTime();
  const isUsable = ntpOffset && ntpOffset < 9_999_999;
  return moment + (isUsable ? ntpOffset : time._getNowTimeStamp() - clock.now());
}

const marks = new SocketMarkPoint({
  clock,
  log: new MarkLog(APP_LCS_LOG_PATH, sendMarkArchive, clock.now),
  toClassTime,
  client: {
    os: runtimeConfig.appOs,
    app_id: runtimeConfig.appId,
    version: runtimeConfig.appVersion,
    tjversion: 1,
  },
  sendsLogs: !isDev,
  onPageMark: listener =>
    markPointInstance.registry(MARK_POINT_TYPE_ENUM.LCS, (_kind, mark) => listener(mark)),
});

/** The connection that a room page may have for itself, outside a class. */
export const realTimeClient = new RealTimeClient({
  services,
  // A filter of its own. The class's filter would later drop signals as copies of those from this connection.
  filter: new SignalFilter(operatedSignals, text => signalNotices.notify(text)),
  trace,
  bus: lcsEvent,
  getLiveRoomId: () => commonData.getLiveRoomId(),
});

/** The connection of the class in progress. */
export const socketManager = new SocketManager({
  services,
  readRoomFacts,
  filter: signalFilter,
  marks,
  forwarder,
  bus: lcsEvent,
  releaseRealTimeClient: () => realTimeClient.stop(),
  notify: text => signalNotices.notify(text),
});

/** Takes the signals of the class in progress to its pages and to SP_ON_MESSAGE. */
export const signalPlayerManager = new SignalPlayerManager({
  clock,
  filter: signalFilter,
  forwarder,
  trace,
  lcsBus: lcsEvent,
  signalBus: signalEvent,
});
