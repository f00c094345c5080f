import { readNetworkInterfaces } from './network-interfaces';

/**
 * Whether the computer has a network address other than loopback. Addresses that begin with "fe80:" don't count: the
 * computer gives them to itself, and a Mac always has some. True if the system can't tell.
 */
export function isInNetwork(): boolean {
  const interfaces = readNetworkInterfaces();
  if (!interfaces) return true;
  const addresses = Object.values(interfaces).flat();
  return addresses.some(entry => entry && !entry.internal && !entry.address.startsWith('fe80:'));
}
