import type {
  CallerIds,
  ViewIdentifier,
  ViewRequest,
  viewRequests,
} from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';
import { createRequestMethods } from './request-methods';
import { createViewSizes } from './view-sizes';

/** The z-index of a new view, unless the page gives another. */
const DEFAULT_Z_INDEX = 4999;

type LayerChannel = 'EV2SetTopBrowserView' | 'EV2SetBottomBrowserView';

/** `EV2Client.bvManager`: the views of the window, of which the room's page builds its screen. */
export function createViewManager(port: TypedPort<typeof viewRequests>, getIds: () => CallerIds) {
  const { withIds, withOptions, withArguments } = createRequestMethods(port, getIds);
  const createLayerMethod = (channel: LayerChannel) => (options: string | ViewIdentifier) =>
    port.request(channel, { ...getIds(), options });
  const requestNames = withArguments('EV2GetBrowserViewIdNameMap', 0);
  /** Some pages read the names by id from a `Map`, others from a record. So the answer's `Map` has the members, too. */
  const getBrowserViewIdNameMap = async () => {
    const answer = await requestNames();
    if (answer.data) Object.assign(answer.data, Object.fromEntries(answer.data));
    return answer;
  };
  const getBrowserViewInfo = withArguments('EV2GetBrowserViewInfo');
  const updateBrowserView = withOptions('EV2UpdateBrowserView');

  return {
    createBrowserView: (options: ViewRequest) =>
      port.request('EV2CreateBrowserView', { ...getIds(), zIndex: DEFAULT_Z_INDEX, ...options }),
    destroyBrowserView: withOptions('EV2DestroyBrowserView'),
    updateBrowserView,
    setTopBrowserView: createLayerMethod('EV2SetTopBrowserView'),
    setBottomBrowserView: createLayerMethod('EV2SetBottomBrowserView'),
    showBrowserView: withOptions('EV2ShowBrowserView'),
    hideBrowserView: withOptions('EV2HideBrowserView'),
    destroyAllBrowserView: withIds('EV2DestroyAllBrowserView'),
    /** Returns the views' names by their ids, despite its own name. */
    getBrowserViews: getBrowserViewIdNameMap,
    getBrowserViewIdNameMap,
    getTopBrowserView: withArguments('EV2GetTopBrowserView', 0),
    getBottomBrowserView: withArguments('EV2GetBottomBrowserView', 0),
    getBrowserViewInfo,
    setBrowserViewStatus: withOptions('EV2SetBrowserViewStatus'),
    insertCssToBrowserView: withArguments('EV2InsertCssToBrowserView'),
    removeBrowserViewInsertedCss: withArguments('EV2RemoveBrowserViewInsertedCss'),
    executeJavaScript: withArguments('EV2ExecuteJavaScript'),
    judgeTopBrowserView(...views: (string | ViewIdentifier)[]) {
      console.log('judgeTopBrowserView', views);
      const options = views.toReversed();
      console.log('judgeTopBrowserViewOptions', options);
      return port.request('EV2JudgeTopBrowserView', options);
    },
    callbackNative: (name: string, data: unknown) =>
      port
        .request('EV2CallbackNative', { ...getIds(), name, data })
        .catch(error => console.log('IPCEV2CallbackNative:', error)),
    ...createViewSizes({ getBrowserViewInfo, updateBrowserView }),
  };
}
