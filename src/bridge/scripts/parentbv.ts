/** A view that another view has opened. If its page still uses members of the older host object, they are reported. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { DacetClient } from '../page/dacet-client';
import type { FrameScope } from '../page/reply-routing';
import { EV2Client } from '../page/room/ev2-client';
import { __liveNlogCompatible } from '../page/room/live-log';
import { createHttpEntries, loadRuntimeConfig, mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';
import { hackH5PluginActionIfNotExist, type PluginPage } from '../page/room/plugin-actions';
import { BvContainerManager, BvSignalManager, BvSignalPlayer } from '../page/room/signal-proxies';
import { createWatchedClient } from '../page/room/watched-client';

const page = globalThis as unknown as PluginPage & FrameScope;

void mountHostObject('parentbv', async () => {
  const data = new PageData(port);
  const client = new EV2Client(port, data, TargetType.BV);
  const reportedMembers: Record<string, 1> = {};
  Object.assign(page, {
    EV2Client: client,
    dacet_actions: reportedMembers,
    DacetClient: createWatchedClient(new DacetClient(page, port), reportedMembers, client),
    ...createHttpEntries(client),
  });
  Object.assign(client, {
    CommonData: data.common,
    signalPlayer: new BvSignalPlayer(client),
    signalManager: new BvSignalManager(client),
    containerManager: new BvContainerManager(client),
    ...createHttpEntries(client),
  });
  __liveNlogCompatible(client);
  hackH5PluginActionIfNotExist(client, page);
  await loadRuntimeConfig(client, data.common);
});
