/** The client, as the older pages call it. */
import { clientOrNobody, type DacetHost } from '../kit/dacet-client';
import { log } from './win-console';

export const DacetClient = clientOrNobody('DacetClient is undefined');

/** The same, and the page's console tells of each call and event. */
export const faultDacet: Pick<DacetHost, 'invokeMethod' | 'addEventListener'> = {
  invokeMethod(name, ...args) {
    log('invokeMethod', [name, ...args]);
    DacetClient.invokeMethod(name, ...args);
  },
  addEventListener(name, listener) {
    log('addEventListener', name);
    DacetClient.addEventListener(name, record => {
      log(name, record);
      listener(record);
    });
  },
};
