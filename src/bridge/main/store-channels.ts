import { localData } from '../../base/store/local-data';
import type { KeyValueStore } from '../../base/store/store-document';
import { serve } from '../../network/serve-channels';
import { messages } from '../../shell';
import type { Page, Unsubscribe } from '../../shell/types';
import type { PushTarget } from '../../vocabulary/contracts/channel';
import {
  type PageChange,
  type StorePushes,
  type StoreRequest,
  storeChannels,
  storeCopyChannels,
} from '../../vocabulary/contracts/store';

/** Answers the questions of pages about the persisted store. */
class StoreHybrid {
  private stopAnswering: Unsubscribe | undefined;

  _initContextBridgeMode(): void {
    this.stopAnswering ??= serve(messages, storeChannels, {
      'store-sync': (_event, request) => useStore(request, undefined),
      'store-async': (_event, request) => useStore(request, true),
    });
  }

  /** Until the next start, pages can use only their own copies of the store. */
  _destroy(): void {
    this.stopAnswering?.();
    this.stopAnswering = undefined;
  }
}

export const storeHybrid = new StoreHybrid();

/** Keeps the copies that pages have of the persisted store the same as the store itself. */
export function serveStoreCopies(): void {
  const followers = new Set<Page>();
  serve(messages, storeCopyChannels, {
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
    for (const page of followers) sendChange(page, change);
  });
}

const sendChange = (page: PushTarget<StorePushes>, change: PageChange) => page.send('store-changed', change);

function useStore({ action, key, value }: StoreRequest, answerToWrite: true | undefined): unknown {
  const store: KeyValueStore = localData;
  if (action === 'get') return store.get(key);
  if (action === 'set') store.set(key, value);
  else if (action === 'del') store.del(key);
  else return undefined;
  return answerToWrite;
}
