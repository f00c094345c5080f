/** For overlays that stay in the window and shrink to nothing while they have nothing to show. */
import type {
  BrowserViewInfo,
  ViewBounding,
  ViewIdentifier,
} from '../../../vocabulary/contracts/second-generation';

const MINI_BOUNDS: ViewBounding = { x: 0, y: 0, width: 0, height: 0 };

interface Views<Updated> {
  getBrowserViewInfo(view: ViewIdentifier): Promise<{ errNo?: number; data?: BrowserViewInfo | null }>;
  updateBrowserView(view: ViewIdentifier & { bounding?: ViewBounding }): Promise<Updated>;
}

export function createViewSizes<Updated>(views: Views<Updated>) {
  const infoOf = async ({ id, name }: ViewIdentifier) => {
    const { errNo, data } = await views.getBrowserViewInfo({ id, name });
    return errNo === 0 ? data : null;
  };
  return {
    hasBrowserView: async (view: ViewIdentifier) => Boolean(await infoOf(view)),
    getBounding: async (view: ViewIdentifier) => (await infoOf(view))?.bounding,
    setDefaultSizeBrowserView: (view: ViewIdentifier & { bounding?: ViewBounding }) =>
      views.updateBrowserView(view),
    setMiniSizeBrowserView: ({ id, name }: ViewIdentifier) =>
      views.updateBrowserView({ id, name, bounding: MINI_BOUNDS }),
  };
}
