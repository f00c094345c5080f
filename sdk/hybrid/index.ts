/**
 * Functions by which a page asks something of the app around it, so that the same page works in the apps on phones, in
 * the client and in a plain browser.
 */
import { toCacheUrl, wantsCache } from '../native/cache-url';

export { HybridStatus } from '../native/reply';
export * from './dialogs';
export * from './environment';
export * from './events';
export * from './media';
export * from './navigation';
export * from './requests';
export { createHybridCallback, hybrid } from './transport';

const VERSION = '1.0.0';

/** Returns the address in the scheme of the app's cache if the page's own address has `qelhost=1`, else unchanged. */
export function transformCacheUrl(url: string): string {
  const shouldConvert = wantsCache(location.search);
  console.log('version: ', VERSION);
  console.log('此页面fe运行时是否转换qelhost : ', shouldConvert);
  console.log(shouldConvert ? 'return 转换后的url' : 'return 原始url');
  return shouldConvert ? toCacheUrl(url) : url;
}
