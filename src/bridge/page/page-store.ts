/**
 * The persisted store as a page sees it: a copy that came with the page and is kept current by the main process, so
 * that reading costs nothing. What the page writes is in its copy at once and goes on to the main process.
 */
import { type StoreChange, StoreDocument, type StoreRecord } from '../../base/store-document';
import type { PagePort } from '../../shell/page';
import { STORE_CHANNEL } from '../../vocabulary/first-generation';

/** In the start record of a page. */
export interface StoreCopy {
  /** Later changes are still to come. */
  version: number;
  document: StoreRecord;
}

export interface PageStore {
  get(key: string): unknown;
  set(key: string, value?: unknown): void;
  del(key: string): void;
  getAsync(key: string): Promise<unknown>;
  setAsync(key: string, value?: unknown): Promise<unknown>;
  delAsync(key: string): Promise<unknown>;
}

export function createPageStore(
  port: Pick<PagePort, 'on' | 'send' | 'request'>,
  copy: StoreCopy = { version: 0, document: {} },
): PageStore {
  const mirror = new StoreDocument(copy.document);
  // What the main process has not confirmed yet comes after every change that it announces meanwhile.
  const unconfirmed = new Set<StoreChange>();
  let writing: Promise<unknown> = Promise.resolve();
  let isReceiving = false;

  port.on(STORE_CHANNEL.changed, (change: StoreChange) => {
    isReceiving = true;
    mirror.apply(change);
    for (const later of unconfirmed) mirror.apply(later);
    isReceiving = false;
  });
  mirror.onChange(change => {
    if (isReceiving) return;
    unconfirmed.add(change);
    writing = port
      .request(STORE_CHANNEL.async, change)
      .catch(error => console.error('localData', error))
      .finally(() => unconfirmed.delete(change));
  });
  port.send(STORE_CHANNEL.follow, copy.version);

  const change = (write: () => void) => {
    try {
      write();
    } catch (error) {
      console.error('localData', error);
    }
  };
  const store: PageStore = {
    get: key => mirror.get(key),
    set: (key, value) => change(() => mirror.set(key, value)),
    del: key => change(() => mirror.del(key)),
    getAsync: async key => mirror.get(key),
    setAsync: async (key, value) => {
      store.set(key, value);
      await writing;
      return true;
    },
    delAsync: async key => {
      store.del(key);
      await writing;
      return true;
    },
  };
  return store;
}
