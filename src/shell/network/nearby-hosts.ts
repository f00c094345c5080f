import type { LookupAddress } from 'node:dns';
import { lookup, Resolver } from 'node:dns/promises';
import { isIP } from 'node:net';
import { within } from '../tools/time-limit';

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
export async function resolvesNearby(address: string | URL, lookUpHost = lookUp): Promise<boolean> {
  const addresses = await lookUpHost(new URL(address).hostname);
  return addresses.some(({ address: ip, family }) =>
    family === 6 ? /^(::|f)/i.test(ip) : isNearby(`http://${ip}`),
  );
}

/** For the client's own requests, which look the same name up in any case. */
export const lookUpWithSystem = (host: string): Promise<LookupAddress[]> =>
  lookup(host, { all: true }).catch(() => []);

const pendingLookups = new Map<string, Promise<LookupAddress[]>>();

/** For names whose servers may never answer, such as those of pages. Calls for the same name share one look-up. */
export function lookUp(host: string): Promise<LookupAddress[]> {
  const pendingLookup = pendingLookups.get(host);
  if (pendingLookup) return pendingLookup;
  const newLookup = findAddresses(host).finally(() => pendingLookups.delete(host));
  pendingLookups.set(host, newLookup);
  return newLookup;
}

/** A name that the servers don't know may belong to this network, or stand in a file of this computer. */
async function findAddresses(host: string): Promise<LookupAddress[]> {
  const family = isIP(host);
  if (family) return [{ address: host, family }];
  const addresses = await queryNameServers(host);
  return addresses.length > 0 ? addresses : lookUpInTurn(host);
}

const SERVER_LIMIT_MS = 2000;
/** Some servers never answer when they are asked for IPv6 addresses. */
const IPV6_LIMIT_MS = 200;
/**
 * Reads the addresses of the name servers when it is made, and learns which of them answer. Replaced after a failure,
 * because the computer may be in another network now.
 */
let resolver: Resolver | undefined;

/** Asks for any number of names at the same time: a name that nobody answers must not hold up the others. */
async function queryNameServers(host: string): Promise<LookupAddress[]> {
  resolver ??= new Resolver({ timeout: SERVER_LIMIT_MS, tries: 1 });
  const ipv6Query = resolver.resolve6(host).catch((): string[] => []);
  const ipv4 = await resolver.resolve4(host).catch(({ code }): string[] => {
    if (!/^(ENOTFOUND|ENODATA)$/.test(code)) resolver = undefined;
    return [];
  });
  const ipv6 = ipv4.length > 0 ? ((await within(ipv6Query, IPV6_LIMIT_MS)) ?? []) : await ipv6Query;
  return [...ipv4.map(address => ({ address, family: 4 })), ...ipv6.map(address => ({ address, family: 6 }))];
}

let lastLookup: Promise<unknown> = Promise.resolve();

/**
 * Looks up one name after the other. Node looks up two at a time, also for the client's own requests: these must not
 * wait for the names of a page, whose servers may never answer.
 */
function lookUpInTurn(host: string): Promise<LookupAddress[]> {
  const nextLookup = lastLookup.then(() => lookUpWithSystem(host));
  lastLookup = nextLookup;
  return nextLookup;
}
