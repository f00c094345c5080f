/** The page's way to the client. */
import { JSBridage } from '../../../sdk/page-bridge/js-bridage';
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';
import type { ExecutedMethod } from '../../../src/vocabulary/contracts/second-generation';

/** Restricts names to methods that exist. Pages of the service may name any, the client's own pages may not. */
export type RoomMethods = Omit<EV2Client['invokeMethod'], 'executeMethod'> & {
  executeMethod(method: ExecutedMethod, options?: unknown): Promise<unknown>;
};

/** What these pages use of the host object. `CommonData` is missing in some of them. */
export type RoomHost = Pick<EV2Client, 'invokeEmitOn' | 'bvManager' | 'clientUI' | 'system'> & {
  invokeMethod: RoomMethods;
  CommonData?: object;
  /** The name of the view that the page lies in. The client sets it once the page has loaded. */
  __browserViewName__?: string;
};

/**
 * Replaces the host object outside the client, so that the page still loads. It has no events, and a call of a missing
 * method fails in the caller.
 */
const stubHost = {
  invokeEmitOn: { on: () => () => {}, emit() {} },
  invokeMethod: {},
  bvManager: {},
  clientUI: { dialog() {} },
  system: {},
} as unknown as RoomHost;

/** The page's host object; a frame has that of the page around it. */
export function findHost(): RoomHost {
  const page = globalThis as { EV2Client?: RoomHost };
  page.EV2Client ??= JSBridage.apiV2 ?? stubHost;
  return page.EV2Client;
}
