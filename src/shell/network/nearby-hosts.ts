import type { LookupAddress } from 'node:dns';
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
export async function leadsNearby(address: string | URL, find = lookUpInTurn): Promise<boolean> {
  const found = await find(new URL(address).hostname);
  return found.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}

/** For the client's own requests, which look the same name up in any case. */
export const lookUpAtOnce = (host: string): Promise<LookupAddress[]> =>
  lookup(host, { all: true }).catch(() => []);

const underWay = new Map<string, Promise<LookupAddress[]>>();
let last: Promise<unknown> = Promise.resolve();

/**
 * Looks up one name after the other. Node looks up two at a time, also for the client's own requests: these must not
 * wait for the names of a page, whose servers may never answer.
 */
function lookUpInTurn(host: string): Promise<LookupAddress[]> {
  const known = underWay.get(host);
  if (known) return known;
  const found = last.then(() => lookUpAtOnce(host)).finally(() => underWay.delete(host));
  underWay.set(host, found);
  last = found;
  return found;
}
