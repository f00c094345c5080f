/** The client, as the pages of a classroom use it. In a plain browser there is none: a room can still be looked at. */
import type { LocalCommonData } from '../../src/base/class-data/local-common-data';
import type { DacetClientApi } from '../../src/bridge/page/api';
import type { EV2Client } from '../../src/bridge/page/room/ev2-client';
import type {
  AiSignalPlayer,
  BvSignalManager,
  BvSignalPlayer,
} from '../../src/bridge/page/room/signal-proxies';

export interface RoomClient extends EV2Client {
  signalManager: BvSignalManager;
  signalPlayer: BvSignalPlayer;
  aiSignalPlayer: AiSignalPlayer;
  CommonData: LocalCommonData;
}

interface HostObjects {
  EV2Client?: RoomClient;
  DacetClient?: DacetClientApi;
}
const { EV2Client: given, DacetClient: olderClient } = globalThis as unknown as HostObjects;

/** Where the client gives none, what overlays and rooms share puts one in its place that can do nothing. */
export const roomClient = given?.invokeMethod.exitClassRoom && given;

export function leaveRoom(): void {
  if (roomClient) void roomClient.invokeMethod.exitClassRoom();
  else olderClient?.invokeMethod('ExitClassRoom');
}
