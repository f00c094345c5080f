/** The client, as pages of the first generation call it. */
import type { DacetClientApi } from '../../src/bridge/page/api';

export type DacetHost = Pick<DacetClientApi, 'invokeMethod' | 'addEventListener' | 'removeEventListener'>;

/** Nothing in a plain browser. */
export const client = (globalThis as { DacetClient?: DacetClientApi }).DacetClient;

/** Without a client a page shows what it has. */
export function clientOrNobody(complaint: string): DacetHost {
  if (client) return client;
  console.log(complaint);
  const nothing = () => {};
  return { invokeMethod: nothing, addEventListener: nothing, removeEventListener: nothing };
}
