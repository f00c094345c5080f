/** The views of the classroom window, as its pages make, place and ask for them. */
import { endianness } from 'node:os';
import { inBackground } from '../../../base/log/background';
import { localData } from '../../../base/store/local-data';
import { runtimeConfig } from '../../../config';
import { apmTool } from '../../../monitoring/senders/apm';
import { noteOpener } from '../../../network/rights';
import { LocalDataKey } from '../../../vocabulary';
import type { viewRequests } from '../../../vocabulary/contracts/second-generation';
import { AnswerMembers, enveloped, type RoomCall, type RoomHandlers } from './room-call';

const createFailure = (errMsg: string, errNo = 1) => new AnswerMembers({ errNo, errMsg });

export const viewHandlers: RoomHandlers<typeof viewRequests> = {
  EV2CreateBrowserView: enveloped(({ views, room, event }, options) => {
    // Requests of a page may arrive shortly after its end. The student may be in the next class then, and must get no
    // view of the last one there.
    if (event.page.isDestroyed) return createFailure('fail');
    const result = views && room?.addBrowserView(options);
    if (!result) return createFailure('fail');
    if ('id' in result) {
      const { id } = result;
      const endView = () =>
        inBackground('end of a view that a view has opened', views.destroyBrowserView({ id }));
      noteOpener(views.getBrowserViewPageContents({ id })!, event, endView);
    }
    const { errNo, errMsg } =
      'errMsg' in result ? { errNo: 1, errMsg: 'fail' } : { errNo: 0, errMsg: 'success' };
    return new AnswerMembers({
      errNo,
      errMsg,
      data: { bvId: 'id' in result ? result.id : undefined, ...result },
    });
  }),
  EV2DestroyBrowserView: enveloped((call, view) => {
    call.assertMayReachView(view);
    inBackground('end of a view', call.views.destroyBrowserView(view));
  }),
  EV2DestroyAllBrowserView: enveloped(call => {
    for (const { id } of call.views.getBrowserViews()) call.assertMayReachView({ id });
    inBackground('end of all views', call.views.destroyAllBrowserView());
  }),
  EV2UpdateBrowserView: enveloped((call, update) => {
    call.assertMayReachView(update);
    const page = call.views.getBrowserViewPageContents(update);
    if (page && update.url) noteOpener(page, call.event);
    const view = call.views.updateBrowserView(update);
    const errMsg = view ? 'success' : '未找到更新的bv';
    return new AnswerMembers({ errMsg, data: { bvId: view?.id, name: view?.name } });
  }),
  EV2SetTopBrowserView: enveloped(async ({ views }, { options }) =>
    (await views.setTopBrowserView(options)) ? undefined : createFailure('false'),
  ),
  EV2SetBottomBrowserView: enveloped(async (call, { options }) => {
    call.assertMayReachView(typeof options === 'string' ? { name: options } : options);
    await call.views.setBottomBrowserView(options);
  }),
  EV2ShowBrowserView: enveloped(({ views }, view) => views.showOneBrowserView(view)),
  EV2HideBrowserView: enveloped((call, view) => {
    call.assertMayReachView(view);
    call.views.hideOneBrowserView(view);
  }),
  EV2SetBrowserViewStatus: enveloped((call, change) => {
    call.assertMayReachView(change);
    call.views.setBrowserViewStatus(change);
  }),

  EV2GetTopBrowserView: enveloped(({ views }) => views.getTopBrowserView() ?? null),
  EV2GetBottomBrowserView: enveloped(({ views }) => views.getBottomBrowserView() ?? null),
  EV2GetBrowserViews: enveloped(({ views }) => views.getBrowserViews()),
  EV2GetBrowserViewIdNameMap: enveloped(({ views }) => views.getIdNameMap()),
  EV2GetBrowserViewInfo: enveloped(({ views }, view) => views.getOneBrowserView(view) ?? null),
  EV2JudgeTopBrowserView: enveloped(async ({ views }, list) => {
    console.log('EV2JudgeTopBrowserView', list);
    const identifiers = list.map(view => (typeof view === 'string' ? { name: view } : view));
    return new AnswerMembers({ topName: await views.judgeTopIndex(identifiers) });
  }),

  EV2InsertCssToBrowserView: enveloped(async ({ views }, sheet) => {
    const insertedKey = await views.insertCssToBrowserView(sheet);
    return insertedKey ? new AnswerMembers({ insertedKey }) : createFailure('fail', 2);
  }),
  EV2RemoveBrowserViewInsertedCss: enveloped(async ({ views }, sheet) =>
    (await views.removeBrowserViewInsertedCss(sheet)) ? undefined : createFailure('fail', 2),
  ),
  EV2ExecuteJavaScript: enveloped(({ views }, script) => views.executeScriptToBrowserView(script)),
  EV2CallbackNative: callPage,

  Ev2GetNativeWindowHandleID: enveloped(({ window }) => handleOf(window.getNativeHandle()), { arg: 'none' }),
  Ev2SetRenderD3DException: enveloped(noteFailedDrawing, { arg: 'none' }),
  Ev2CreateD3DChildWindow: enveloped(refuseMediaEngineCall, { arg: 'none' }),
  Ev2ChangeD3DChildWindowVisible: enveloped(refuseMediaEngineCall, { arg: 'none' }),
  Ev2DestoryD3DChildWindow: enveloped(refuseMediaEngineCall, { arg: 'none' }),
  Ev2ChangeD3DChildWindow: enveloped(refuseMediaEngineCall, { arg: 'none' }),
};

/**
 * Calls `CALLBACK_NATIVE`, with which a view's page takes notices. An error in it only goes to the page's console.
 */
async function callPage(call: RoomCall, notice: { name: string; data: unknown }) {
  const { name, data } = notice;
  const page = call.views.getBrowserViewPageContents({ name });
  if (!page) {
    console.log('EV2CallbackNative:为找到对应BV');
    return undefined;
  }
  call.assertMayReach(page);
  const dataText = JSON.stringify(data) ?? 'undefined';
  const callInEnvelope = enveloped(async (_call: RoomCall, _notice: object) => {
    const result = await page.executeJavaScript(`(() => {
      try {
        console.log('EV2CallbackNative', ${dataText});
        CALLBACK_NATIVE(${dataText});
      } catch (error) {
        console.log('EV2CallbackNative', error);
      }
    })()`);
    console.log('EV2CallbackNativeRes', name, result);
  });
  return callInEnvelope(call, notice);
}

/** The first four bytes, in the machine's order. */
function handleOf(bytes: Uint8Array): number {
  return new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, endianness() === 'LE');
}

/** Notes that native drawing has failed. From now on, pages draw the video themselves in this version of the client. */
function noteFailedDrawing(): true {
  const versionCode = runtimeConfig.appVersionCode;
  localData.set(LocalDataKey.RENDER_D3D_EXCEPTION, versionCode);
  apmTool._log2APMV2({ point: 'RENDER_D3D_EXCEPTION', value: versionCode });
  return true;
}

/** No media engine that draws in windows of its own comes with this client: pages draw all video themselves. */
function refuseMediaEngineCall(): never {
  throw new Error('there is no media engine with windows of its own');
}
