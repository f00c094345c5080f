/** The client, as pages of the first generation call it. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import type { DacetClientInvokeMethod, DacetClientListenMethod } from '../../src/vocabulary/first-generation';

/**
 * Restricts names of methods and events to those that exist. Pages of the service may name any, the client's own pages
 * may not.
 */
export interface DacetHost {
  invokeMethod(method: DacetClientInvokeMethod, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: every event has its own record
  addEventListener(name: DacetClientListenMethod, listener: (payload: any) => void): void;
  // biome-ignore lint/suspicious/noExplicitAny: see above
  removeEventListener(name: DacetClientListenMethod, listener: (payload: any) => void): void;
}
export type OwnDacetClient = Omit<DacetClientApi, keyof DacetHost> & DacetHost;

/** Undefined in a plain browser. */
export const client = (globalThis as { DacetClient?: OwnDacetClient }).DacetClient;

/** The client or, in a plain browser, an object whose methods do nothing. */
export function getClientOrStub(complaint: string): DacetHost {
  if (client) return client;
  console.log(complaint);
  const doNothing = () => {};
  return { invokeMethod: doNothing, addEventListener: doNothing, removeEventListener: doNothing };
}
