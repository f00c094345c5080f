/** What the views over the home page, such as a practice game, can ask. */
import { channelsFor, prefixed } from './channel';
import type {
  HookReport,
  ProxiedForm,
  ProxiedRequest,
  TextReading,
  V2HandleResult,
} from './second-generation';

const { request } = channelsFor('calling');
/** For channels that read packages. */
const filing = channelsFor('filing');

export const beforeClassRequests = prefixed('PC_BEFORECLASS_V2:', {
  /** A game's page has finished a lifecycle hook (`Hooks`). */
  hookFinished: request<(report: HookReport) => true>(),
  AssetsCheck: filing.request<(path: string) => { path: string; children: string[] }[]>({
    reads: path => [path],
  }),
  HttpRequest: request<
    (form: ProxiedForm) => V2HandleResult<{ errorTips: string; errNo?: unknown; data?: unknown }>
  >({
    fetches: ({ url }) => [url],
  }),
  CoreHttpRequest: request<
    (request: ProxiedRequest) => { errorTips: string; errCode: number; data: unknown }
  >({ fetches: ({ url }) => [url] }),
  FileReader: filing.request<(file: TextReading) => V2HandleResult<{ content: string }>>({
    reads: ({ filePath }) => [filePath],
  }),
});

/** The channel of the named event centre, both ways. */
export const EVENTS_CENTER_CHANNEL = '__SHELL_EVENTS_CENTER__';

/** Reserved names of participants; all others are the pages' own. */
export const Participant = {
  MAIN: 'main',
  /** Any sender, or everybody. */
  ALL: '*',
  /** The sender itself, for events that it sends to its own listeners. */
  SELF: '__SHELL_EVENTS_SELF__',
} as const;

/** An event or a question that a page sends to other participants by their names. */
export interface EventsCenterRecord {
  /** "NORMAL" sends an event. Anything else is a question: the sender waits for the handlers' results. */
  type?: 'NORMAL' | 'RESPONSIVE';
  toName: string | string[];
  eventName: string | string[];
  /** Arguments of the listeners and handlers. */
  payload: unknown[];
  /** How long a page may take to answer. Milliseconds. */
  timeout?: number;
}

/** An event or a question, as the main process passes it on to a page. */
export interface EventsCenterPush extends Pick<EventsCenterRecord, 'type' | 'eventName' | 'payload'> {
  fromName: string;
  /** The channel for the answer to this question alone. */
  handlerName?: string;
}

export interface EventsCenterReply {
  /** 200, or a failure. */
  code: number;
  message: string;
  /** A result for each event. */
  payload?: unknown[];
}

export const eventsCenterRequests = {
  [EVENTS_CENTER_CHANNEL]: request<(record: EventsCenterRecord) => unknown>(),
};

/** Where a view lies; without a size it fills the window below the home page's header. */
export interface ViewPlace extends Partial<Record<'x' | 'y' | 'width' | 'height', number>> {
  /** The view keeps its size when the window is resized. */
  staticSize?: boolean;
  transparent?: boolean;
}

/** The answer to a page that asked to open a view over the home page. */
export interface CommonBVLoadResult {
  /** -1 when there is no view. */
  id: number;
  errNo: 0 | 1;
  errMsg: string;
}
