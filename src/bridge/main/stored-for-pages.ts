/** What pages keep in the client's persisted store. */
import { localData } from '../../base/store/local-data';
import { STATE } from '../../base/store/state-hub';
import { isTrusted } from '../../network/trusted-senders';
import type { MessageEvent } from '../../shell/types';
import { CloudRulesKey, FILE_DIR, LocalDataKey } from '../../vocabulary';
import type { DacetClientListenMethod } from '../../vocabulary/first-generation';
import { readRecord } from './page-call';

type Sender = Pick<MessageEvent, 'frame'>;

/** The client's own entries: a page file of such a name would take the place of settings. */
const OWN_ENTRIES = new Set<string>([
  ...Object.values(LocalDataKey),
  ...Object.values(FILE_DIR),
  CloudRulesKey.CloudRules,
]);
/** Those of them by which pages of a class tell each other something: courseware writes them, too. */
const SHARED_ENTRIES = new Set<string>([
  LocalDataKey.SHARED_DATA,
  LocalDataKey.USE_D3D,
  LocalDataKey.USE_D3D_AI,
  LocalDataKey.USE_D3D_REPLAY,
  LocalDataKey.USE_D3D_LIVE,
]);
/** In memory: who the student is, where his pictures go, what the home window shows, and the hosts of the service. */
const OWN_STATES = /^(user|home|app\.cloudRules)\b/;

const isOwnEntry = (name: string): boolean =>
  OWN_ENTRIES.has(name.split('.', 1)[0]!) || name.startsWith(LocalDataKey.LCS_CONNECT_ID_PREFIX);

const isPageFile = (name: unknown): name is string =>
  typeof name === 'string' && name !== '' && !isOwnEntry(name) && !name.startsWith('LocalCommonData_');

/** The client acts on its own entries, so only trusted pages write them. */
export const mayStore = (sender: Sender, key: string): boolean =>
  isTrusted(sender) || !isOwnEntry(key) || SHARED_ENTRIES.has(key.split('.', 1)[0]!);

export const mayRemember = (sender: Sender, key: string): boolean =>
  isTrusted(sender) || !OWN_STATES.test(key);

/** With the session anybody is the student, anywhere. Some keys stand for all that begin like them. */
export const mayRecall = (sender: Sender, key: string): boolean =>
  isTrusted(sender) || !STATE.USER.COOKIE.startsWith(key);

/** Files that are entries of the store. Answers what the page is told, or nothing. */
export function usePageFile(argument: unknown): [DacetClientListenMethod, unknown] | undefined {
  const request = readRecord(argument);
  const { type, name } = request;
  if (!isPageFile(name)) return undefined;
  switch (type) {
    case 'writefile':
      localData.set(name, request);
      return ['PC_WriteFileCB', { callbackString: 'success' }];
    case 'deletefile':
      localData.del(name);
      return ['PC_DeleteFileCB', { callbackString: 'success' }];
    case 'readfile': {
      const stored = localData.get(name) as { data?: unknown } | null | undefined;
      return stored ? ['PC_ReadFileCB', { [name]: stored.data }] : undefined;
    }
    default:
      return undefined;
  }
}

/** One record that all pages fill and read. */
export function shareData(data: unknown, cover: boolean): void {
  const old = cover ? {} : (localData.get(LocalDataKey.SHARED_DATA) as object | undefined);
  localData.set(LocalDataKey.SHARED_DATA, cover ? data : { ...old, ...(data as object) });
}

export const readSharedData = () => localData.get(LocalDataKey.SHARED_DATA);

/** Before every key under which pages keep data through the v3 methods. */
const BEFORECLASS_DATA_PREFIX = 'BFDATA_';
const pageKey = (key: unknown) => BEFORECLASS_DATA_PREFIX + String(key ?? '');

export const pageData = {
  get: (key: unknown) => localData.get(pageKey(key)),
  set: (key: unknown, value: unknown = '') => localData.set(pageKey(key), value),
  del: (key: unknown) => localData.del(pageKey(key)),
};
