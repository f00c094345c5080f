/** Where a page finds the client's host objects: its own, or in a frame those of the page around it. */
import type { DacetClientApi, EV2ClientApi } from '../../src/bridge/page/api';

export type HostV1 = DacetClientApi;
export type HostV2 = EV2ClientApi;

export interface JSBridageObject {
  /** `DacetClient`, the host object of the first generation. Undefined outside the client. */
  apiV1?: HostV1;
  /** `EV2Client`, the host object of a classroom's pages. Undefined elsewhere. */
  apiV2?: HostV2;
}

export interface HostPage {
  readonly parent: HostPage;
  readonly DacetClient?: HostV1;
  readonly EV2Client?: HostV2;
}

const LOG_PREFIX = '[JSBridage]';

/** Finds the host objects of `page`, by default of the page in which this runs. */
export function createJSBridage(page: HostPage = globalThis as unknown as HostPage): JSBridageObject {
  // A view of the client lies in a frame too, but is a page of its own: there `parent` is the page itself.
  const isFrame = page.parent !== page;
  console.log(LOG_PREFIX, '当前执行上下文环境为iframe:', isFrame);
  const ownObjects = { apiV1: page.DacetClient, apiV2: page.EV2Client };
  if (!isFrame) return ownObjects;
  try {
    const { parent } = page;
    const { DacetClient: apiV1, EV2Client: host } = parent;
    return { apiV1, apiV2: host && { ...host, invokeEmitOn: createParentEmitRelay(parent) } };
  } catch (error) {
    // The page around this one is from another origin.
    console.log(LOG_PREFIX, 'JSBridage:', error);
    return ownObjects;
  }
}

type EventBus = HostV2['invokeEmitOn'];

/** Passes calls on to the event bus of the page around this one, which is looked up anew at each call. */
function createParentEmitRelay(parent: HostPage): EventBus {
  const relay: Pick<EventBus, 'on' | 'emit'> = {
    on(eventName, handler) {
      console.log(LOG_PREFIX, 'on环境为iframe:', true, ',', eventName);
      return parent.EV2Client!.invokeEmitOn.on(eventName, handler);
    },
    emit(eventName, data, ...rest) {
      console.log(LOG_PREFIX, 'emit环境为iframe:', true, ',', data);
      parent.EV2Client!.invokeEmitOn.emit(eventName, data, ...rest);
    },
  };
  return relay as EventBus;
}
