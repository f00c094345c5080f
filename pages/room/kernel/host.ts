/** The page's way to the client. */
import { JSBridage } from '../../../sdk/page-bridge/js-bridage';
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';
import type { ExecutedMethod } from '../../../src/vocabulary/contracts/second-generation';

/** Pages of the service may name any method; those of the client only what there is. */
export type RoomMethods = Omit<EV2Client['invokeMethod'], 'executeMethod'> & {
  executeMethod(method: ExecutedMethod, options?: unknown): Promise<unknown>;
};

/** What this layer uses of the host object. Of a class's data a page may have none. */
export type RoomHost = Pick<EV2Client, 'invokeEmitOn' | 'bvManager' | 'clientUI' | 'system'> & {
  invokeMethod: RoomMethods;
  CommonData?: object;
  /** The name of the view that the page lies in; the client tells it once the page has loaded. */
  __browserViewName__?: string;
};

/** Outside the client a page still loads: it hears nothing, and each call fails as its caller's own failure. */
const stub = {
  invokeEmitOn: { on: () => () => {}, emit() {} },
  invokeMethod: {},
  bvManager: {},
  clientUI: { dialog() {} },
  system: {},
} as unknown as RoomHost;

/** The page's host object; a frame has that of the page around it. */
export function findHost(): RoomHost {
  const page = globalThis as { EV2Client?: RoomHost };
  page.EV2Client ??= JSBridage.apiV2 ?? stub;
  return page.EV2Client;
}
