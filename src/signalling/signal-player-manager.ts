import { join } from 'node:path';
import type { lcsEvent, signalEvent } from '../base/events/event-bus';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { SignalManagerLog } from '../base/log/logger';
import {
  type ClassSignal,
  type DeliveryOptions,
  LCS_EVENT,
  SOCKET_CHANNEL,
  SP_EVENT,
  sourceNameNoMap,
} from '../vocabulary';
import type { SignalConfig } from './class-connection';
import type { Clock } from './clock';
import { _getREPLAYRulesV2 } from './ignore-rules';
import { EMPTY_RECORDING, LocalSignalPlayer, readThumbnails } from './local-signal-player';
import { NOTESignalPlayer } from './note-signal-player';
import { PureSignalManager, type TraceSignal } from './pure-signal-manager';
import { SignalStore } from './recorded-signals';
import type { SignalFilter } from './signal-filter';
import type { UlmoTest } from './signal-forwarder';
import type { SignalWindow } from './signal-window';

/** The packages that a recorded lesson's signals and its video's small pictures come in. */
const { LBP_SIGNAL, THUMBNAIL_PLAYBACK } = sourceNameNoMap;

const SIGNAL_FILE_NAME = 'merge_signal.txt';

export interface RoutingDependencies {
  clock: Clock;
  filter: SignalFilter;
  forwarder: UlmoTest;
  trace: TraceSignal;
  /** Brings what the connection receives. */
  lcsBus: Pick<typeof lcsEvent, 'on' | 'off'>;
  /** Tells everybody in the main process of the signals that are due. */
  signalBus: Pick<typeof signalEvent, 'on' | 'off' | 'emit'>;
}

/**
 * Filters the signals of a class, which come from the connection or a recording, and sends them to the class's pages and
 * to all listeners of SP_ON_MESSAGE.
 */
export class SignalPlayerManager {
  private config: SignalConfig = {};
  private deliverer: PureSignalManager | undefined;
  private notePlayer: NOTESignalPlayer | undefined;
  private localPlayer: LocalSignalPlayer | undefined;

  constructor(private readonly dependencies: RoutingDependencies) {}

  _bootstrap(config: SignalConfig, window: SignalWindow): void {
    this._stop();
    this.config = config;
    const { clock, filter, trace } = this.dependencies;
    filter._bootstrap(config);
    this.deliverer = new PureSignalManager(window, trace);
    const announceOn = (channel: SOCKET_CHANNEL) => (dueSignals: ClassSignal[]) =>
      this.announce(dueSignals, channel);
    if (config.enableSocketChannel6) {
      this.notePlayer = new NOTESignalPlayer(window, clock, announceOn(SOCKET_CHANNEL.NOTE));
    }
    const isRecorded = config.enableLocalSignalPlayer && !config.isAI;
    const lesson = isRecorded ? openRecordedLesson(config) : EMPTY_RECORDING;
    this.localPlayer = new LocalSignalPlayer(window, lesson, announceOn(SOCKET_CHANNEL.LOCAL));
    this.dependencies.lcsBus.on(LCS_EVENT.LCS_ON_MESSAGE, this.onConnectionBatch);
    this.dependencies.signalBus.on(SP_EVENT.SP_ON_MESSAGE, this.sendToPages);
  }

  /** Starts the notes when the containers are there. */
  _whenPermanentInitDone(): void {
    this.notePlayer?.init();
  }

  /** Ends the class's players, and removes the listeners that `_bootstrap` has added. */
  _stop(): void {
    if (!this.deliverer) return;
    const { filter } = this.dependencies;
    this.notePlayer?.stop();
    this.localPlayer?.stop();
    this.deliverer.reset();
    this.dependencies.lcsBus.off(LCS_EVENT.LCS_ON_MESSAGE, this.onConnectionBatch);
    this.dependencies.signalBus.off(SP_EVENT.SP_ON_MESSAGE, this.sendToPages);
    filter._stop();
    this.notePlayer = this.localPlayer = this.deliverer = undefined;
  }

  private announce(signals: ClassSignal[], channel: SOCKET_CHANNEL, immediate = false): void {
    this.dependencies.signalBus.emit(SP_EVENT.SP_ON_MESSAGE, signals, channel, immediate);
  }

  private readonly onConnectionBatch = (batch: ClassSignal[], { channel, from }: DeliveryOptions): void => {
    if (!batch?.length) return;
    const { filter, forwarder } = this.dependencies;
    const isRecovery = from === 'recovery';
    SignalManagerLog.info(channel, isRecovery, batch.map(signal => describe(signal, channel)).join());
    const roomSignals = filter._filterOperatedSignal(this.filterByRoom(batch, channel));
    if (channel !== SOCKET_CHANNEL.NORMAL && !isRecovery) {
      if (this.notePlayer) this.notePlayer.handleSignals(roomSignals);
      else
        for (const signal of roomSignals)
          logDroppedSignal('SignalPlayerManager', signal, 'signo_lcs_channel is off');
      return;
    }
    const newSignals = filter._filterMsgId(roomSignals, isRecovery);
    this.announce(newSignals, channel, isRecovery);
    // The tests' collector compares what came in with what was passed on, so it gets both.
    forwarder._sendData(newSignals);
  };

  private filterByRoom(batch: ClassSignal[], channel: SOCKET_CHANNEL): ClassSignal[] {
    if (channel !== SOCKET_CHANNEL.NORMAL) return batch;
    const { lessonId: configLessonId, liveRoomId: configLiveRoomId } = this.config;
    return this.dependencies.filter._filterLessonId({ configLessonId, configLiveRoomId }, batch);
  }

  /** Sends due signals to the pages that have registered for their numbers. */
  private readonly sendToPages = (
    signals: ClassSignal[],
    channel: SOCKET_CHANNEL,
    immediate?: boolean,
  ): void => {
    if (!signals?.length) return;
    SignalManagerLog.info('SP_ON_MESSAGE', channel, immediate, signals.length, signals[0]);
    this.dependencies.forwarder._sendData(signals);
    const isReleasedNote = channel === SOCKET_CHANNEL.NOTE && !immediate;
    const newSignals = isReleasedNote ? this.dependencies.filter._filterMsgIdV2(signals) : signals;
    this.deliverer?.handleSignalsWithFilter(newSignals, channel);
  };
}

const describe = ({ sig_no, time_produce, sig_id, msg_id }: ClassSignal, channel: SOCKET_CHANNEL) =>
  channel === SOCKET_CHANNEL.NOTE ? `${sig_no}_${time_produce}_${sig_id}` : `${sig_no}_${msg_id}`;

function openRecordedLesson({ courseConfig, sourceConfig }: SignalConfig) {
  const folder = sourceConfig?.[LBP_SIGNAL]?.path;
  if (!folder) {
    SignalManagerLog.info('not found lbp path config!!');
    return EMPTY_RECORDING;
  }
  const store = new SignalStore(join(folder, SIGNAL_FILE_NAME));
  const rules = _getREPLAYRulesV2(courseConfig?.signo_filter_blacklist);
  const thumbnails = readThumbnails(sourceConfig?.[THUMBNAIL_PLAYBACK]?.path);
  return { store, rules, thumbnails };
}
