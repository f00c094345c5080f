/** Where the page is shown: a phone's app, the client, or a plain browser. */
import { isAndroid, isIPad, isIPhone, isMobile, productAmong, UNKNOWN_PRODUCT } from '../native/device';

export const production = productAmong();

const systemName = isIPhone ? 'iphone' : isIPad ? 'ipad' : isAndroid ? 'android' : 'windows';

/** The client's user agent has "V_elmora_vc/273 V_elmora_vcname/6.7.0". */
function versionAfter(label: string): string {
  const found = new RegExp(`${production}_${label}/([\\d.]+)`, 'i').exec(navigator.userAgent);
  return found?.[1] ?? '';
}

export const checkSystem = { isAndroid, isIPhone, isIPad };
export const checkIsInApp = (): boolean => isMobile;
export const getSystemInformation = (): string => systemName;
export const getProductionName = (): string => production.replace('_', '');
export const isInOwnApp = (): boolean => production !== UNKNOWN_PRODUCT;
export const getVersionCode = (): string => versionAfter('vc');
export const getVersionCodeName = (): string => versionAfter('vcname');
