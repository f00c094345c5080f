import os from 'node:os';

/** Whether the computer has a network address other than loopback. */
export function isInNetwork(): boolean {
  const addresses = Object.values(os.networkInterfaces()).flat();
  return addresses.some(address => address && !address.internal);
}
