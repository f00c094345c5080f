import { createUniqueId, page } from './page';
import type { Data, Handler } from './reply';

type PluginAction = (action: string, data?: Data, handler?: Handler) => unknown;

/** The name of the key by which the room tells pages apart. */
const PAGE_KEY_FIELD = 'hybrid_sdk_framekey';
page[PAGE_KEY_FIELD] = `${Date.now()}${createUniqueId()}`;

/** The function by which the page around this one takes actions in the client. Undefined if it has none. */
export function findParentAction(): PluginAction | undefined {
  try {
    const { h5PluginAction } = parent as { h5PluginAction?: unknown };
    return typeof h5PluginAction === 'function' ? (h5PluginAction as PluginAction) : undefined;
  } catch {
    // The page around this one is from another origin.
    return undefined;
  }
}

/** Sends an action to the page around this one, and returns false if that takes none. Adds the page's key to `data`. */
export function sendToParent(action: string, data: Data = {}, handler?: Handler): boolean {
  const sendAction = findParentAction();
  if (!sendAction) return false;
  data[PAGE_KEY_FIELD] = page[PAGE_KEY_FIELD];
  sendAction(action, data, handler);
  return true;
}
