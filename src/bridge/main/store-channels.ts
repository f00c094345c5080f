import { localData } from '../../base/store/local-data';
import type { KeyValueStore, StoreChange } from '../../base/store/store-document';
import { isServicePage, logRefusal } from '../../network/trusted-senders';
import type { MessageEvent, Messages, Page } from '../../shell/types';
import { STORE_CHANNEL } from '../../vocabulary/first-generation';

interface StoreRequest extends Omit<StoreChange, 'action'> {
  action: 'get' | 'set' | 'del';
}

/** The persisted store for pages: their questions, and the copies that they keep of it. */
export function serveStore(messages: Messages): void {
  messages.handleSync(STORE_CHANNEL.sync, (event, request: StoreRequest) =>
    useStore(event, request, undefined),
  );
  messages.handle(STORE_CHANNEL.async, (event, request: StoreRequest) => useStore(event, request, true));

  const followers = new Set<Page>();
  messages.handleSync(STORE_CHANNEL.follow, event => {
    // The view may have shown a page of the service before.
    if (!isServicePage(event)) followers.delete(event.page);
    refuseStrangers(event);
    if (!followers.has(event.page)) {
      followers.add(event.page);
      event.page.once('destroyed', () => followers.delete(event.page));
    }
    return localData.toJSON();
  });
  messages.handle(STORE_CHANNEL.change, (event, change: StoreChange) => {
    refuseStrangers(event);
    localData.apply(change);
  });
  localData.onChange(change => {
    for (const page of followers) page.send(STORE_CHANNEL.changed, change);
  });
}

function useStore(
  event: MessageEvent,
  { action, key, value }: StoreRequest,
  done: true | undefined,
): unknown {
  refuseStrangers(event);
  const store: KeyValueStore = localData;
  if (action === 'get') return store.get(key);
  if (action === 'set') store.set(key, value);
  else if (action === 'del') store.del(key);
  else return undefined;
  return done;
}

function refuseStrangers(event: MessageEvent): void {
  if (isServicePage(event)) return;
  logRefusal('localData', event);
  throw new Error('localData is not available to this page');
}
