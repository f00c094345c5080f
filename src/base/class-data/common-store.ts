/** Reads and writes the data of the current class in the persisted store, for pages and the main process. */

import type { Transferable } from '../../shell/types';
import { parseJson } from '../../vocabulary/parse-json';
import type { KeyValueStore } from '../store/store-document';
import { isObject } from '../tools/type-guards';

export const COMMONDATA_CACHE_PREFIX = 'LocalCommonData_';

/** How the client logs in to the classroom connection unless the page said otherwise. */
export const LCS_WEBSOCKET = {
  protoVersion: 1,
  product: 'kelt',
  lcsVersion: 7,
  extra: { role: 2, courseid: 0, lessonid: 0, scs_version: 2, courseType: 2, liveRoomId: 0 },
} as const;

const defaultValue: Readonly<Record<string, unknown>> = {
  courseId: 0,
  lessonId: 0,
  lessonName: '',
  liveRoomId: 0,
  streamRoomId: 0,
  scsData: LCS_WEBSOCKET,
  token: '',
  scissorInfo: '',
  signalrestore: {},
  styleConf: '',
  ROOMINFO_DATA: [],
  userList: [],
  baseData: {},
  canKickOut: true,
  canFullscreen: true,
};

/** Texts are read as JSON, except digits that a number can't hold: long ids and versions such as "7.10". */
function decode(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  const parsedValue = parseJson<unknown>(value, value);
  return typeof parsedValue === 'number' && String(parsedValue) !== value ? value : parsedValue;
}

export class CommonStore {
  constructor(private readonly store: KeyValueStore) {}

  getLocalData(key: string): Transferable {
    const value = this.store.get(COMMONDATA_CACHE_PREFIX + key);
    if (value !== undefined) return decode(value);
    return Object.hasOwn(defaultValue, key) ? structuredClone(defaultValue[key]) : undefined;
  }

  setLocalData(key: string, value: unknown): void {
    this.store.set(COMMONDATA_CACHE_PREFIX + key, isObject(value) ? JSON.stringify(value) : value);
  }

  formatterStringifyData(data: unknown): string {
    if (!data) return '';
    return typeof data === 'string' ? data : JSON.stringify(data);
  }
}
