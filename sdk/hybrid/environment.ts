/** Where the page is shown: a phone's app, the client, or a plain browser. */
import { detectProduct, isAndroid, isIPad, isIPhone, isMobile, UNKNOWN_PRODUCT } from '../native/device';

export const production = detectProduct();

const systemName = isIPhone ? 'iphone' : isIPad ? 'ipad' : isAndroid ? 'android' : 'windows';

/** The client's user agent has "V_elmora_vc/273 V_elmora_vcname/6.7.0". */
function readVersion(label: string): string {
  const match = new RegExp(`${production}_${label}/([\\d.]+)`, 'i').exec(navigator.userAgent);
  return match?.[1] ?? '';
}

export const checkSystem = { isAndroid, isIPhone, isIPad };
/** True on every phone and tablet, in its browser, too. */
export const checkIsInApp = (): boolean => isMobile;
/** "iphone", "ipad", "android", or "windows" for everything else. */
export const getSystemInformation = (): string => systemName;
/** The name of the app or client around the page, such as "velmora"; "unknow" in a plain browser. */
export const getProductionName = (): string => production.replace('_', '');
/** True in the service's apps and in the client. */
export const isInOwnApp = (): boolean => production !== UNKNOWN_PRODUCT;
/** The build number of the app or client, such as "273". Empty in a plain browser. */
export const getVersionCode = (): string => readVersion('vc');
/** The version of the app or client, such as "6.7.0". Empty if it isn't known. */
export const getVersionCodeName = (): string => readVersion('vcname');
