/** A view of a classroom: the room's page, courseware and what else the room shows. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { createViewMedia } from '../page/media/view-media';
import { EV2Client } from '../page/room/ev2-client';
import { __liveNlogCompatible } from '../page/room/live-log';
import { createHttpEntries, loadRuntimeConfig, mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';
import { hackH5PluginActionIfNotExist, type PluginPage } from '../page/room/plugin-actions';
import {
  AiSignalPlayer,
  BvContainerManager,
  BvSignalManager,
  BvSignalPlayer,
} from '../page/room/signal-proxies';

const page = globalThis as unknown as PluginPage;

void mountHostObject('bv', async () => {
  const data = new PageData(port);
  const client = new EV2Client(port, data, TargetType.BV);
  Object.assign(page, { EV2Client: client, ...createHttpEntries(client) });
  Object.assign(client, {
    localData: data.store,
    ...createViewMedia(client, data, port),
    CommonData: data.common,
    signalPlayer: new BvSignalPlayer(client),
    signalManager: new BvSignalManager(client),
    aiSignalPlayer: new AiSignalPlayer(client),
    containerManager: new BvContainerManager(client),
    ...createHttpEntries(client),
  });
  __liveNlogCompatible(client);
  hackH5PluginActionIfNotExist(client, page);
  await loadRuntimeConfig(client, data.common);
});
