/** The client, as the older pages call it. */
import { clientOrNobody, type DacetHost } from '../kit/dacet-client';
import { consoleLine } from './console-line';

export const DacetClient = clientOrNobody('DacetClient is undefined');

/** The same, and the page's console tells of each call and event. */
export const faultDacet: Pick<DacetHost, 'invokeMethod' | 'addEventListener'> = {
  invokeMethod(name, ...args) {
    consoleLine('invokeMethod', [name, ...args]);
    DacetClient.invokeMethod(name, ...args);
  },
  addEventListener(name, listener) {
    consoleLine('addEventListener', name);
    DacetClient.addEventListener(name, record => {
      consoleLine(name, record);
      listener(record);
    });
  },
};
