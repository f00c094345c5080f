import type {
  CallerIds,
  ViewIdentifier,
  ViewRequest,
  viewRequests,
} from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';
import { asking } from './asking';
import { createViewSizes } from './view-sizes';

/** The z-index of a new view, unless the page gives another. */
const Z_INDEX = 4999;

type Layer = 'EV2SetTopBrowserView' | 'EV2SetBottomBrowserView';

/** `EV2Client.bvManager`: the views of the window, of which the room's page builds its screen. */
export function createViewManager(port: TypedPort<typeof viewRequests>, ids: () => CallerIds) {
  const { withIds, withOptions, asGiven } = asking(port, ids);
  const layer = (channel: Layer) => (options: string | ViewIdentifier) =>
    port.request(channel, { ...ids(), options });
  const askNames = asGiven('EV2GetBrowserViewIdNameMap', 0);
  /** Some pages read the names by id from a `Map`, others from a record. So the answer's `Map` has the members, too. */
  const getBrowserViewIdNameMap = async () => {
    const answer = await askNames();
    if (answer.data) Object.assign(answer.data, Object.fromEntries(answer.data));
    return answer;
  };
  const getBrowserViewInfo = asGiven('EV2GetBrowserViewInfo');
  const updateBrowserView = withOptions('EV2UpdateBrowserView');

  return {
    createBrowserView: (options: ViewRequest) =>
      port.request('EV2CreateBrowserView', { ...ids(), zIndex: Z_INDEX, ...options }),
    destroyBrowserView: withOptions('EV2DestroyBrowserView'),
    updateBrowserView,
    setTopBrowserView: layer('EV2SetTopBrowserView'),
    setBottomBrowserView: layer('EV2SetBottomBrowserView'),
    showBrowserView: withOptions('EV2ShowBrowserView'),
    hideBrowserView: withOptions('EV2HideBrowserView'),
    destroyAllBrowserView: withIds('EV2DestroyAllBrowserView'),
    /** Returns the views' names by their ids, despite its own name. */
    getBrowserViews: getBrowserViewIdNameMap,
    getBrowserViewIdNameMap,
    getTopBrowserView: asGiven('EV2GetTopBrowserView', 0),
    getBottomBrowserView: asGiven('EV2GetBottomBrowserView', 0),
    getBrowserViewInfo,
    setBrowserViewStatus: withOptions('EV2SetBrowserViewStatus'),
    insertCssToBrowserView: asGiven('EV2InsertCssToBrowserView'),
    removeBrowserViewInsertedCss: asGiven('EV2RemoveBrowserViewInsertedCss'),
    executeJavaScript: asGiven('EV2ExecuteJavaScript'),
    judgeTopBrowserView(...views: (string | ViewIdentifier)[]) {
      console.log('judgeTopBrowserView', views);
      const options = views.toReversed();
      console.log('judgeTopBrowserViewOptions', options);
      return port.request('EV2JudgeTopBrowserView', options);
    },
    callbackNative: (name: string, data: unknown) =>
      port
        .request('EV2CallbackNative', { ...ids(), name, data })
        .catch(error => console.log('IPCEV2CallbackNative:', error)),
    ...createViewSizes({ getBrowserViewInfo, updateBrowserView }),
  };
}
