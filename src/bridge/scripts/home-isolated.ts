/** The home page and the views over it, when all they see of this script is the one object. */
import { port } from '../../shell/page';
import { reportFailedLoad, restoreOfflineStorage } from '../page/home-page-duties';
import { type PluginPage, relayPluginActions } from '../page/home-plugin-actions';
import { createContextBridgeAdapter } from '../page/isolated-client';

const client = createContextBridgeAdapter(port);
Object.defineProperty(globalThis, 'DacetClient', { value: client, enumerable: true });

relayPluginActions(client.BeforeClassBvManager._event, port, globalThis as unknown as PluginPage);
reportFailedLoad(client.invokeMethod, port);
restoreOfflineStorage(port);
