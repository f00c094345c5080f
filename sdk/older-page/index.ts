/** The page SDK as pages of its first years know it, with a router that fetches the table of the service's routes. */
import { page } from '../native/page';
import { OLDER } from '../page/edition';
import { sendHttpRequest } from '../page/http';
import { createPageSdk } from '../page/page-sdk';
import { RouteSwitcher } from '../router/route-switcher';

const sdk = createPageSdk(OLDER);

const router = new RouteSwitcher({
  bridge: sdk.jsBridgeInfo,
  // The router reads the status itself, so a response with an error status must not reject.
  get: url => sendHttpRequest({ url }).catch(error => error.response ?? Promise.reject(error)),
  core_openWindow: sdk.openWindow,
  core_openUrl: sdk.openUrl,
});
page.__router__ = router;

export const { pageTo } = router;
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
} = sdk;
