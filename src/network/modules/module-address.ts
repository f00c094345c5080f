/** What an address of a front-end module names: "<host><prefix>/<module>/<folders>/<file>". */
export interface ModuleAddress {
  module: string;
  /** Empty for an asset. A page in a subfolder has commas in place of slashes, and is never found in the cache. */
  page: string;
  /** The asset's path in the module, empty for a page. */
  asset: string;
}

export function parseModuleAddress(url: string, prefixPath: string): ModuleAddress | null {
  const [address = ''] = url.split(/[?#]/, 1);
  const index = prefixPath ? address.indexOf(prefixPath) : -1;
  if (index < 0) return null;
  const [, module = '', ...rest] = address.slice(index + prefixPath.length).split('/');
  const isPage = url.includes('.html');
  return { module, page: isPage ? rest.join(',') : '', asset: isPage ? '' : rest.join('/') };
}
