import os from 'node:os';

/**
 * Whether the computer has a network address other than loopback. Those that begin with "fe80:" don't count: it gives them
 * to itself, and a Mac always has some.
 */
export function isInNetwork(): boolean {
  const addresses = Object.values(os.networkInterfaces()).flat();
  return addresses.some(one => one && !one.internal && !one.address.startsWith('fe80:'));
}
