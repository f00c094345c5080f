/** The page's way to the client. */
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';

/** What this layer uses of the host object. Of a class's data a page may have none. */
export type RoomHost = Pick<
  EV2Client,
  'invokeMethod' | 'invokeEmitOn' | 'bvManager' | 'clientUI' | 'system'
> & {
  CommonData?: object;
  /** Of a page in a view: the client tells it once the page has loaded. */
  __browserViewName__?: string;
};

interface HostPage {
  EV2Client?: RoomHost;
  parent?: HostPage;
}

/** Outside the client a page still loads: it hears nothing, and each call fails as its caller's own failure. */
const stub = {
  invokeEmitOn: { on: () => () => {}, emit() {} },
  invokeMethod: {},
  bvManager: {},
  clientUI: { dialog() {} },
  system: {},
} as unknown as RoomHost;

/** The page's host object, found once. */
export function findHost(page: HostPage = globalThis as HostPage): RoomHost {
  page.EV2Client ??= hostAround(page) ?? stub;
  return page.EV2Client;
}

/** The client gives frames no host object: they use that of the page around them, where they may look into it. */
function hostAround({ parent }: HostPage): RoomHost | undefined {
  try {
    return parent?.EV2Client && { ...parent.EV2Client };
  } catch {
    return undefined;
  }
}
