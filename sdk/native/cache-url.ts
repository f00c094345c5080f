/** Apps cache pages on the device, under the scheme `qelhost`. A page asks for them by `qelhost=1` in its own query. */
export function wantsCache(search: string): boolean {
  const pairs = search.slice(1).split('&');
  return pairs.map(pair => pair.split('=')).find(([name]) => name === 'qelhost')?.[1] === '1';
}

export function toCacheUrl(url: string): string {
  if (typeof url !== 'string') throw new Error('url must be string');
  const slashesIndex = url.lastIndexOf('//');
  return `qelhost://${slashesIndex < 0 ? url : url.slice(slashesIndex + 2)}`;
}
