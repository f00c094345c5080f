/** What the parts of one class connection share. */
import type { NetRequestOptions, NetResponse } from '../base/http/net-request';
import type { ClassSignal, DeliveryOptions } from '../vocabulary';
import { getWsUrl, type ServerAddresses } from './addresses';
import type { Clock } from './clock';
import type { IdcConfig, Intervals, LongConnSign, ScsConfig } from './protocol';
import type { SocketTrack } from './socket-track';

/** The signature record as the connection uses it. */
export interface ConnectionSettings extends Intervals, ServerAddresses {
  connSign: string;
  signAvailableTime: number;
  product: string | undefined;
  idcConfig: Partial<IdcConfig>;
  idcTag: string;
}

const NEVER = Number.POSITIVE_INFINITY;

/** In force where the record names no interval; "never" switches the check off. */
const DEFAULT_INTERVALS: Intervals = {
  pingInterval: NEVER,
  checkInterval: NEVER,
  ackSyncInterval: NEVER,
  notePingInterval: 3000,
  notePongTimeout: 8000,
  ackNoteSyncInterval: NEVER,
  waitNotetime: 1500,
  scsNoteInterval: NEVER,
};

/** Throws when the servers' addresses are no use. A record without servers leaves those of `previousSettings`. */
export function readSettings(sign: LongConnSign, previousSettings?: ConnectionSettings): ConnectionSettings {
  const { connSign } = sign;
  const idcConfig = sign.idc?.idcList?.[0];
  const servers = idcConfig && { idcConfig, idcTag: idcConfig.idcTag, ...getWsUrl(idcConfig, connSign) };
  return {
    ...(previousSettings ?? { idcConfig: {}, idcTag: '', scsUrl: '', messageUrl: '', wsUrl: '', wssUrl: '' }),
    ...servers,
    ...readIntervals(sign),
    connSign,
    product: sign.product,
    signAvailableTime: Number(sign.signAvailableTime ?? NEVER),
  };
}

function readIntervals(sign: LongConnSign): Intervals {
  const names = Object.keys(DEFAULT_INTERVALS) as (keyof Intervals)[];
  const entries = names.map(name => [name, Number(sign[name] ?? DEFAULT_INTERVALS[name])]);
  const intervals: Intervals = Object.fromEntries(entries);
  // A connection that may be silent for 0 ms would always count as dead.
  const { checkInterval, notePongTimeout } = intervals;
  return {
    ...intervals,
    checkInterval: checkInterval || NEVER,
    notePongTimeout: notePongTimeout || NEVER,
  };
}

/** The connection's callbacks. */
export interface ConnectionListeners {
  onConnectSuccess(): void;
  /** The connection has ended for good. */
  onConnectFail(state: number): void;
  onConnectClose(): void;
  onError(): void;
  /** No socket for now: another attempt follows. */
  onOutage(): void;
  /** The class's servers have answered, over the socket or HTTP. */
  onAlive(): void;
  /** Signals to hand on. */
  onMsg(signals: ClassSignal[], options: DeliveryOptions): void;
  /** Every signal that came in, also one that has to wait or came before. */
  onSignalReceived(signals: ClassSignal[], options: DeliveryOptions): void;
}

export interface ConnectionParameters {
  scsConfig: ScsConfig;
  /** Name under which the place in the message stream is stored. */
  connectID: string;
  regCacheID?: string;
  uid?: string | number;
  lessonId?: string | number;
  liveRoomId?: string | number;
  streamId?: string;
  /** Whether notes (channel 6) are received as well. */
  enableChannel6?: boolean;
  enablePongCheck?: boolean;
  enableAts?: boolean;
  needSave2Reg?: boolean;
}

type Request = (url: string, options: NetRequestOptions) => Promise<Pick<NetResponse, 'json' | 'headers'>>;

/** What a connection is given to work with. */
export interface ConnectionServices {
  clock: Clock;
  request: Request;
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  /** Keeps a stream's place for other programs of the computer as well. */
  saveToRegistry(name: string, version: number): Promise<void>;
  counters: SocketTrack;
}

/** The connection as its channels see it. */
export interface Connection {
  readonly settings: ConnectionSettings;
  /** While no socket brings anything, signals are fetched over HTTP. */
  readonly enableAjax: boolean;
  /** Whether the connection has ended. Its listeners get nothing any more. */
  readonly isEnded: boolean;
  readonly listeners: ConnectionListeners;
  sendSocket(frame: object | string): void;
  /** Resolves to the JSON of the response, whatever its status. */
  post(url: string, body: string, headers?: Record<string, string>): Promise<unknown>;
}

export const JSON_HEADERS = { 'Content-Type': 'application/json' };
