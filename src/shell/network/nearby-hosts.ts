import { lookup } from 'node:dns/promises';

/**
 * Hosts that are this computer or in its private network, in the form in which browsers write them. Programs there
 * trust every connection. "10.cdn.example" is an ordinary name and doesn't match.
 */
export const NEARBY_HOST =
  /^((.+\.)?localhost\.?|\[.*|(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01]))\.[\d.]+)$/;

/**
 * `address` must be one of http, https, ws or wss: `URL` doesn't bring the hosts of other schemes into standard form.
 */
export const isNearby = (address: string | URL): boolean => NEARBY_HOST.test(new URL(address).hostname);

/**
 * Whether the host's name resolves to this computer or to one in its private network. The owner of a name can let it
 * resolve to any address.
 */
export async function leadsNearby(address: string | URL): Promise<boolean> {
  const found = await lookup(new URL(address).hostname, { all: true }).catch(() => []);
  return found.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}
