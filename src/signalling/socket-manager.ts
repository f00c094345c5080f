import type { lcsEvent } from '../base/events/event-bus';
import { SocketManagerLog } from '../base/log/logger';
import { isDev } from '../base/tools/environment';
import { type ClassSignal, LCS_EVENT } from '../vocabulary';
import { connectionParametersOf, isUnderReview, type RoomFacts, type SignalConfig } from './class-connection';
import { ConnectionNotices } from './connection-notices';
import type { ConnectionListeners, ConnectionServices } from './connection-settings';
import { ConnectType, DisConnectType } from './protocol';
import type { SignalFilter } from './signal-filter';
import type { UlmoTest } from './signal-forwarder';
import { ISocketActionEnum, type SocketMarkPoint } from './socket-mark-point';
import { SocketService } from './socket-service';

export interface SocketManagerDependencies {
  services: ConnectionServices;
  readRoomFacts: () => RoomFacts;
  filter: SignalFilter;
  marks: SocketMarkPoint;
  forwarder: UlmoTest;
  /** Where the signals go. */
  bus: Pick<typeof lcsEvent, 'emit'>;
  /** Ends the connection that a page has opened for itself: the class has its own now. */
  releaseRealTimeClient(): void;
  /** Tells the student why the lesson stands still. */
  notify(text: string): void;
}

/** Owns the connection of the class in progress. */
export class SocketManager {
  private lcsClient: SocketService | undefined;
  private config: SignalConfig = {};
  private readonly notices: ConnectionNotices;

  constructor(private readonly dependencies: SocketManagerDependencies) {
    this.notices = new ConnectionNotices(dependencies.services.clock, text => {
      // A recorded lesson has its signals on the disk, and goes on without a connection.
      if (!this.config.enableLocalSignalPlayer) dependencies.notify(text);
    });
  }

  /** Builds the connection without opening it. */
  _bootstrap(config: SignalConfig): void {
    SocketManagerLog.info('_bootstrap', config);
    this.config = config;
    this._stop();
    const facts = this.dependencies.readRoomFacts();
    if (isUnderReview(config, facts)) {
      SocketManagerLog.info('[长链接]: 教师审核状态为 1, 不创建长链接');
      return;
    }
    this.dependencies.releaseRealTimeClient();
    const parameters = connectionParametersOf(config, facts);
    SocketManagerLog.info('[长链接]: 初始化配置：', parameters);
    try {
      const { scsConfig } = parameters;
      if (!scsConfig) throw new Error('the service names no connection for this room');
      const { services } = this.dependencies;
      this.lcsClient = new SocketService({ ...parameters, scsConfig }, this.createListeners(), services);
    } catch (error) {
      SocketManagerLog.error('createClient error:', error);
    }
    if (!config.enableSocketChannel6 && !isDev) return;
    const idcTag = parameters.scsConfig?.longConnSign?.idc?.idcList?.[0]?.idcTag;
    this.dependencies.marks.init(idcTag);
  }

  /** Returns once the connection is being opened. */
  async _start(): Promise<void> {
    this.dependencies.forwarder._bootstrap();
    const client = this.lcsClient;
    if (!client) return;
    this.notices.onLost();
    if (!this.config.isAI) await client.startRecoverLogic();
    await client.connect(ConnectType.INCLASS);
  }

  _stop(): void {
    this.lcsClient?.disconnect(DisConnectType.STOP);
    this.lcsClient = undefined;
    this.notices.stop();
    // Also without a connection, because the room's page may have begun to record the student's time in the room.
    this.dependencies.marks.markExitROOM();
  }

  private createListeners(): ConnectionListeners {
    const { filter, marks, bus, services } = this.dependencies;
    const hasNotes = Boolean(this.config.enableSocketChannel6);
    const onDown = () => {
      marks.updateLCSStatus(false);
      const now = services.clock.now();
      if (hasNotes) marks.markConnect({ action: ISocketActionEnum.SOCKET_FAILED, st: now, et: now });
    };
    return {
      onMsg: (signals, options) =>
        void bus.emit(LCS_EVENT.LCS_ON_MESSAGE, filter._LCSDataFilter(signals, options), options),
      onSignalReceived: (signals: ClassSignal[], options) => {
        marks.updateLCSStatus(true);
        if (hasNotes && signals.length > 0) marks.handleSignal(signals, options);
      },
      onConnectSuccess: () => {
        marks.updateLCSStatus(true);
        const { connectTime: st, connectSuccessTime: et } = this.lcsClient?.context ?? {};
        if (hasNotes) marks.markConnect({ action: ISocketActionEnum.SOCKET_SUCCESS, st, et });
      },
      onConnectFail: state => {
        SocketManagerLog.info('onConnectFail', state);
        onDown();
        this.notices.onExpired();
      },
      onConnectClose: onDown,
      onError: onDown,
      onOutage: () => this.notices.onLost(),
      onAlive: () => this.notices.onAlive(),
    };
  }
}
