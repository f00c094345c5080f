import os from 'node:os';

/**
 * Whether the computer has a network address other than loopback. Addresses that begin with "fe80:" don't count: the
 * computer gives them to itself, and a Mac always has some.
 */
export function isInNetwork(): boolean {
  const addresses = Object.values(os.networkInterfaces()).flat();
  return addresses.some(entry => entry && !entry.internal && !entry.address.startsWith('fe80:'));
}
