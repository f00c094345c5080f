import { page, uniqueId } from './page';
import type { Data, Handler } from './reply';

type PluginAction = (action: string, data?: Data, handler?: Handler) => unknown;

/** The name of the key by which the room tells pages apart. */
const PAGE_KEY = 'hybrid_sdk_framekey';
page[PAGE_KEY] = `${Date.now()}${uniqueId()}`;

/** In the client a page asks the page around it, which has this function or none. */
export function parentAction(): PluginAction | undefined {
  try {
    const { h5PluginAction } = parent as { h5PluginAction?: unknown };
    return typeof h5PluginAction === 'function' ? (h5PluginAction as PluginAction) : undefined;
  } catch {
    // It comes from elsewhere.
    return undefined;
  }
}

/** Whether there was somebody to ask. The caller's record gets the page's key. */
export function askParent(action: string, data: Data = {}, handler?: Handler): boolean {
  const ask = parentAction();
  if (!ask) return false;
  data[PAGE_KEY] = page[PAGE_KEY];
  ask(action, data, handler);
  return true;
}
