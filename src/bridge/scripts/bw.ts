/** The classroom window's own page. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { EV2Client } from '../page/room/ev2-client';
import { createHttpEntries, loadRuntimeConfig, mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';
import { BvContainerManager, BvSignalManager, BvSignalPlayer } from '../page/room/signal-proxies';

void mountHostObject('bw', async () => {
  const data = new PageData(port);
  const client = new EV2Client(port, data, TargetType.BW);
  Object.assign(globalThis, { EV2Client: client, bwId: port.windowId, ...createHttpEntries(client) });
  Object.assign(client, {
    localData: data.store,
    CommonData: data.common,
    signalPlayer: new BvSignalPlayer(client),
    signalManager: new BvSignalManager(client),
    containerManager: new BvContainerManager(client),
  });
  await loadRuntimeConfig(client, data.common);
});
