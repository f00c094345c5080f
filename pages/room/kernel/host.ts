/** The page's way to the client. */
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';

/** What this layer uses of the host object. Of a class's data a page may have none. */
export type RoomHost = Pick<
  EV2Client,
  'invokeMethod' | 'invokeEmitOn' | 'bvManager' | 'clientUI' | 'system'
> & {
  CommonData?: object;
};

interface HostPage {
  EV2Client?: RoomHost;
}

/** Outside the client a page still loads: it hears nothing, and each call fails as its caller's own failure. */
const stub = {
  invokeEmitOn: { on: () => () => {}, emit() {} },
  invokeMethod: {},
  bvManager: {},
  clientUI: { dialog() {} },
  system: {},
} as unknown as RoomHost;

export function findHost(page: HostPage = globalThis as HostPage): RoomHost {
  page.EV2Client ??= stub;
  return page.EV2Client;
}

export const EV2ClientHandle: RoomHost = findHost();
