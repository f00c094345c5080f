import { getPublicSuffix } from 'tough-cookie';
import { addressMap } from './address-map';

/** The site of an address, with its scheme. Pages of one site share a process. "" for pages without a site, such as "data:". */
export function siteOf(url: string): string {
  const address = addressMap.toEngine(url).replace(/^blob:/, '');
  const { protocol, hostname } = new URL(URL.canParse(address) ? address : 'about:blank');
  if (!/^https?:$/.test(protocol)) return '';
  const domain = getPublicSuffix(hostname, { allowSpecialUseDomain: true, ignoreError: true }) ?? hostname;
  return `${protocol}//${domain}`;
}
