/** A student's side of a class without a window: everything of `src/signalling`, joined as the client joins it. */
import { GlobalEventManager, type lcsEvent, type signalEvent } from '../../src/base/events/event-bus';
import { StoreDocument } from '../../src/base/store/store-document';
import type { RoomFacts, SignalConfig } from '../../src/signalling/class-connection';
import type { Clock } from '../../src/signalling/clock';
import type { ConnectionServices } from '../../src/signalling/connection-settings';
import { MarkLog, type SendArchive } from '../../src/signalling/mark-log';
import { SignalFilter } from '../../src/signalling/signal-filter';
import { UlmoTest } from '../../src/signalling/signal-forwarder';
import { SignalPlayerManager } from '../../src/signalling/signal-player-manager';
import type { SignalWindow } from '../../src/signalling/signal-window';
import { SocketManager } from '../../src/signalling/socket-manager';
import { SocketMarkPoint } from '../../src/signalling/socket-mark-point';
import { SocketTrack } from '../../src/signalling/socket-track';
import type { ClassSignal } from '../../src/vocabulary';

type PageListener = Parameters<SignalWindow['onMainMessage']>[0];

/** A classroom's window as signals see it. */
export class RoomWindow implements SignalWindow {
  readonly listeners = new Set<PageListener>();
  readonly sentMessages: { event: string; data: unknown; target: unknown }[] = [];

  onMainMessage(listener: PageListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** A page says something. */
  say(name: string, data: unknown, sourceID = 7, sourceContainer = 'browserView'): void {
    for (const listener of [...this.listeners]) listener(name, data, { sourceID, sourceContainer });
  }

  send2RenderProcess(event: string, data: unknown, target: unknown): void {
    this.sentMessages.push({ event, data, target });
  }

  send2BWRenderProcess(event: string, data: unknown, target?: unknown): void {
    this.sentMessages.push({ event, data, target: { window: true, ...(target as object) } });
  }
}

export interface StudentOptions {
  clock: Clock;
  facts: RoomFacts;
  request?: ConnectionServices['request'];
  /** Folder of the quality log. */
  logFolder: string;
  sendArchive?: SendArchive;
}

export function createStudent({ clock, facts, logFolder, ...options }: StudentOptions) {
  const bus = new GlobalEventManager();
  const lcs: typeof lcsEvent = bus.namespace('lcs');
  const signals: typeof signalEvent = bus.namespace('signal');
  const store = new StoreDocument();
  const points: Record<string, unknown>[] = [];
  const traces: { signal: ClassSignal; code: number; channel: string }[] = [];
  const notices: string[] = [];
  const operatedIds: string[] = [];
  const request = options.request ?? (fetch as unknown as ConnectionServices['request']);
  const services: ConnectionServices = {
    clock,
    request,
    store,
    counters: new SocketTrack(point => points.push(point)),
    async saveToRegistry() {},
  };
  const filter = new SignalFilter({ readOperatedIds: () => operatedIds, readAnswerStates: () => [] }, text =>
    notices.push(text),
  );
  const forwarder = new UlmoTest(() => ({ isOn: false, address: '' }), request);
  const markListeners: ((mark: unknown) => void)[] = [];
  const marks = new SocketMarkPoint({
    clock,
    log: new MarkLog(logFolder, options.sendArchive ?? (async () => true), () => clock.now()),
    toClassTime: moment => moment,
    client: { os: 'test', app_id: 'test', version: '1', tjversion: 1 },
    sendsLogs: true,
    onPageMark: listener => markListeners.push(listener),
  });
  const dependencies = {
    services,
    filter,
    marks,
    forwarder,
    bus: lcs,
    releaseRealTimeClient() {},
    notify: (text: string) => void notices.push(text),
  };
  const connection = new SocketManager({ ...dependencies, readRoomFacts: () => facts });
  const trace = async (signal: ClassSignal, code: number, channel: string) =>
    void traces.push({ signal, code, channel });
  const routing = new SignalPlayerManager({
    clock,
    filter,
    forwarder,
    trace,
    lcsBus: lcs,
    signalBus: signals,
  });
  const window = new RoomWindow();

  return {
    connection,
    routing,
    window,
    store,
    points,
    traces,
    notices,
    /** Ids of signals that the class's page has dealt with itself. */
    operatedIds,
    filter,
    services,
    lcs,
    signals,
    /** Adds an entry to the quality log, as a page does. */
    addMark: (point: string, data: object) => {
      for (const listener of markListeners) listener({ point, data });
    },
    /** The page has opened, its containers are there, the class begins. */
    async enter(config: SignalConfig): Promise<void> {
      connection._bootstrap(config);
      routing._bootstrap(config, window);
      routing._whenPermanentInitDone();
      await connection._start();
    },
    startAgain: () => connection._start(),
    leave(): void {
      connection._stop();
      routing._stop();
    },
  };
}
