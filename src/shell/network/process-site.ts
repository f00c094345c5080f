import { getPublicSuffix } from 'tough-cookie';
import { addressMap } from './address-map';

/**
 * The site by which the browser chooses the process of a page, such as "https://school.example". "" for pages without a site,
 * such as "data:". Cookies go by `siteOf` in `src/base/http/service-sites.ts`, which ignores the scheme.
 */
export function processSiteOf(url: string): string {
  const address = addressMap.toEngine(url).replace(/^blob:/, '');
  const { protocol, hostname } = new URL(URL.canParse(address) ? address : 'about:blank');
  if (!/^https?:$/.test(protocol)) return '';
  const domain = getPublicSuffix(hostname, { allowSpecialUseDomain: true, ignoreError: true }) ?? hostname;
  return `${protocol}//${domain}`;
}
