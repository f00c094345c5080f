/** Changes of the store that one page tells the others, which then run the same action in their own stores. */
import type { PageStore } from '../../kit/page-store';
import type { RoomHost } from '../kernel/host';
import { ON_RETURN_DATA, STORE_CHANGE_EVENTS } from '../vocabulary/view-events';

interface StoreChange {
  key: string;
  data: unknown;
}
type Bus = Pick<RoomHost['invokeEmitOn'], 'emit' | 'on'>;

const [SENT_CHANGE_EVENT] = STORE_CHANGE_EVENTS;

export function emitStoreChange(actionName: string, data: unknown, bus: Pick<Bus, 'emit'>): void {
  bus.emit(SENT_CHANGE_EVENT, { key: actionName, data });
  console.log('[store]', actionName, data);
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
  actionNames: string | readonly string[],
  moduleName?: string,
): void {
  const isList = typeof actionNames !== 'string';
  const applyChange = async ({ key: actionName, data }: StoreChange) => {
    if (isList ? !actionNames.includes(actionName) : actionName !== actionNames) return;
    const actionPath = moduleName ? `${moduleName}/${actionName}` : actionName;
    try {
      await store.dispatch(actionPath, data);
      if (isList) console.log(`${actionName}方法dispatch成功`, actionPath, data);
    } catch (error) {
      console.error(`${actionName}方法dispatch失败: `, error);
    }
  };
  try {
    for (const eventName of STORE_CHANGE_EVENTS) bus.on(eventName, applyChange);
  } catch (error) {
    console.error('[store]', error);
  }
}
