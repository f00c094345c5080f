/** What a page asks of the app around it, and hears from it: in an app on a phone, in the client, or in a browser. */
import type { Data, Handler } from '../native/reply';
import { createPageTo } from '../router/page-to';
import { NEWER } from './edition';
import { createPageSdk } from './page-sdk';

interface BridgeCall {
  action: string;
  params?: Data;
  callback?: Handler;
}

const sdk = createPageSdk(NEWER);

/**
 * Opens a page of the service: in an app in a new window, elsewhere in place of this page. `handler` gets the app's
 * answer. Outside the apps `fallback` is called instead, if it is given.
 */
export const pageTo = createPageTo({
  isInApp: NEWER.isInApp,
  knowsPages: (sdk.jsBridgeInfo.jsBridge_vcnum ?? 0) >= (sdk.terminalCheck.isAndroid() ? 210 : 230),
  core_openWindow: sdk.openWindow,
  core_openUrl: sdk.openUrl,
});

/** Sends any action by its name, like `hybrid`. */
export const bridge = ({ action, params, callback }: BridgeCall) => sdk.hybrid(action, params, callback);
export const {
  ActionType,
  jsBridgeInfo,
  canUseCommon,
  postMessageHybrid,
  iframeHybrid,
  hybrid,
  onPageEnter,
  onPageLeave,
  onPageDestroy,
  onPagePullFresh,
  onNativeCallback,
  openWindow,
  core_openWindow,
  windowConfig,
  openBrowser,
  goBack,
  core_goBack,
  share,
  core_share,
  login,
  core_login,
  checkLogin,
  nativeLog,
  fetchImg,
  dial,
  downloader,
  copyText,
  imgBrowser,
  audio,
  core_audio,
  showDialog,
  core_showDialog,
  netType,
  getCommonParameters,
  core_getCommonParameters,
  isAppInstalled,
  removeNativeLoading,
  commonPay,
  setStorage,
  getStorage,
  core_request,
  request,
  transformCacheUrl,
  listen,
  trigger,
  remove,
  removeCallback,
  terminalCheck,
  openUrl,
  core_openUrl,
  pureRequest,
  showDebuger,
} = sdk;
