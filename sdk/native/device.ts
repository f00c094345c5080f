/** What the user agent tells of the device, and of the app that shows the page. */
import { userAgent } from './page';

const device = userAgent.toLowerCase();

export const isAndroid = /android|adr/.test(device);
export const isIPhone = device.includes('iphone');
export const isIPad = device.includes('ipad');
export const isMobile = isAndroid || isIPhone || isIPad;

/** Apps whose pages these packages serve, as phones name them; the first is the student's client. */
const PRODUCTS = ['velmora', 'qelapp', 'vrell'];
/** User agents of programs for computers have an underscore after the first letter of the product's name. */
const desktopForm = (name: string): string => `${name[0]}_${name.slice(1)}`;

export const UNKNOWN_PRODUCT = 'unknow';

/** The first of the products that the user agent names, in the form for phones or for computers. */
export function productAmong(names: readonly string[] = PRODUCTS, onPhone = isMobile): string {
  const forms = onPhone ? names : names.map(desktopForm);
  return forms.find(form => device.includes(form)) ?? UNKNOWN_PRODUCT;
}
