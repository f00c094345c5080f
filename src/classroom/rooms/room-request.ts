/** Reads a request to go to class, and decides which room it opens and by which road. */

import { GoClassRoomLog } from '../../base/log/logger';
import { isObject } from '../../base/tools/type-guards';
import { isOwnPage } from '../../network/rights/service-pages';
import { RoomType } from '../../vocabulary';
import { parseJson } from '../../vocabulary/parse-json';

/** [the window that asks, what it asks for], or only the latter. */
export type GoClassRoomArgs = readonly unknown[];

export interface RoomOptions {
  /** Address of the room's page. */
  enter?: string;
  /** A downloaded lesson: `url` is its page, `id` the lesson, `uid` the student. */
  offline?: unknown;
  url?: string;
  id?: string;
  uid?: string;
  /** JSON text that holds the `bizType`. */
  bizLine?: string;
  /** The room's page is an older web classroom, which calls the first host object. */
  sanLive?: unknown;
}

const URL_ARGUMENTS = [
  'lessonId',
  'courseId',
  'ai',
  'isTeacher',
  'isPlayback',
  'liveStage',
  'liveRoomId',
] as const;
/** Arguments in the room's address, as text. Each counts as set unless it is empty: `ai=0` is an AI lesson. */
export type RoomUrlArguments = Partial<Record<(typeof URL_ARGUMENTS)[number], string>>;

export type PreDownloadKind = 'mix' | 'ai';

export interface RoomRequest {
  /** The id of the window that asks, or a text that its page's address holds. */
  asker: unknown;
  /** A text is the address of an older web classroom. */
  options: RoomOptions | string;
  isOffline: boolean;
  urlArguments: RoomUrlArguments;
}

export interface Road {
  leadsTo: 'classroom' | 'older classroom' | 'offline room';
  roomType: RoomType;
  /** Rules, updates and switches are looked at first. */
  needsEntryCheck: boolean;
  preDownload?: PreDownloadKind;
}

/** Reads the request's list. Returns undefined if it asks for no room. */
export function readRequest(list: GoClassRoomArgs): RoomRequest | undefined {
  const hasOnlyOptions = list.length === 1;
  const options = parseOptions(hasOnlyOptions ? list[0] : list[1]);
  const isAddress = typeof options === 'string' && !hasOnlyOptions && URL.canParse(options);
  if (!isAddress && !isObject(options)) return undefined;
  const roomOptions = options as RoomOptions | string;
  const isOffline =
    typeof roomOptions === 'string' ? roomOptions.includes('.m3u8') : Boolean(roomOptions.offline);
  return {
    asker: list[0],
    options: roomOptions,
    isOffline,
    urlArguments: isOffline ? {} : parseUrlArgs(roomOptions),
  };
}

const parseOptions = (value: unknown) =>
  typeof value === 'string' ? parseJson<unknown>(value, value) : value;

export function parseUrlArgs(options: RoomOptions | string): RoomUrlArguments {
  const address = typeof options === 'string' ? options : options.enter;
  if (!address) {
    GoClassRoomLog.error('parseUrlArgs: URL source is empty');
    return {};
  }
  if (!URL.canParse(address)) {
    GoClassRoomLog.error('parseUrlArgs error: ', address);
    return {};
  }
  const { searchParams } = new URL(address);
  if (searchParams.size === 0) {
    GoClassRoomLog.error('parseUrlArgs: Failed to parse URL or no query params');
    return {};
  }
  const presentNames = URL_ARGUMENTS.filter(name => searchParams.has(name));
  return Object.fromEntries(presentNames.map(name => [name, searchParams.get(name)!]));
}

/**
 * Whether the request names a downloaded lesson or a page of the service. Other requests must not end the open room. A
 * stranger's page has no rights in a room: it couldn't even leave it.
 */
export function hasValidAddress({ options, isOffline }: RoomRequest): boolean {
  if (isOffline) return URL.canParse((typeof options === 'string' ? options : options.url) ?? '');
  const address = (typeof options === 'string' ? options : options.enter) ?? '';
  return URL.canParse(address) && isOwnPage(address);
}

export function chooseRoad({ options, isOffline, urlArguments }: RoomRequest): Road {
  if (typeof options === 'string') {
    const roomType = isOffline ? RoomType.SAN_OFFLINE : RoomType.SAN_LIVE;
    return { leadsTo: 'older classroom', roomType, needsEntryCheck: !isOffline };
  }
  if (isOffline) {
    return { leadsTo: 'offline room', roomType: RoomType.MIX_ROOM_OFFLINE, needsEntryCheck: false };
  }
  const { ai, isTeacher } = urlArguments;
  const leadsTo = 'classroom';
  if (ai && isTeacher) return { leadsTo, roomType: RoomType.AI, needsEntryCheck: false };
  // Without an address there is nothing to check. `GoClassRoom` then shows the student an error.
  if (!options.enter) return { leadsTo, roomType: RoomType.MIX_ROOM_LIVE, needsEntryCheck: false };
  return ai
    ? { leadsTo, roomType: RoomType.AI, needsEntryCheck: true, preDownload: 'ai' }
    : { leadsTo, roomType: RoomType.MIX_ROOM_LIVE, needsEntryCheck: true, preDownload: 'mix' };
}
