import type { LookupAddress } from 'node:dns';
import { lookup, Resolver } from 'node:dns/promises';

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
export async function leadsNearby(address: string | URL, find = lookUp): Promise<boolean> {
  const found = await find(new URL(address).hostname);
  return found.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}

/** For the client's own requests, which look the same name up in any case. */
export const lookUpAtOnce = (host: string): Promise<LookupAddress[]> =>
  lookup(host, { all: true }).catch(() => []);

/** For the names of pages. One that the servers don't know may belong to this network, or stand in a file of this computer. */
async function lookUp(host: string): Promise<LookupAddress[]> {
  const found = await askServers(host);
  return found.length > 0 ? found : lookUpInTurn(host);
}

const SERVER_LIMIT_MS = 2000;
/** Reads the addresses of the name servers when it is made, so a new one is made whenever nobody waits. */
let resolver: Resolver;
let waiting = 0;

/** Asks for any number of names at the same time: a name that nobody answers must not hold up the others. */
async function askServers(host: string): Promise<LookupAddress[]> {
  if (waiting === 0) resolver = new Resolver({ timeout: SERVER_LIMIT_MS, tries: 1 });
  waiting += 1;
  const [four, six] = await Promise.all([
    resolver.resolve4(host).catch(() => []),
    resolver.resolve6(host).catch(() => []),
  ]);
  waiting -= 1;
  return [...four.map(address => ({ address, family: 4 })), ...six.map(address => ({ address, family: 6 }))];
}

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
