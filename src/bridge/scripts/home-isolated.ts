/** The home page and the views over it, when all they see of this script is the one object. */
import { port } from '../../shell/page';
import { reportFailedLoad, restoreOfflineStorage } from '../page/home-page-duties';
import { createContextBridgeAdapter } from '../page/isolated-client';

const client = createContextBridgeAdapter(port);
Object.defineProperty(globalThis, 'DacetClient', { value: client, enumerable: true });

reportFailedLoad(client.invokeMethod, port);
restoreOfflineStorage(port);
