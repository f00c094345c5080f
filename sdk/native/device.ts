/** What the user agent tells of the device, and of the app that shows the page. */
import { userAgent } from './page';

const lowerUserAgent = userAgent.toLowerCase();

export const isAndroid = /android|adr/.test(lowerUserAgent);
export const isIPhone = lowerUserAgent.includes('iphone');
export const isIPad = lowerUserAgent.includes('ipad');
export const isMobile = isAndroid || isIPhone || isIPad;

/** Apps whose pages these packages serve, as phones name them; the first is the student's client. */
const PRODUCTS = ['velmora', 'qelapp', 'vrell'];
/** User agents of programs for computers have an underscore after the first letter of the product's name. */
const toDesktopForm = (name: string): string => `${name[0]}_${name.slice(1)}`;

export const UNKNOWN_PRODUCT = 'unknow';

/** The first of the products that the user agent names, in the form for phones or for computers. */
export function detectProduct(names: readonly string[] = PRODUCTS, isOnPhone = isMobile): string {
  const forms = isOnPhone ? names : names.map(toDesktopForm);
  return forms.find(form => lowerUserAgent.includes(form)) ?? UNKNOWN_PRODUCT;
}
