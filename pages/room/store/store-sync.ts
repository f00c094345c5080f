/** Changes of the store that one page tells the others, which then run the same action in their own stores. */
import type { PageStore } from '../../kit/page-store';
import type { RoomHost } from '../kernel/host';
import { ON_RETURN_DATA, STORE_CHANGE_EVENTS } from '../vocabulary/view-events';

interface StoreChange {
  key: string;
  data: unknown;
}
type Bus = Pick<RoomHost['invokeEmitOn'], 'emit' | 'on'>;

export function emitStoreChange(key: string, data: unknown, bus: Pick<Bus, 'emit'>): void {
  bus.emit(STORE_CHANGE_EVENTS[0], { key, data });
  console.log('[store]', key, data);
}

/** Sends the result of a hybrid action to the page that waits for it. */
export function emitReturnData(actionName: string, data: unknown, bus: Pick<Bus, 'emit'>): void {
  bus.emit(ON_RETURN_DATA, { data, actionName });
}

/**
 * Follows the named actions for as long as the page lives. A page receives its own events as well, so it must not
 * follow actions that its own store sends to the others.
 */
export function subscribeStoreSync(
  bus: Pick<Bus, 'on'>,
  store: Pick<PageStore<object>, 'dispatch'>,
  keys: string | readonly string[],
  moduleName?: string,
): void {
  const isList = typeof keys !== 'string';
  const applyChange = async ({ key, data }: StoreChange) => {
    if (isList ? !keys.includes(key) : key !== keys) return;
    const action = moduleName ? `${moduleName}/${key}` : key;
    try {
      await store.dispatch(action, data);
      if (isList) console.log(`${key}方法dispatch成功`, action, data);
    } catch (error) {
      console.error(`${key}方法dispatch失败: `, error);
    }
  };
  try {
    for (const name of STORE_CHANGE_EVENTS) bus.on(name, applyChange);
  } catch (error) {
    console.error('[store]', error);
  }
}
