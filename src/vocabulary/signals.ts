import { enumOf, type ValueOf } from './table';

/** `sig_ss`: a change, or the whole state. */
export const SignalSSType = { normal: 1, snapshot: 2 } as const;
export type SignalSSType = ValueOf<typeof SignalSSType>;

/** `sig_v`. */
export const SignalVersion = { old: 0, new: 1 } as const;
export type SignalVersion = ValueOf<typeof SignalVersion>;

/** `interact_action` in a signal's extra record. */
export const SignalInteractAction = { start: 1, close: 2 } as const;
export type SignalInteractAction = ValueOf<typeof SignalInteractAction>;

/** `smt`, the source written into a signal for tracking. */
export const TrackSignalSourceType = {
  SHORT_REQUEST: 0,
  LONG_REQUEST: 1,
  MEDIA: 2,
  LOCAL_SIGNALS: 3,
} as const;
export type TrackSignalSourceType = ValueOf<typeof TrackSignalSourceType>;

/** Between a room's pages and the players of its notes and of a recorded lesson's signals. */
export const SignalPlayerIpcEvent = {
  UPDATE: 'SignalPlayerUpdate',
  SEEK: 'SignalPlayerSeek',
  GET_DATA: 'SignalPlayerGetData',
  RETURN_DATA: 'SignalPlayerReturnData',
  SYNC_MEDIA_TIMESTAMP: 'syncMediaTimeStamp',
  GET_VIDEO_THUMBNAIL: 'SignalPlayerGetVideoThumbnail',
} as const;
export type SignalPlayerIpcEvent = ValueOf<typeof SignalPlayerIpcEvent>;

/** The signal player of the AI classroom. */
export const AISignalPlayerIpcEvent = {
  AI_GET_SIGNALIST: 'AISignalPlayerGetSignalList',
  AI_GET_ROOM_CONTAINER: 'AISignalPlayerGetRoomContainer',
  /** The answer is an empty list, because AI lessons have no menu. */
  AI_GET_MENU_LIST: 'AISignalPlayerGetMenuList',
  AI_GET_VIDEO_THUMBNAIL: 'AISignalPlayerGetVideoThumbnail',
  AI_PLAY_ACTION: 'AISignalPlayerPlayAction',
  RETURN_DATA: 'AISignalPlayerReturnData',
  /** Type of the answer that tells of a container's failure. */
  AI_CONTAINER_ERROR_CB: 'AISignalPlayerContainerErrorCb',
} as const;
export type AISignalPlayerIpcEvent = ValueOf<typeof AISignalPlayerIpcEvent>;

/** A page's registration for classroom signals. */
export const SignalManagerIpcEvent = {
  REGISTER_EVENT: 'registerEvent',
  UNREGISTER_EVENT: 'unregisterEvent',
  CALL_EVENT: 'signalCallEvent',
} as const;
export type SignalManagerIpcEvent = ValueOf<typeof SignalManagerIpcEvent>;

/** How a signal reaches the client: messages and notes over the connection, or a recorded file. */
export const SOCKET_CHANNEL = enumOf('NORMAL', 'NOTE', 'LOCAL');
export type SOCKET_CHANNEL = ValueOf<typeof SOCKET_CHANNEL>;

/** Travels with every list of signals. */
export interface DeliveryOptions {
  channel: SOCKET_CHANNEL;
  /** The signals show a student who comes late what is open now. */
  from?: 'recovery';
  fromAjax?: boolean;
}

/** Events of the long connection. */
export const LCS_EVENT = enumOf(
  'LCS_INIT',
  'LCS_ON_MESSAGE',
  'LCS_HAS_CONNECTED',
  'LCS_HAS_CLOSED',
  'LCS_ON_ERROR',
  'LCS_SET_CLOSE',
  'SEND_MSG',
);
export type LCS_EVENT = ValueOf<typeof LCS_EVENT>;

/** Events of the signal pipeline. */
export const SP_EVENT = enumOf('SP_INIT', 'SP_ON_MESSAGE', 'SP_ON_FINISHED', 'SP_DEV_SEND');
export type SP_EVENT = ValueOf<typeof SP_EVENT>;

/** Steps of the signal players, and how far ahead of the media time notes play; in milliseconds. */
export const LOCAL_PLAY_STEP = 100;
export const NOTE_PLAY_STEP = 200;
export const NOTE_PLAY_TIME_SPACE = 500;

/** One signal of a class, as the service and recorded lessons hold it; pages get the whole record. */
export interface ClassSignal {
  /** The signal's subject, which decides who receives it. A number, or its text. */
  sig_no: number | string;
  /** The id that the sender has given to the signal. */
  sig_uid?: string;
  msg_id?: string | number;
  /** A note's number. */
  sig_id?: number;
  packId?: number;
  trace_id?: string | number;
  /** When it was made, in milliseconds on the service's clock. */
  time_produce?: number;
  /** A `SignalVersion`; the AI classroom closes questions with version 2. */
  sig_v?: number;
  smt?: number;
  data?: Record<string, unknown>;
  [more: string]: unknown;
}
