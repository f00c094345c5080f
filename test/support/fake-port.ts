import type { PagePort } from '../../src/shell/page';
import type { Transferable } from '../../src/shell/types';
import { type FakePage, requestFromPage, requestSyncFromPage, sendFromPage } from './fake-shell';

/**
 * Makes a bridge script's port for a page of the fake shell. The page's messages reach the main process's handlers, and
 * what the main process sends to the page reaches the page's listeners.
 */
export function connectPort(page: FakePage, { isRootFrame = true } = {}): PagePort {
  const listeners = new Map<string, ((...args: Transferable[]) => void)[]>();
  const send = page.send.bind(page);
  page.send = (channel, ...args) => {
    send(channel, ...args);
    for (const listener of listeners.get(channel) ?? []) listener(...structuredClone(args));
  };
  return {
    pageId: page.id,
    windowId: page.window?.id ?? page.id,
    isRootFrame,
    startValues: {},
    send: (channel, ...args) => sendFromPage(page, channel, ...structuredClone(args)),
    request: async (channel, ...args) =>
      structuredClone(await requestFromPage(page, channel, ...structuredClone(args))),
    requestSync: (channel, ...args) =>
      structuredClone(requestSyncFromPage(page, channel, ...structuredClone(args))),
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return () => {
        listeners.set(
          channel,
          (listeners.get(channel) ?? []).filter(registered => registered !== listener),
        );
      };
    },
  };
}
