/**
 * What the class connection and its servers say to each other. The web socket's address is `/elive?secsign=<connSign>`. It
 * asks for the subprotocol "push", and the server has to confirm it: libraries do that only if they are told its name.
 */
import type { ValueOf } from '../vocabulary';

export const ConnectStatus = { CONNECTING: 0, OPEN: 1, CLOSING: 2, CLOSED: 3 } as const;
export type ConnectStatus = ValueOf<typeof ConnectStatus>;

/** Plain or secure socket address. */
export const WSProtocol = { WS: 'ws', WSS: 'wss' } as const;
export type WSProtocol = ValueOf<typeof WSProtocol>;

export const ConnectType = { INCLASS: 'inclass', DISCON: 'discon', RECON: 'recon' } as const;
export type ConnectType = ValueOf<typeof ConnectType>;

export const ReConnectType = {
  PING5: 'ping5',
  SERVER_ERROR: 'server_error',
  PING6: 'ping6',
  ERROR: 'error',
  PONG: 'pong',
  ATS: 'ats',
  ENOTFOUND: 'enotfound',
} as const;
export type ReConnectType = ValueOf<typeof ReConnectType>;

export const DisConnectType = { SIGN: 'sign', STOP: 'stop' } as const;
export type DisConnectType = ValueOf<typeof DisConnectType>;

/** Why a connection has ended for good. */
export const FAILSTATE = { SIGN: 1, PULL: 2 } as const;
export type FAILSTATE = ValueOf<typeof FAILSTATE>;

/** How a poll for notes over HTTP went. */
export const AjaxCountType = { SUCCESS: 'success', ERROR: 'error', DISCONNECTED: 'disconnected' } as const;
export type AjaxCountType = ValueOf<typeof AjaxCountType>;

export const PING_MESSAGE = '#9#';
export const PONG_MESSAGE = '#10#';

/** `sig_no` of a frame. */
export const FRAME = {
  /** New messages wait. */
  PUSHMESSAGE: 50001,
  PULLMESSAGE: 50002,
  /** The answer to a pull. */
  MESSAGE: 50003,
  SERVESTATE: 50005,
  /** Messages that come without a pull. */
  SERVERPUSH: 50006,
  /** The same three for notes: pull, its answer, a single one. */
  COMPENSTATEPULLMESSAGE: 60003,
  COMPENSTATEDATAMESSAGE: 60004,
  COMPENSTATEMESSAGE: 60005,
} as const;

/** Frames that show that the connection is alive. */
export const RECEIVEMSG: ReadonlySet<unknown> = new Set([
  PONG_MESSAGE,
  FRAME.PUSHMESSAGE,
  FRAME.MESSAGE,
  FRAME.SERVERPUSH,
  FRAME.COMPENSTATEDATAMESSAGE,
  FRAME.COMPENSTATEMESSAGE,
]);

export const DEFAULT_SETTING = { LOOP_INTERVAL: 1000, RECONNECT_INTERVAL: 3000 } as const;

/** A data centre's servers. Only the first of a list is used. */
export interface IdcConfig {
  idcTag: string;
  /** Missing if the socket must be encrypted, so that others in the same network can't read or change the signals. */
  wsHost?: string;
  wsPort?: number | string;
  wssHost: string;
  wssPort: number | string;
  /** Pulls of messages over HTTP: an address, or a path on the data centre's origin. */
  scsUrl: string;
  /** Preferred to `scsUrl`. */
  messageUrl?: string;
  scsPathDomain?: string;
  noteUrl: string;
  /**
   * These two tell a student who comes late what is open. A service that can't tell has to say so in JSON, such as
   * {"errNo": 1}: all questions of the class then open again. After an error page they open later and, for a student
   * without a web socket, never.
   */
  getlastsignalUrl: string;
  getsignalsUrl: string;
  /** Tells when the class has moved to other servers. */
  atsAddr?: string;
  atsTimerInterval?: number;
}

/** The service's permission to connect, with the servers and the intervals to use. Times are in milliseconds. */
export interface LongConnSign extends Partial<Intervals> {
  /** A credential: never logged. It becomes part of addresses as it is, so it must not need escaping there. */
  connSign: string;
  /** On the service's clock. */
  signAvailableTime?: number;
  product?: string;
  idc?: { idcList?: IdcConfig[] };
}

export interface Intervals {
  /** Between two heartbeats. */
  pingInterval: number;
  /** A connection that has been silent for so long is dead. */
  checkInterval: number;
  /** Between two pulls of messages. */
  ackSyncInterval: number;
  /** The same three for notes. */
  notePingInterval: number;
  notePongTimeout: number;
  ackNoteSyncInterval: number;
  /** The least time between two pulls of notes. */
  waitNotetime: number;
  /** Between two polls over HTTP while no socket brings anything. */
  scsNoteInterval: number;
}

export interface ScsConfig {
  /** The stream of the class's notes. */
  lcsChannelId: string;
  longConnSign: LongConnSign;
}

/** The permission to connect to one live room. The service sends a list of them. */
export interface RoomConnection extends ScsConfig {
  /** Always a number, even if it comes as text. */
  liveRoomId: string | number;
}

/** A note as it travels; `msg_data` is its signal as JSON text. */
export interface NoteEntry {
  /** Counts the notes of a class without a gap. It goes on after the class server has restarted. */
  signal_id: number | string;
  msg_data?: unknown;
}

/** Frames and HTTP answers come from outside: every member is checked where it is read. */
export interface ServerFrame {
  sig_no?: unknown;
  cur_ver_id?: unknown;
  msg_list?: unknown;
  has_more?: unknown;
  err_no?: unknown;
  streamid?: unknown;
  signal_id?: unknown;
  msg_data?: unknown;
}
