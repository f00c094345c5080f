/** The home page and the views over it, if they are isolated: they see only the object `DacetClient` of this script. */
import { port } from '../../shell/page';
import { reportFailedLoad, restoreOfflineStorage } from '../page/home-page-duties';
import { type PluginPage, relayPluginActions } from '../page/home-plugin-actions';
import { createContextBridgeAdapter } from '../page/isolated-client';

const client = createContextBridgeAdapter(port);
Object.defineProperty(globalThis, 'DacetClient', { value: client, enumerable: true });

relayPluginActions(client.BeforeClassBvManager._event, port, globalThis as unknown as PluginPage);
reportFailedLoad(client.invokeMethod, port);
restoreOfflineStorage(port);
