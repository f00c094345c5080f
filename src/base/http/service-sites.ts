import { parse } from 'tldts';

/** The registrable domain of an address; a host that has none, such as an IP address, stands for itself. */
export function siteOf(address: string): string {
  const { domain, hostname } = parse(address, { allowPrivateDomains: true });
  return domain ?? hostname ?? address;
}

/** Tells the service's own addresses, which may see the session cookie, from all others. */
export function createSiteCheck(origins: readonly string[]): (address: string) => boolean {
  const sites = new Set(origins.map(siteOf));
  return address => sites.has(siteOf(address));
}
