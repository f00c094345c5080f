/** What pages keep in the client's persisted store. */
import { localData } from '../../base/store/local-data';
import { isClientEntry } from '../../network/rights/lesson-names';
import { LocalDataKey } from '../../vocabulary';
import type { DacetClientListenMethod } from '../../vocabulary/first-generation';
import { readRecord } from './page-call';

/** False for the names of the client's own entries, which a page's file must not replace. */
const isPageFileName = (name: string): boolean => name !== '' && !isClientEntry(name);

/** Reads, writes or deletes a page's file, which is an entry of the store. Returns the answer for the page, if any. */
export function handlePageFileRequest(argument: unknown): [DacetClientListenMethod, unknown] | undefined {
  const request = readRecord(argument);
  const { type } = request;
  // Pages also name files by numbers, such as a student's id.
  const name = String(request.name ?? '');
  if (!isPageFileName(name)) return undefined;
  switch (type) {
    case 'writefile':
      localData.set(name, request);
      return ['PC_WriteFileCB', { callbackString: 'success' }];
    case 'deletefile':
      localData.del(name);
      return ['PC_DeleteFileCB', { callbackString: 'success' }];
    case 'readfile': {
      const storedFile = localData.get(name) as { data?: unknown } | null | undefined;
      return storedFile ? ['PC_ReadFileCB', { [name]: storedFile.data }] : undefined;
    }
    default:
      return undefined;
  }
}

/** One record that all pages fill and read. */
export function shareData(data: unknown, replacesOldData: boolean): void {
  const oldData = replacesOldData ? {} : (localData.get(LocalDataKey.SHARED_DATA) as object | undefined);
  localData.set(LocalDataKey.SHARED_DATA, replacesOldData ? data : { ...oldData, ...(data as object) });
}

export const readSharedData = () => localData.get(LocalDataKey.SHARED_DATA);

/** Before every key under which pages keep data through the v3 methods. */
const BEFORECLASS_DATA_PREFIX = 'BFDATA_';
const toStoreKey = (key: unknown) => BEFORECLASS_DATA_PREFIX + String(key ?? '');

export const pageData = {
  get: (key: unknown) => localData.get(toStoreKey(key)),
  set: (key: unknown, value: unknown = '') => localData.set(toStoreKey(key), value),
  del: (key: unknown) => localData.del(toStoreKey(key)),
};
