/** The client, as the older pages call it. */
import { type DacetHost, getClientOrStub } from '../kit/dacet-client';

export const DacetClient = getClientOrStub('DacetClient is undefined');

/** Values are written as texts, which stay readable in the client's log. */
function logToConsole(...values: unknown[]): void {
  try {
    console.log(values.map(value => `${JSON.stringify(value)}, `).join(''));
  } catch (error) {
    console.log(error);
  }
}

/** `DacetClient`, with each call and event logged to the console. */
export const faultDacet: Pick<DacetHost, 'invokeMethod' | 'addEventListener'> = {
  invokeMethod(name, ...args) {
    logToConsole('invokeMethod', [name, ...args]);
    DacetClient.invokeMethod(name, ...args);
  },
  addEventListener(name, listener) {
    logToConsole('addEventListener', name);
    DacetClient.addEventListener(name, record => {
      logToConsole(name, record);
      listener(record);
    });
  },
};
