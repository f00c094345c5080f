/**
 * The page of a harness that tests containers. The harness isn't part of the client, and serves the channels
 * `shellContainerExample/...` itself.
 */
import { port } from '../../shell/page';
import type { Transferable } from '../../shell/types';
import { TargetType } from '../../vocabulary/channels';
import type { containerMessages, HookReport } from '../../vocabulary/contracts/second-generation';
import { EV2Client } from '../page/room/ev2-client';
import { mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';
import { BvSignalManager, BvSignalPlayer } from '../page/room/signal-proxies';
import { toTypedPort } from '../page/typed-port';

const { send } = toTypedPort<typeof containerMessages>(port);
const createRequestMethod = (name: string) => (params?: Transferable) =>
  port.request(`shellContainerExample/${name}`, params);

const BaseCasePageBridge = {
  test: createRequestMethod('test'),
  addContainer: createRequestMethod('addContainer'),
  handleSignal: createRequestMethod('handleSignal'),
  containerStart: createRequestMethod('containerStart'),
  openTestProtocol: createRequestMethod('openTestProtocol'),
  hookFinished: (report: HookReport) => send('hookFinished', report),
};

void mountHostObject('containerTestBridge', () => {
  const data = new PageData(port);
  const client = new EV2Client(port, data, TargetType.BV);
  Object.assign(globalThis, { EV2Client: client });
  Object.assign(client, {
    localData: data.store,
    signalPlayer: new BvSignalPlayer(client),
    signalManager: new BvSignalManager(client),
    CommonData: data.common,
    BaseCasePageBridge,
  });
});
