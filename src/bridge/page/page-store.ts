/**
 * The persisted store as a page sees it. The page gets a copy when it begins, and the main process keeps it current,
 * so that reading costs nothing. What the page writes is in its copy at once and goes on to the main process.
 */
import { type KeyValueStore, StoreDocument } from '../../base/store/store-document';
import type { PagePort } from '../../shell/page';
import type { PushSource } from '../../vocabulary/contracts/channel';
import type {
  StoreChange,
  StorePushes,
  StoreRecord,
  StoreRequest,
  storeChannels,
  storeCopyChannels,
} from '../../vocabulary/contracts/store';
import type { TypedPort } from './typed-port';

export interface PageStore extends KeyValueStore {
  getAsync(key: string): Promise<unknown>;
  setAsync(key: string, value?: unknown): Promise<unknown>;
  delAsync(key: string): Promise<unknown>;
}

type StorePort = Pick<PagePort, 'isRootFrame'> &
  TypedPort<typeof storeChannels & typeof storeCopyChannels> &
  PushSource<StorePushes>;

export function createPageStore(port: StorePort): PageStore {
  const { get, set, del } = port.isRootFrame ? createMirroredStore(port) : createRemoteStore(port);
  const request = (action: StoreRequest['action'], key: string, value?: unknown) =>
    port.request('store-async', { action, key, value });
  /** Catches errors, because pages rely on `set` and `del` not to throw. */
  const tryToWrite = (write: () => void) => {
    try {
      write();
    } catch (error) {
      console.error('localData', error);
    }
  };
  return {
    get,
    set: (key, value) => tryToWrite(() => set(key, value)),
    del: key => tryToWrite(() => del(key)),
    getAsync: key => request('get', key),
    setAsync: (key, value) => request('set', key, value),
    delAsync: key => request('del', key),
  };
}

function createMirroredStore(port: StorePort): KeyValueStore {
  const copy = new StoreDocument(fetchInitialContent(port));
  // Changes of this page that the main process hasn't confirmed. They are newer than any change that it announces
  // meanwhile, so they are applied again after each of those. Each time the store gets a copy, because other pages may
  // then write into the record.
  const unconfirmedChanges = new Map<string, StoreChange>();
  let isReceiving = false;

  port.on('store-changed', change => {
    if (unconfirmedChanges.delete(change.id ?? '')) return;
    isReceiving = true;
    copy.apply(change);
    for (const unconfirmedChange of unconfirmedChanges.values())
      copy.apply(structuredClone(unconfirmedChange));
    isReceiving = false;
  });
  copy.onChange(change => {
    if (isReceiving) return;
    const id = String(Math.random());
    unconfirmedChanges.set(id, structuredClone(change));
    port
      .request('store-change', { ...change, id })
      .catch(error => console.error('localData', error))
      .finally(() => unconfirmedChanges.delete(id));
  });
  return {
    get: key => copy.get(key),
    set: (key, value) => copy.set(key, value),
    del: key => copy.del(key),
  };
}

/** The store's content when the page begins. Empty for a page that may not see it: its host object must still work. */
function fetchInitialContent(port: StorePort): StoreRecord {
  try {
    return port.requestSync('store-follow');
  } catch (error) {
    console.error('localData', error);
    return {};
  }
}

/** Frames within a page are not told of changes: they ask each time. */
function createRemoteStore(port: StorePort): KeyValueStore {
  return {
    get: key => port.requestSync('store-sync', { action: 'get', key }),
    set: (key, value) => port.requestSync('store-sync', { action: 'set', key, value }),
    del: key => port.requestSync('store-sync', { action: 'del', key }),
  };
}
