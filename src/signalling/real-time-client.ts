import type { lcsEvent } from '../base/events/event-bus';
import { SocketLiteManager as Log } from '../base/log/logger';
import type { ClassSignal, DeliveryOptions } from '../vocabulary';
import type { ConnectionServices } from './connection-settings';
import type { LongConnSign } from './protocol';
import { PureSignalManager, type TraceSignal } from './pure-signal-manager';
import type { SignalFilter } from './signal-filter';
import type { SignalWindow } from './signal-window';
import { SocketService } from './socket-service';

/** What a room page sends to get a connection for itself. */
interface RealTimeRequest {
  connectID: string;
  scsConfig: LongConnSign;
  uid: string | number;
  streamId?: string;
  lessonID?: string | number;
}

export interface RealTimeDependencies {
  services: ConnectionServices;
  filter: SignalFilter;
  trace: TraceSignal;
  bus: Pick<typeof lcsEvent, 'emit'>;
  getLiveRoomId(): number;
}

/** The reduced connection that a room page may have before its class: messages only, without notes. */
export class RealTimeClient {
  private lcsClient: SocketService | undefined;
  private deliverer: PureSignalManager | undefined;
  private roomIds: { configLessonId: unknown; configLiveRoomId: unknown } | undefined;

  constructor(private readonly dependencies: RealTimeDependencies) {}

  /** Does nothing while a connection is open. Throws when the page's request names no servers. */
  start(request: unknown, window: SignalWindow | null): void {
    if (this.lcsClient || !window) return;
    const { connectID, uid, streamId = '', lessonID, scsConfig } = request as RealTimeRequest;
    const { services, filter, trace, getLiveRoomId } = this.dependencies;
    const reducedOptions = { enableChannel6: false, enableAts: false, needSave2Reg: false };
    this.lcsClient = new SocketService(
      {
        connectID,
        uid,
        streamId,
        scsConfig: { lcsChannelId: '', longConnSign: scsConfig },
        ...reducedOptions,
      },
      {
        onMsg: (signals, options) => this.onLCSMessage(signals, options),
        onConnectSuccess: () => Log.info('onConnectSuccess'),
        onConnectFail: state => Log.error('onConnectFail', state),
      },
      services,
    );
    this.roomIds = { configLessonId: lessonID, configLiveRoomId: getLiveRoomId() };
    this.deliverer = new PureSignalManager(window, trace);
    filter._bootstrap({ isAI: false });
    void this.lcsClient.connect();
  }

  stop(): void {
    this.lcsClient?.disconnect('lite stop');
    this.deliverer?.reset();
    this.lcsClient = this.deliverer = undefined;
  }

  private onLCSMessage(signals: ClassSignal[], options: DeliveryOptions): void {
    if (signals.length === 0 || !this.roomIds) return;
    Log.info('socket message', signals);
    const { filter, bus } = this.dependencies;
    bus.emit('message', signals, options);
    const roomSignals = filter._filterOperatedSignal(filter._filterLessonId(this.roomIds, signals));
    this.deliverer?.handleSignalsWithFilter(filter._filterMsgId(roomSignals), options.channel);
  }
}
