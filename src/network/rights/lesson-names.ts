/**
 * The names of entries, keys and events that courseware may use: its own, and some that it shares with the client.
 * All others control the client and the classroom.
 */
import { isClassField } from '../../base/class-data/common-data-fields';
import { COMMONDATA_CACHE_PREFIX } from '../../base/class-data/common-store';
import { STATE, stateKeyOf } from '../../base/store/state-keys';
import {
  AISignalPlayerIpcEvent,
  CloudRulesKey,
  ContainerManagerIpcEvent,
  FILE_DIR,
  IpcLectureUpdateChannel,
  LocalDataKey,
  SignalManagerIpcEvent,
  SignalPlayerIpcEvent,
} from '../../vocabulary';

/** Entries of the store. */
const CLIENT_ENTRIES = new Set<string>([
  ...Object.values(LocalDataKey),
  ...Object.values(FILE_DIR),
  CloudRulesKey.CloudRules,
]);
/** Entries by which the pages of a class tell each other something, such as how a question was answered. */
const SHARED_ENTRIES = new Set<string>([
  LocalDataKey.SHARED_DATA,
  LocalDataKey.USE_D3D,
  LocalDataKey.USE_D3D_AI,
  LocalDataKey.USE_D3D_REPLAY,
  LocalDataKey.USE_D3D_LIVE,
  ...['interactAnswerStatus', 'scoreStatus', 'credit', 'exerciseDone', 'dialogStatus'].map(
    name => COMMONDATA_CACHE_PREFIX + name,
  ),
]);

/** "a.b" is member b of entry a. */
const entryOf = (key: unknown) => String(key).split('.', 1)[0]!;

export function isClientEntry(key: unknown): boolean {
  const entry = entryOf(key);
  const name = entry.replace(COMMONDATA_CACHE_PREFIX, '');
  const isOfClass = name !== entry && isClassField(name);
  return isOfClass || CLIENT_ENTRIES.has(name) || name.startsWith(LocalDataKey.LCS_CONNECT_ID_PREFIX);
}
export const isLessonEntry = (key: unknown): boolean =>
  SHARED_ENTRIES.has(entryOf(key)) || !isClientEntry(key);
export const isClassEntry = (key: unknown): boolean =>
  isLessonEntry(key) || entryOf(key).startsWith(COMMONDATA_CACHE_PREFIX);

/** In memory. Older pages know some keys by other names. */
const memoryKeyOf = (key: unknown) => stateKeyOf(String(key));
const CLIENT_STATES = /^(user|app|home|room|performance)\./;

export const isLessonState = (key: unknown): boolean =>
  memoryKeyOf(key) === STATE.APP.PLAYER_PIDS || !CLIENT_STATES.test(memoryKeyOf(key));
export const isClassState = (key: unknown): boolean =>
  isLessonState(key) || /^(room|app\.time)\./.test(memoryKeyOf(key));

/** Events by which the client and the classroom run the lesson: signals, questions, the place in the film, the way out. */
const CLASS_EVENTS = new Set<string>([
  ...[SignalManagerIpcEvent, SignalPlayerIpcEvent, AISignalPlayerIpcEvent].flatMap(Object.values),
  ...[ContainerManagerIpcEvent, IpcLectureUpdateChannel].flatMap(Object.values),
  'closeClassWindow',
  'classRoomBeforeDestroy',
  'classRoomRegisterName',
  'classRoomDestroyed',
  'canGoClassRoom',
  'CLASSOVER_EXIT',
]);
const SHARED_EVENTS = new Set<string>([
  SignalManagerIpcEvent.REGISTER_EVENT,
  SignalManagerIpcEvent.UNREGISTER_EVENT,
  SignalPlayerIpcEvent.GET_DATA,
  SignalPlayerIpcEvent.GET_VIDEO_THUMBNAIL,
  AISignalPlayerIpcEvent.AI_GET_SIGNALIST,
  AISignalPlayerIpcEvent.AI_GET_ROOM_CONTAINER,
  AISignalPlayerIpcEvent.AI_GET_MENU_LIST,
  AISignalPlayerIpcEvent.AI_GET_VIDEO_THUMBNAIL,
  ContainerManagerIpcEvent.ENSURE_CLOSE,
]);
export const isLessonEvent = (name: unknown): boolean =>
  SHARED_EVENTS.has(String(name)) || !CLASS_EVENTS.has(String(name));
