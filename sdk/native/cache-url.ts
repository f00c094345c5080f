/** Apps keep pages on the device: these find them there by another scheme, which the page's own query asks for. */
export function wantsCache(search: string): boolean {
  const pairs = search.slice(1).split('&');
  return pairs.map(pair => pair.split('=')).find(([name]) => name === 'qelhost')?.[1] === '1';
}

export function cacheUrl(url: string): string {
  if (typeof url !== 'string') throw new Error('url must be string');
  const scheme = url.lastIndexOf('//');
  return `qelhost://${scheme < 0 ? url : url.slice(scheme + 2)}`;
}
