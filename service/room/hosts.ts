/** The client, as the pages of a classroom use it. In a plain browser there is none: a room can still be looked at. */
import { JSBridage } from '../../sdk/page-bridge';
import type { LocalCommonData } from '../../src/base/class-data/local-common-data';
import type { EV2Client } from '../../src/bridge/page/api';
import type { ViewMedia } from '../../src/bridge/page/media/view-media';
import type {
  AiSignalPlayer,
  BvSignalManager,
  BvSignalPlayer,
} from '../../src/bridge/page/room/signal-proxies';

export interface RoomClient extends EV2Client, Pick<ViewMedia, 'QELPLAYER'> {
  signalManager: BvSignalManager;
  signalPlayer: BvSignalPlayer;
  aiSignalPlayer: AiSignalPlayer;
  CommonData: LocalCommonData;
}

const { apiV1: olderClient, apiV2: newerClient } = JSBridage;

/** Undefined in older classrooms, whose pages have another host object. */
export const roomClient = newerClient && (newerClient as RoomClient);

export function leaveRoom(): void {
  if (roomClient) void roomClient.invokeMethod.exitClassRoom();
  else olderClient?.invokeMethod('ExitClassRoom');
}

/** Serves the actions that the lesson's courseware can ask of the room's page, by their names. */
export function serveCourseware(actions: Record<string, (params: never) => unknown>): void {
  Object.assign(globalThis, {
    h5PluginAction: (action: string, params: object) => actions[action]?.(params as never),
  });
}
