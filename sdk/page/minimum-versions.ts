/** The lowest version of the app's bridge with which each export works. */
import { isAndroid } from '../native/device';

const FIRST_VERSION = 210;
const chooseByPlatform = (android: number, others: number) => (isAndroid ? android : others);

const LATER_EXPORTS = {
  core_goBack: chooseByPlatform(FIRST_VERSION, 231),
  goBack: chooseByPlatform(FIRST_VERSION, 231),
  core_request: chooseByPlatform(231, 230),
  request: chooseByPlatform(231, 230),
  pageTo: chooseByPlatform(FIRST_VERSION, 230),
  setStorage: 234,
  getStorage: 234,
};
const FIRST_EXPORTS = [
  ...['openBrowser', 'windowConfig', 'core_openWindow', 'openWindow', 'core_share', 'share', 'checkLogin'],
  ...['core_login', 'login', 'nativeLog', 'fetchImg', 'dial', 'downloader', 'copyText', 'imgBrowser'],
  ...['core_audio', 'audio', 'core_showDialog', 'showDialog', 'netType', 'core_getCommonParameters'],
  ...['getCommonParameters', 'isAppInstalled', 'removeNativeLoading', 'hybrid', 'commonPay', 'onPageEnter'],
  ...['onPageLeave', 'onPageDestroy', 'onPagePullFresh', 'onNativeCallback'],
];

export const MINIMUM_VERSIONS: ReadonlyMap<string, number> = new Map([
  ...Object.entries(LATER_EXPORTS),
  ...FIRST_EXPORTS.map((name): [string, number] => [name, FIRST_VERSION]),
]);
