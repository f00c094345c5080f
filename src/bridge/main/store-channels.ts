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
} from '../../vocabulary/contracts/store';

/** The persisted store for pages: their questions, and the copies that they keep of it. */
class StoreHybrid {
  private readonly followers = new Set<Page>();
  private stopServing: Unsubscribe | undefined;
  private stopTelling: Unsubscribe | undefined;

  _initContextBridgeMode(): void {
    this.stopServing ??= serve(messages, storeChannels, {
      'store-sync': (_event, request) => useStore(request, undefined),
      'store-async': (_event, request) => useStore(request, true),
      'store-follow': ({ page }) => {
        // The request of a page that is closed while it opens may arrive after the page has gone.
        if (!this.followers.has(page) && !page.isDestroyed) {
          this.followers.add(page);
          page.once('destroyed', () => this.followers.delete(page));
        }
        return localData.toJSON();
      },
      'store-change': (_event, change) => localData.apply(change),
    });
    this.stopTelling ??= localData.onChange(change => {
      for (const page of this.followers) tell(page, change);
    });
  }

  /**
   * Stops answering pages until the next start. Copies that pages already have stay current. Pages that open meanwhile have
   * an empty copy until they are loaded again.
   */
  _destroy(): void {
    this.stopServing?.();
    this.stopServing = undefined;
  }
}

export const storeHybrid = new StoreHybrid();

const tell = (page: PushTarget<StorePushes>, change: PageChange) => page.send('store-changed', change);

function useStore({ action, key, value }: StoreRequest, done: true | undefined): unknown {
  const store: KeyValueStore = localData;
  if (action === 'get') return store.get(key);
  if (action === 'set') store.set(key, value);
  else if (action === 'del') store.del(key);
  else return undefined;
  return done;
}
