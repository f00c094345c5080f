/** The client, as pages of the first generation call it. */
import type { DacetClientApi } from '../../src/bridge/page/api';
import type { DacetClientInvokeMethod, DacetClientListenMethod } from '../../src/vocabulary/first-generation';

/** Pages of the service may name anything; for those of the client only what there is. */
export interface DacetHost {
  invokeMethod(method: DacetClientInvokeMethod, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: every event has its own record
  addEventListener(name: DacetClientListenMethod, listener: (payload: any) => void): void;
  // biome-ignore lint/suspicious/noExplicitAny: see above
  removeEventListener(name: DacetClientListenMethod, listener: (payload: any) => void): void;
}
export type OwnDacetClient = Omit<DacetClientApi, keyof DacetHost> & DacetHost;

/** Nothing in a plain browser. */
export const client = (globalThis as { DacetClient?: OwnDacetClient }).DacetClient;

/** Without a client a page shows what it has. */
export function clientOrNobody(complaint: string): DacetHost {
  if (client) return client;
  console.log(complaint);
  const nothing = () => {};
  return { invokeMethod: nothing, addEventListener: nothing, removeEventListener: nothing };
}
