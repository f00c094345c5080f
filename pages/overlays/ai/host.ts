/** The client, as this page uses it. */
import type { InjectionKey } from 'vue';
import type { ViewBounding, ViewIdentifier } from '../../../src/vocabulary/contracts/second-generation';
import { findHost, type RoomHost } from '../../room/kernel/host';
import { methodLog, overlayLog, viewLog } from './logger';
import { type SizedView, SizeGuard } from './size-guard';

const NO_AREA: ViewBounding = { x: 0, y: 0, width: 0, height: 0 };

interface SizeOperations {
  /** Returns true when the change is made, undefined if a later one has replaced it. */
  setDefaultSizeBrowserView(view?: SizedView): Promise<true | undefined>;
  setMiniSizeBrowserView(view?: ViewIdentifier): Promise<true | undefined>;
  getBounding(view: ViewIdentifier): Promise<ViewBounding | undefined>;
}
type ViewManager = RoomHost['bvManager'];
export interface OverlayHost extends Omit<RoomHost, 'bvManager'> {
  bvManager: Omit<ViewManager, keyof SizeOperations> & SizeOperations;
}

/** Puts this page's wrappers into the host object: clients of any age then behave the same. */
export function wrapHost(host: RoomHost = findHost()): OverlayHost {
  return Object.assign(host as unknown as OverlayHost, {
    invokeMethod: answerMissingMethods(host.invokeMethod),
    bvManager: withSizeOperations(host.bvManager),
  });
}

function answerMissingMethods(methods: RoomHost['invokeMethod']): RoomHost['invokeMethod'] {
  return new Proxy(methods, {
    get(target, name, receiver) {
      if (name in target || typeof name === 'symbol') return Reflect.get(target, name, receiver);
      const errMsg = `${name} not exits`;
      methodLog.warn(errMsg);
      return async () => ({ errNo: -1, errMsg });
    },
  });
}

function withSizeOperations(viewManager: ViewManager): OverlayHost['bvManager'] {
  const guard = new SizeGuard(view => viewManager.updateBrowserView(view));
  const sizeOperations: SizeOperations = {
    setDefaultSizeBrowserView: view => guard.change('setDefaultSizeBrowserView', view),
    setMiniSizeBrowserView: view =>
      guard.change('setMiniSizeBrowserView', view && { ...view, bounding: NO_AREA }),
    async getBounding(view) {
      try {
        const { errNo, data } = await viewManager.getBrowserViewInfo(view);
        return errNo === 0 ? data?.bounding : undefined;
      } catch (error) {
        viewLog.error('getBounding 出错', error);
        return undefined;
      }
    },
  };
  return new Proxy(viewManager, {
    get(target, name, receiver) {
      if (Object.hasOwn(sizeOperations, name)) return sizeOperations[name as keyof SizeOperations];
      if (typeof name === 'string') viewLog.info(`执行了 ${name}`);
      return Reflect.get(target, name, receiver);
    },
  }) as unknown as OverlayHost['bvManager'];
}

/** The size of the whole window; 0 x 0 if the client can't tell. */
export async function getFullContentSize({ invokeMethod }: Pick<OverlayHost, 'invokeMethod'>) {
  try {
    const [width = 0, height = 0] = (await invokeMethod.getContentSize()).data ?? [];
    return { width, height };
  } catch (error) {
    overlayLog.error('getFullContentSize', error);
    return { width: 0, height: 0 };
  }
}

export const hostKey: InjectionKey<OverlayHost> = Symbol('host');
