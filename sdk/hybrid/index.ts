/** One page for the apps on phones, the client and a plain browser: what it asks of the app around it, by name. */
import { cacheUrl, wantsCache } from '../native/cache-url';

export { HybridStatus } from '../native/reply';
export * from './dialogs';
export * from './environment';
export * from './events';
export * from './media';
export * from './navigation';
export * from './requests';
export { createHybridCallback, hybrid } from './transport';

const VERSION = '1.0.0';

/** The address in the scheme of the app's cache, where the page's own address asks for it by `qelhost=1`. */
export function transformCacheUrl(url: string): string {
  const isCached = wantsCache(location.search);
  console.log('version: ', VERSION);
  console.log('此页面fe运行时是否转换qelhost : ', isCached);
  console.log(isCached ? 'return 转换后的url' : 'return 原始url');
  return isCached ? cacheUrl(url) : url;
}
