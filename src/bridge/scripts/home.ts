/** The home page, the views over it and the older web classroom, when they share their globals with this script. */
import { port } from '../../shell/page';
import { DacetClient } from '../page/dacet-client';
import {
  type CommonGlobals,
  collectGarbageRegularly,
  readLocalStorage,
  reportFailedLoad,
  restoreOfflineStorage,
  shareWithFrames,
} from '../page/home-page-duties';
import { type PluginPage, relayPluginActions } from '../page/home-plugin-actions';
import type { FrameScope } from '../page/reply-routing';

interface HomeGlobals extends FrameScope, CommonGlobals, PluginPage {
  DacetClient?: DacetClient;
  /** Sends the page's local storage to the client, which keeps it for a start without a network. */
  shell_localStorage?: () => void;
  ____test____?: '1';
}

const page = globalThis as unknown as HomeGlobals;
const client = new DacetClient(page, port);
page.DacetClient = client;
page.shell_localStorage = () => client.invokeMethod('qelLocalStorage', readLocalStorage());

shareWithFrames(page, port.isRootFrame);

if (port.isRootFrame) {
  page.ele_winId = port.windowId;
  relayPluginActions(client.BeforeClassBvManager._event, port, page);
  reportFailedLoad(client.invokeMethod.bind(client), port);
  restoreOfflineStorage(port);
  collectGarbageRegularly();
}

if (port.startValues.isCoreConfigMode) testBridgeScript(page);

/** Marks the pages of a client in core mode (`isCoreConfigMode`). */
function testBridgeScript(global: HomeGlobals): void {
  global.____test____ = '1';
}
