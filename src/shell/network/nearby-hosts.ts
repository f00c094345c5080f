import { lookup } from 'node:dns/promises';

/**
 * This computer and devices around it, as browsers write the host of an address. Programs there trust whoever reaches
 * them. "10.cdn.example" is a name like any other.
 */
export const NEARBY_HOST =
  /^((.+\.)?localhost\.?|\[.*|(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01]))\.[\d.]+)$/;

/** Takes the address of a web server. */
export const isNearby = (address: string | URL): boolean => NEARBY_HOST.test(new URL(address).hostname);

/** Whether the host's name leads to this computer or to one around it: its owner can let it lead anywhere. */
export async function leadsNearby(address: string | URL): Promise<boolean> {
  const found = await lookup(new URL(address).hostname, { all: true }).catch(() => []);
  return found.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}
