/** The home page and the views over it, when all they see of this script is the one object. */
import { port } from '../../shell/page';
import { createContextBridgeAdapter } from '../page/isolated-client';
import { reportFailedLoad, restoreOfflineStorage } from '../page/page-care';

const client = createContextBridgeAdapter(port);
Object.defineProperty(globalThis, 'DacetClient', { value: client, enumerable: true });

reportFailedLoad(client.invokeMethod);
restoreOfflineStorage(port);
