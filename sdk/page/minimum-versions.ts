/** The lowest version of the app's bridge with which each export works. */
import { isAndroid } from '../native/device';

const FIRST = 210;
const of = (android: number, others: number) => (isAndroid ? android : others);

const LATER = {
  core_goBack: of(FIRST, 231),
  goBack: of(FIRST, 231),
  core_request: of(231, 230),
  request: of(231, 230),
  pageTo: of(FIRST, 230),
  setStorage: 234,
  getStorage: 234,
};
const FROM_THE_FIRST = [
  ...['openBrowser', 'windowConfig', 'core_openWindow', 'openWindow', 'core_share', 'share', 'checkLogin'],
  ...['core_login', 'login', 'nativeLog', 'fetchImg', 'dial', 'downloader', 'copyText', 'imgBrowser'],
  ...['core_audio', 'audio', 'core_showDialog', 'showDialog', 'netType', 'core_getCommonParameters'],
  ...['getCommonParameters', 'isAppInstalled', 'removeNativeLoading', 'hybrid', 'commonPay', 'onPageEnter'],
  ...['onPageLeave', 'onPageDestroy', 'onPagePullFresh', 'onNativeCallback'],
];

export const MINIMUM_VERSIONS: ReadonlyMap<string, number> = new Map([
  ...Object.entries(LATER),
  ...FROM_THE_FIRST.map((name): [string, number] => [name, FIRST]),
]);
