/** The window's own page of a classroom of the kind "sanLive", which calls both host objects. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { DacetClient } from '../page/dacet-client';
import type { FrameScope } from '../page/reply-routing';
import { EV2Client } from '../page/room/ev2-client';
import { createHttpEntries, loadRuntimeConfig, mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';

const page = globalThis as unknown as FrameScope;

void mountHostObject('bw', async () => {
  const data = new PageData(port);
  const client = new EV2Client(port, data, TargetType.BW);
  Object.assign(page, {
    EV2Client: client,
    bwId: port.windowId,
    DacetClient: new DacetClient(page, port),
    ...createHttpEntries(client),
  });
  Object.assign(client, { localData: data.store, CommonData: data.common });
  await loadRuntimeConfig(client, data.common);
});
