import { localData } from '../../base/store/local-data';
import type { KeyValueStore } from '../../base/store/store-document';
import { serve } from '../../network/serve-channels';
import type { Messages, Page } from '../../shell/types';
import type { PushTarget } from '../../vocabulary/contracts/channel';
import {
  type PageChange,
  type StorePushes,
  type StoreRequest,
  storeChannels,
} from '../../vocabulary/contracts/store';

/** The persisted store for pages: their questions, and the copies that they keep of it. */
export function serveStore(messages: Messages): void {
  const followers = new Set<Page>();
  serve(messages, storeChannels, {
    'store-sync': (_event, request) => useStore(request, undefined),
    'store-async': (_event, request) => useStore(request, true),
    'store-follow': ({ page }) => {
      // The request of a page that is closed while it opens may arrive after the page has gone.
      if (!followers.has(page) && !page.isDestroyed) {
        followers.add(page);
        page.once('destroyed', () => followers.delete(page));
      }
      return localData.toJSON();
    },
    'store-change': (_event, change) => localData.apply(change),
  });
  localData.onChange(change => {
    for (const page of followers) tell(page, change);
  });
}

const tell = (page: PushTarget<StorePushes>, change: PageChange) => page.send('store-changed', change);

function useStore({ action, key, value }: StoreRequest, done: true | undefined): unknown {
  const store: KeyValueStore = localData;
  if (action === 'get') return store.get(key);
  if (action === 'set') store.set(key, value);
  else if (action === 'del') store.del(key);
  else return undefined;
  return done;
}
